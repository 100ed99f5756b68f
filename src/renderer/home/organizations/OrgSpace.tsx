import { lazy, Suspense, useEffect, useMemo, useRef, useState } from 'react'
import type { OrgInfo } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { parseAccessRule } from '../../account/access-rule.ts'
import { accountBridge } from '../../account/account-bridge.ts'
import { useAccount } from '../../account/use-account.ts'
import {
  IconButton,
  type MenuEntry,
  ScrollArea,
  SidebarItem,
  SidebarSectionHeader,
  useNow,
  useT,
} from '../../design/index.ts'
import { useFileBrowser, useFileBrowserState } from '../browser.ts'
import type { HomeLocation } from '../locations.ts'
import { showMessage } from '../messages.ts'
import { handleSidebarArrowKey } from '../sidebar-keys.ts'
import type { SpaceProps } from '../slots.ts'
import { TopBar } from '../TopBar.tsx'
import { createAndOpenOrgFile } from './actions.ts'
import { CurrentOrgPage } from './CurrentOrgPage.tsx'
import { OrgContext, type OrgDialog, type OrgView, useOrg } from './context.ts'
import { OrgAccessRequirement } from './OrgAccessRequirement.tsx'
import { OrgDialogs } from './OrgDialogs.tsx'
import { FIRST_FILES } from './pages.ts'
import { SpaceMenuButton } from './SpaceMenuButton.tsx'
import { useOrganizations } from './spaces.ts'
import { TeamIcon } from './TeamIcon.tsx'
import { useOrgData } from './use-org-data.ts'

/**
 * How long to wait before loading "All projects" in advance, in ms. The page that the user has opened is loaded first.
 */
const PRELOAD_DELAY_MS = 1500

const NO_LIBRARIES: ReadonlySet<string> = new Set()

const Console = lazy(() => import('./AdminConsole.tsx'))

/**
 * The pages of an organisation, which replace the user's own files: a sidebar on the left, and the current page next to
 * it.
 */
export default function OrgSpace({ orgId, teamName, prefs }: SpaceProps) {
  const browser = useFileBrowser()
  const place = useFileBrowserState(({ location }) => location)
  const { state } = useAccount()
  const [dialog, setDialog] = useState<OrgDialog | null>(null)
  const { orgs } = browser.backend.org
  const live = useOrgData(
    browser.backend,
    `info:${orgId}`,
    () => orgs.get(orgId),
    ({ type }) => type !== 'org.updated' && type !== 'orgs.changed',
  )
  const { data: libraries = NO_LIBRARIES } = useOrgData(
    browser.backend,
    `libraries:${orgId}`,
    async () => {
      const listed = await browser.backend.org.orgLibraries.list(orgId)
      return new Set(listed.map(({ key }) => key))
    },
    ({ type }) => type !== 'org.updated' && type !== 'orgs.changed',
  )
  // load the first files of "All projects" in advance, so that the store has them when the user goes there, even
  // offline
  useEffect(() => {
    const timer = setTimeout(
      () => orgs.files(orgId, { from: FIRST_FILES, count: 1 }).catch(() => {}),
      PRELOAD_DELAY_MS,
    )
    return () => clearTimeout(timer)
  }, [orgs, orgId])
  const info = live.key === `info:${orgId}` ? live.data : undefined
  const server = state?.user ? state.server : null
  const userId = state?.user?.id ?? null
  const view = useMemo<OrgView>(
    () => ({
      browser,
      orgId,
      info,
      name: info?.name ?? '',
      isAdmin: info?.role === 'admin',
      userId,
      server,
      libraries,
      prefs,
      ask: setDialog,
    }),
    [browser, orgId, info, userId, server, libraries, prefs],
  )
  useEffect(() => {
    browser.newFileInSpace = () => {
      const { location } = browser
      void createAndOpenOrgFile(view, location.kind === 'project' ? location.projectId : null)
    }
    return () => {
      browser.newFileInSpace = null
    }
  }, [browser, view])

  // leave these pages if the user is no longer a member of the organisation, or another user has logged in
  const theirs = useOrganizations()
  const isGone = theirs !== undefined && !theirs.some(({ id }) => id === orgId)
  /**
   * The name of the organisation, and the user who saw it here last. They are kept for the message that the user is no
   * longer in the organisation.
   */
  const seen = useRef<{ userId: string | null; name: string } | null>(null)
  if (info && !isGone) seen.current = { userId, name: info.name }
  useEffect(() => {
    if (!isGone) return
    let isWanted = true
    // a newly created organisation is missing in `theirs` for a moment, so load the current list from the store
    orgs.list().then(
      async (all) => {
        if (!isWanted || all.some(({ id }) => id === orgId)) return
        // The list of organisations also changes when the user logs out. This page may not know about that yet, so ask
        // for the current account.
        const account = await accountBridge()
          ?.get()
          .catch(() => null)
        if (!isWanted) return
        const isSame = seen.current?.userId === userId && account?.user?.id === userId
        // show no message to users who left the organisation themselves, because they have already gone to their own
        // files
        if (seen.current && isSame && browser.state.space === orgId)
          showMessage({ message: t('You’re no longer in {name}', { name: seen.current.name }) })
        // replace this page in the history, because Back would only lead here again
        browser.replaceSpace('local', { kind: 'drafts' })
        void browser.saveSpace()
      },
      () => {},
    )
    return () => {
      isWanted = false
    }
  }, [browser, orgs, orgId, userId, isGone])

  // close the console if the user is no longer an admin
  const isOut = place.kind === 'admin' && info !== undefined && !canUseConsole(info)
  useEffect(() => {
    if (isOut) browser.replaceSpace(orgId)
  }, [isOut, browser, orgId])

  const now = useNow()
  // no event reports the end of a guest's access, so compare the time
  const isOver = info?.guestExpiresAt != null && info.guestExpiresAt <= now
  const gate = parseAccessRule(info?.gate) ?? (isOver ? ({ kind: 'guest' } as const) : null)
  // The organisation may add a policy while the console is open. Let the user finish their work first, so that no input
  // is lost. They have to agree to the policy when they leave the console.
  const [isSettling, setSettling] = useState(false)
  const showsConsole =
    place.kind === 'admin' &&
    !isOut &&
    (!gate || (isSettling && gate.kind === 'policy')) &&
    info !== undefined
  if (isSettling !== showsConsole) setSettling(showsConsole)
  if (showsConsole)
    return (
      <Suspense>
        <Console
          info={info}
          onBack={() =>
            browser.state.at > 0
              ? browser.navigateHistory(-1)
              : browser.goToLocation({ kind: 'all-projects' })
          }
        />
      </Suspense>
    )
  return (
    <OrgContext value={view}>
      <OrgSidebar teamName={teamName} />
      <main className="home-main">
        <TopBar />
        {gate ? <OrgAccessRequirement gate={gate} onMet={live.reload} /> : <CurrentOrgPage key={orgId} />}
      </main>
      {dialog && <OrgDialogs dialog={dialog} onClose={() => setDialog(null)} />}
    </OrgContext>
  )
}

const focusFirstItem = () =>
  document.querySelector<HTMLElement>('.home-content [data-collection-item]')?.focus()

/** Whether the user is an admin of the organisation or of a part of it, and can therefore use the console. */
const canUseConsole = ({ role, workspaceAdminOf, billingGroupAdminOf }: OrgInfo): boolean =>
  role === 'admin' || workspaceAdminOf.length + billingGroupAdminOf.length > 0

const SIDEBAR_LOCATIONS = [
  ['all-projects', '24.view.grid', 'All projects'],
  ['org-drafts', '24.file', 'Drafts'],
  ['teams', '24.people', 'All teams'],
  ['resources', '24.library', 'Resources'],
  ['org-trash', '24.trash.outline', 'Trash'],
] as const

/**
 * Whether an entry of the sidebar is marked as current. "All teams" is also marked on the pages of a team and its
 * folders.
 */
const isMarkedAsCurrent = (place: HomeLocation['kind'], kind: HomeLocation['kind']) =>
  place === kind || (kind === 'teams' && (place === 'team' || place === 'project'))

function OrgSidebar({ teamName: localSpaceName }: { teamName: string }) {
  const t = useT()
  const { browser, orgId, info, isAdmin, ask } = useOrg()
  const place = useFileBrowserState(({ location }) => location)
  const { teams } = browser.backend.org
  const gate = info?.gate?.kind
  const { data: mine } = useOrgData(
    browser.backend,
    // includes the access rule, so that the teams are loaded again after the user has met it
    `mine:${orgId}:${gate ?? ''}`,
    () => teams.list(orgId, 'mine'),
    ({ type }) => type !== 'teams.changed' && type !== 'orgs.changed',
  )
  const isGuest = info?.role === 'guest'
  const entries: MenuEntry[] = [
    ...(isAdmin
      ? [
          { id: 'rename-org', label: t('Rename organization…') },
          { id: 'org-icon', label: t('Change icon…') },
        ]
      : []),
    { id: 'leave-org', label: t('Leave organization…') },
    ...(isAdmin ? [{ id: 'delete-org', label: t('Delete organization…') }] : []),
  ]
  return (
    <nav
      className="home-sidebar"
      aria-label={t('Places')}
      onKeyDown={(event) => handleSidebarArrowKey(event, focusFirstItem)}
    >
      <SpaceMenuButton
        teamName={localSpaceName}
        more={{ entries, onSelect: (kind) => ask({ kind } as OrgDialog) }}
      />
      <ScrollArea className="home-places">
        <div className="home-places-list">
          {SIDEBAR_LOCATIONS.filter(
            ([kind]) => !isGuest || (kind !== 'org-drafts' && kind !== 'resources'),
          ).map(([kind, icon, label]) => (
            <SidebarItem
              key={kind}
              icon={icon}
              label={t(label)}
              selected={isMarkedAsCurrent(place.kind, kind)}
              onClick={() => browser.goToLocation({ kind })}
            />
          ))}
          {info && canUseConsole(info) && (
            <SidebarItem
              icon="24.settings"
              label={t('Admin')}
              onClick={() => browser.goToLocation({ kind: 'admin' })}
            />
          )}
          <section>
            <SidebarSectionHeader
              title={t('Your teams')}
              action={
                isGuest || gate ? undefined : (
                  <IconButton
                    icon="24.plus.small"
                    label={t('New team')}
                    tone="secondary"
                    onClick={() => ask({ kind: 'create-team' })}
                  />
                )
              }
            />
            {mine
              ?.filter(({ me }) => !me?.requested)
              .map(({ id, name, icon }) => (
                <SidebarItem
                  key={id}
                  icon={
                    <span className="home-icon">
                      <TeamIcon name={name} iconUrl={icon} />
                    </span>
                  }
                  label={name}
                  selected={place.kind === 'team' && place.teamId === id}
                  onClick={() => browser.goToLocation({ kind: 'team', teamId: id })}
                />
              ))}
          </section>
        </div>
      </ScrollArea>
    </nav>
  )
}
