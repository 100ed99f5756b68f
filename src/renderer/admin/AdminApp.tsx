/*
 * Builds the admin console's frame: a sidebar of tabs beside the page of one area. The outer
 * component creates the shared state and provides it through context, so the layout and its header
 * read it with `useAdmin` and must be rendered inside that provider. The chosen area id lives in
 * the layout, and clicks, arrow keys and the area pages themselves all change it. Load failures
 * arrive through the shared state and appear above the page, with a button that either loads again
 * or first asks for agreement to policies.
 */
import { type KeyboardEvent, useEffect, useState } from 'react'
import type { OrgInfo } from '../../shared/cloud/orgs/records.ts'
import { t } from '../../shared/i18n/index.ts'
import { parseAccessRule } from '../account/access-rule.ts'
import { useLocale } from '../boot/locale.ts'
import { Avatar, Badge, Button, Icon, IconButton, moveFocusByKey } from '../design/index.ts'
import './admin.css'
import { useImage } from '../home/organizations/image-cache.ts'
import {
  AdminContext,
  type AdminInputs,
  type AreaId,
  useAdmin,
  useAdminData,
  useAdminState,
} from './admin-state.ts'
import { type Area, areaGroupsFor } from './areas.ts'

export interface AdminAppProps extends AdminInputs {
  /** Called by the "Back" button. Without it, there is no such button. */
  onBack?: () => void
  /** The area of the console that is shown first. */
  initial?: AreaId
}

/** The admin console, in which admins manage an organisation's people, content and settings. */
export function AdminApp({ onBack, initial, ...inputs }: AdminAppProps) {
  // renders all texts below again when the language changes
  useLocale()
  const state = useAdminState(inputs)
  return (
    <AdminContext value={state}>
      <AdminLayout onBack={onBack} initial={initial} />
    </AdminContext>
  )
}

type ShownOrganisation = Pick<OrgInfo, 'name' | 'iconUrl' | 'gate'>

/**
 * A workspace's name takes precedence over the organisation's, and the avatar is then left out
 * because it shows the organisation. Until `org` has loaded, the heading is empty unless there is
 * a workspace.
 */
function OrgHeader({ org }: { org: ShownOrganisation | undefined }) {
  const { workspace } = useAdmin()
  const icon = useImage(org?.iconUrl)
  return (
    <div className="admin-org">
      {org && !workspace && <Avatar name={org.name} src={icon} />}
      <h1>{workspace?.name ?? org?.name}</h1>
      <Badge>{t('Admin')}</Badge>
    </div>
  )
}

function AdminLayout({ onBack, initial }: Pick<AdminAppProps, 'onBack' | 'initial'>) {
  const state = useAdmin()
  const { store, orgId, workspace, groupsOnly } = state
  const groups = areaGroupsFor(state)
  const areas = groups.flatMap((group) => group.areas)
  // `initial` counts only at the first render; changing the prop later doesn't switch the area.
  const [shown, setShown] = useState<AreaId | undefined>(initial)
  // An id that isn't among the current areas falls back to the first one. If `shown` is 'billing'
  // and no group contains it, the first area opens.
  const area = areas.find(({ id }) => id === shown) ?? (areas[0] as Area)
  // Managers of just a workspace or billing groups get no counts, so the dashboard isn't requested
  // for them.
  const { data: counts } = useAdminData(
    async () => (workspace || groupsOnly ? undefined : store.admin.dashboard(orgId)),
    [orgId],
  )
  const { orgs } = store
  const { data: org } = useAdminData(
    async (): Promise<ShownOrganisation> =>
      orgs ? orgs.get(orgId) : { name: t('Organization'), iconUrl: null },
    [orgId, orgs],
  )
  // Missing counts and 0 both hide the badge, while 3 pending seat requests put a 3 on that tab.
  const waiting: Partial<Record<AreaId, number>> = {
    seatRequests: counts?.pendingSeatRequests,
    guestRequests: counts?.pendingGuestRequests,
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // If the key leads to no tab, the lookup gives undefined and the area stays.
    const next = areas[moveFocusByKey(event, '[role="tab"]', () => true, 'vertical')]
    if (next) setShown(next.id)
  }
  const { forget, failure, changed } = state
  // `forget` is returned as the cleanup, not called at once: going from 'people' to 'teams' closes
  // the error message left by 'people', as does closing the console.
  useEffect(() => forget, [forget, area.id])
  const gate = parseAccessRule(org?.gate)
  const policies = gate?.kind === 'policy' ? gate : null
  const agree = async () => {
    // show the policies in a dialog over the console, so that nothing typed in the console is lost
    const { showAccessRuleDialog } = await import('../account/access-rule-dialogs.tsx')
    // After agreement, `changed` raises the version, so the organisation and its gate load again
    // along with the lists.
    if (policies && (await showAccessRuleDialog(policies, orgId))) changed()
  }
  const Page = area.page
  return (
    <div className="admin">
      <nav className="admin-side">
        <header>
          {onBack && <IconButton icon="24.arrow.left" label={t('Back')} onClick={onBack} />}
          <OrgHeader org={org} />
        </header>
        <div
          role="tablist"
          aria-label={t('Administration')}
          aria-orientation="vertical"
          onKeyDown={onKeyDown}
        >
          {groups.map((group) => (
            <div key={group.label} role="presentation">
              {group.label && <span aria-hidden>{t(group.label)}</span>}
              {group.areas.map(({ id, label, icon }) => (
                <button
                  key={id}
                  type="button"
                  role="tab"
                  id={`admin-tab-${id}`}
                  aria-selected={id === area.id}
                  aria-controls="admin-page"
                  tabIndex={id === area.id ? 0 : -1}
                  onClick={() => setShown(id)}
                >
                  <Icon name={icon} />
                  <span>{t(label)}</span>
                  {Boolean(waiting[id]) && <Badge tone="brand">{waiting[id]}</Badge>}
                </button>
              ))}
            </div>
          ))}
        </div>
      </nav>
      <main role="tabpanel" id="admin-page" aria-labelledby={`admin-tab-${area.id}`} className="admin-main">
        <h2>{t(area.label)}</h2>
        {failure !== null && (
          <p className="admin-failure" role="alert">
            <span>{failure}</span>
            {policies ? (
              <Button onClick={() => void agree()}>{t('Review policies')}</Button>
            ) : (
              <Button onClick={changed}>{t('Try again')}</Button>
            )}
          </p>
        )}
        <Page key={area.id} onView={setShown} />
      </main>
    </div>
  )
}
