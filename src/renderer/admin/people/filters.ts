/** Filters for the list of people, and the menu in which admins choose them. */
import type {
  OrgBillingGroup,
  OrgRole,
  OrgWorkspace,
  PeopleQuery,
  Seat,
} from '../../../shared/cloud/orgs/records.ts'
import { SEATS } from '../../../shared/cloud/orgs/records.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import type { MenuEntry, MenuItem } from '../../design/index.ts'
import { ROLE_LABEL, roleLabel, seatLabel } from '../labels.ts'

/**
 * A field that is missing or undefined doesn't restrict the list.
 */
export interface PeopleFilters {
  seat?: Seat
  type?: OrgRole
  /** Shows only people who have been inactive for at least this many days. */
  lastActive?: string
  billingGroupId?: string
  /**
   * Like the billing group, this is an id or "none", the value of the menu entry "Unassigned".
   */
  workspaceId?: string
}

/**
 * Turns the prefix of a menu id into the field it sets. "active" is absent because toggleFilter
 * handles it separately.
 */
const FILTER_BY_KEY: Record<string, keyof PeopleFilters> = {
  seat: 'seat',
  type: 'type',
  bg: 'billingGroupId',
  ws: 'workspaceId',
}
/**
 * Strings, because they are compared with lastActive and become part of the menu ids.
 */
const IDLE_DAYS = ['30', '90', '180']

/** Applies a chosen menu entry to the filters. The entry's id consists of a filter and a value, such as "seat:full". */
export function toggleFilter(filters: PeopleFilters, menuEntryId: string): PeopleFilters {
  // Splits at the first colon only, so "ws:a:b" gives "ws" and "a:b".
  const at = menuEntryId.indexOf(':')
  const [key, value] = [menuEntryId.slice(0, at), menuEntryId.slice(at + 1)]
  // Choosing the current period again keeps it; only "all" clears it.
  if (key === 'active') return { ...filters, lastActive: value === 'all' ? undefined : value }
  const field = FILTER_BY_KEY[key]
  // The value already set is cleared, another one replaces it. An unknown prefix returns the same
  // object, so React sees no change of state.
  return field ? { ...filters, [field]: filters[field] === value ? undefined : value } : filters
}

/**
 * Blank text is left out of the query; other text is passed on untrimmed. Days become a point in
 * time: "30" gives now minus 2,592,000,000 milliseconds.
 */
export const toPeopleQuery = (filters: PeopleFilters, text: string, now: number): PeopleQuery => ({
  ...(text.trim() && { text }),
  role: filters.type,
  seat: filters.seat,
  workspaceId: filters.workspaceId,
  billingGroupId: filters.billingGroupId,
  activeBefore: filters.lastActive ? now - Number(filters.lastActive) * 86_400_000 : undefined,
})

export function createFilterMenu(
  filters: PeopleFilters,
  workspaces: readonly OrgWorkspace[],
  billing: readonly OrgBillingGroup[],
): MenuEntry[] {
  const item = (id: string, label: string, checked: boolean): MenuItem => ({ id, label, checked })
  // The key must be a prefix that toggleFilter knows, since it becomes part of each id.
  const places = (key: string, list: readonly { id: string; name: string }[], chosen: string | undefined) => [
    ...list.map(({ id, name }) => item(`${key}:${id}`, name, chosen === id)),
    item(`${key}:none`, t('Unassigned'), chosen === 'none'),
  ]
  const roles = Object.keys(ROLE_LABEL) as OrgRole[]
  return [
    {
      id: 'type',
      label: t('Role'),
      items: roles.map((role) => item(`type:${role}`, roleLabel(role), filters.type === role)),
    },
    {
      id: 'seat',
      label: t('Seat type'),
      items: SEATS.map((seat) => item(`seat:${seat}`, seatLabel(seat), filters.seat === seat)),
    },
    { id: 'ws', label: t('Workspace'), items: places('ws', workspaces, filters.workspaceId) },
    { id: 'bg', label: t('Billing group'), items: places('bg', billing, filters.billingGroupId) },
    {
      id: 'active',
      label: t('Last active'),
      items: [
        item('active:all', t('Any time'), !filters.lastActive),
        ...IDLE_DAYS.map((days) =>
          item(
            `active:${days}`,
            tp(Number(days), 'More than {n} day ago', 'More than {n} days ago'),
            filters.lastActive === days,
          ),
        ),
      ],
    },
  ]
}

/**
 * Cleared filters remain as keys with the value undefined, so values are counted rather than keys:
 * a cleared seat and a chosen role give 1.
 */
export const filterCount = (filters: PeopleFilters): number => Object.values(filters).filter(Boolean).length
