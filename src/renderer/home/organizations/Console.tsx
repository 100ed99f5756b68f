/*
 * Supplies the administration app with what it needs for one organisation: a store made of backend
 * services, the workspace the user administers, and a way to subscribe to changes. Backend events
 * pass through a filter and a debouncer before they reach the app's listener. The memoised values
 * change only with the backend or the organisation's id.
 */
import { useCallback, useMemo } from 'react'
import type { OrgInfo } from '../../../shared/cloud/orgs/records.ts'
import { AdminApp } from '../../admin/AdminApp.tsx'
import { desktopAs } from '../../files/desktop.ts'
import { useAdminWorkspace } from '../account/organizations.ts'
import { useBrowser } from '../browser.ts'
import { afterBursts } from '../data.ts'
import { testSso } from './test-sso.ts'

/** Events after which the console reloads its data, because another admin may have changed something. */
const ADMIN_EVENTS: ReadonlySet<string> = new Set(['org.updated', 'orgs.changed'])

/** The administration console of an organisation. */
export default function Console({ info, onBack }: { info: OrgInfo; onBack: () => void }) {
  const { org } = useBrowser().backend
  const access = useMemo(() => ({ get: org.orgs.get, workspaces: org.admin.workspaces }), [org])
  // Without a workspace this is undefined, and a user whose role isn't 'admin' then sees only the
  // groups.
  const workspace = useAdminWorkspace(access, info.id, info) ?? undefined
  const store = useMemo(
    () => ({
      admin: org.admin,
      orgs: org.orgs,
      teams: org.teams,
      identity: org.identity,
      governance: org.governance,
      plugins: org.plugins,
      orgLibraries: org.orgLibraries,
    }),
    [org],
  )
  // A new function identity would tell a subscriber to subscribe again, so it depends on the id
  // and not on the whole `info` object.
  const watch = useCallback(
    (listener: () => void) => {
      // Events from both sources go into the same debouncer, so together they cause one reload.
      const events = afterBursts(listener)
      const stops = [
        org.orgs.watch(({ type }) => ADMIN_EVENTS.has(type) && events.call()),
        // a member has requested or published a plugin
        org.plugins.watch((event) => event.what === 'org' && event.orgId === info.id && events.call()),
      ]
      // Unsubscribing alone would leave an already scheduled reload pending, so that is cancelled
      // too.
      return () => {
        events.cancel()
        for (const stop of stops) stop()
      }
    },
    [org, info.id],
  )
  return (
    <AdminApp
      orgId={info.id}
      store={store}
      workspace={workspace}
      groupsOnly={info.role !== 'admin' && !workspace}
      watch={watch}
      fonts={desktopAs.home()?.fonts}
      onTestSso={(tenantId) => testSso(() => org.governance.idps(info.id), tenantId)}
      onBack={onBack}
    />
  )
}
