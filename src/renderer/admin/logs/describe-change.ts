import {
  DATA_REGION_LABEL,
  FILE_EXPORTING_LABEL,
  IDLE_DEFAULT_HOURS,
  IDP_PROVIDER_LABEL,
} from '../../../shared/cloud/governance.ts'
import { SEAT_LABEL } from '../../../shared/cloud/orgs/labels.ts'
import type { ActivityEvent, OrgRole, Seat } from '../../../shared/cloud/orgs/records.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { formatDate } from '../../../shared/i18n/times.ts'
import {
  AUTH_METHOD_SHORT,
  formatCount,
  formatHours,
  NETWORK_STATE_LABEL,
  ROLE_LABEL,
  roleLabel,
  SETTING_LABEL,
  seatLabel,
} from '../labels.ts'

type Details = ActivityEvent['action']['details']
type LabelTable = Partial<Record<string, string>>

/** Labels for the values that an event contains. The keys are names of settings, or types of events. */
const LABELS: Partial<Record<string, LabelTable>> = {
  ...SETTING_LABEL,
  openSessions: { on: 'On', off: 'Off' },
  pluginApproval: { all: 'All plugins', approved: 'Only admin-approved plugins' },
  widgetApproval: { all: 'All widgets', approved: 'Only admin-approved widgets' },
  authMethod: AUTH_METHOD_SHORT,
  fileExporting: FILE_EXPORTING_LABEL,
  data_storage_localization_change: DATA_REGION_LABEL,
  network_access_restriction_range_update: NETWORK_STATE_LABEL,
}

const NUMBER_FORMATS: Partial<Record<string, (value: number) => string>> = {
  linkExpiryMaxHours: formatHours,
  idleSessionTimeoutHours: formatHours,
  guestExpiryDays: (days) => tp(days, '{n} day', '{n} days'),
  org_user_guest_expiration_change: formatDate,
}

function describeValue(value: unknown, settingOrEvent: string): string {
  if (value === null || value === undefined) {
    // a file that isn't in any folder is in the drafts
    if (settingOrEvent === 'fig_file_move') return t('Drafts')
    return settingOrEvent === 'idleSessionTimeoutHours' ? formatHours(IDLE_DEFAULT_HOURS) : t('None')
  }
  if (typeof value === 'boolean') return value ? t('On') : t('Off')
  if (typeof value === 'number') return (NUMBER_FORMATS[settingOrEvent] ?? formatCount)(value)
  const text = String(value)
  const label = LABELS[settingOrEvent]?.[text]
  if (label) return t(label)
  if (Object.hasOwn(ROLE_LABEL, text)) return roleLabel(text as OrgRole)
  return Object.hasOwn(SEAT_LABEL, text) ? seatLabel(text as Seat) : text
}

const isPlain = (value: unknown) => value === null || typeof value !== 'object'

/** Labels for a person's access to a team or folder, and for the visibility of a team. */
const ACCESS_LABELS: LabelTable = {
  editor: 'can edit',
  viewer: 'can view',
  hidden: 'Hidden',
  visible: 'Visible to everyone',
}
/** Labels for the access that everyone in the organisation has to a team or file. */
const ORG_ACCESS_LABELS: LabelTable = {
  none: 'Invited people',
  viewer: 'Organization can view',
  editor: 'Organization can edit',
}

/** Describes who can open a file through its link, if the event contains that. */
function describeLinkAccess({
  link_access: link,
  proto_link_access: proto,
  org_link_access: org,
}: Details): string[] {
  const open = (access: unknown): access is string => typeof access === 'string' && access !== 'none'
  const anyone = t('Anyone with the link')
  const doors = open(link) ? [anyone, t(ACCESS_LABELS[link] ?? link)] : []
  if (!open(link) && open(proto)) doors.push(t('Prototype'), anyone)
  if (open(org)) doors.push(t(ORG_ACCESS_LABELS[org] ?? org))
  return link === 'none' && doors.length === 0 ? [anyone, t('Off')] : doors
}

const DOMAIN_MAPPING_EVENT = 'org_domain_idp_mapping_change'

/** Translates the generic label "Another provider". All other names of identity providers stay as they are. */
const idpLabel = (name: string): string => (name === IDP_PROVIDER_LABEL.other ? t(name) : name)

/**
 * Returns the name of the identity provider to which a domain was assigned. Older events contain only the provider's
 * id, which wouldn't tell an admin anything.
 */
const mappedIdpLabel = (id: unknown, name: unknown): string =>
  id === null ? t('None') : typeof name === 'string' ? idpLabel(name) : t('Identity provider')

/**
 * Describes what an event changed, with the labels that the settings use, for example "Member → Guest" or
 * "ben@example.com · can edit".
 */
export function describeChange({ action }: ActivityEvent): string {
  const { details, type } = action
  const { setting, from, to, role, seat, email, user_group: group, org_access: access } = details
  const { domain, range, idp_name: idp } = details
  const what = typeof setting === 'string' ? setting : type
  const whom = [domain, range, typeof idp === 'string' && idpLabel(idp), email, group].filter(
    (value) => typeof value === 'string',
  )
  if (from !== undefined && isPlain(from) && isPlain(to)) {
    const sides =
      type === DOMAIN_MAPPING_EVENT
        ? [mappedIdpLabel(from, details.from_label), mappedIdpLabel(to, details.to_label)]
        : [describeValue(from, what), describeValue(to, what)]
    return [...whom, sides.join(' → ')].join(' · ')
  }
  const words = [role, seat, from === undefined && access !== undefined && to]
    .filter((value) => typeof value === 'string')
    .map((value) => (ACCESS_LABELS[value] ? t(ACCESS_LABELS[value]) : describeValue(value, what)))
  const open = typeof access === 'string' && ORG_ACCESS_LABELS[access]
  return [...whom, ...words, ...(open ? [t(open)] : []), ...describeLinkAccess(details)].join(' · ')
}
