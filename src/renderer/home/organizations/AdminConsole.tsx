/*
 * Connects the administration app to the backend of the file browser for one organisation. It
 * gathers the needed services into a store, finds the workspace that the user administers, and
 * passes on a `watch` function through which the app learns of changes. Store and `watch` are
 * memoised, so they keep their identity until the backend or organisation changes.
 */
import { useCallback, useMemo } from 'react'
import type { OrgInfo } from '../../../shared/cloud/orgs/records.ts'
import { AdminApp } from '../../admin/AdminApp.tsx'
import { bridgeFor } from '../../files/desktop.ts'
import { useAdministeredWorkspace } from '../account/administered-workspace.ts'
import { useFileBrowser } from '../browser.ts'
import { debounceWithLimit } from '../workspace-data.ts'
import { testIdentityProvider } from './test-sso.ts'

/** Events after which the console reloads its data, because another admin may have changed something. */
const ADMIN_EVENTS: ReadonlySet<string> = new Set(['org.updated', 'orgs.changed'])

export default function AdminConsole({ info, onBack }: { info: OrgInfo; onBack: () => void }) {
  const { org } = useFileBrowser().backend
  const access = useMemo(() => ({ get: org.orgs.get, workspaces: org.admin.workspaces }), [org])
  // Turns null into undefined. The result also decides `groupsOnly` below: someone who isn't an
  // admin and has no such workspace gets only the groups.
  const workspace = useAdministeredWorkspace(access, info.id, info) ?? undefined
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
  const watch = useCallback(
    (listener: () => void) => {
      // Both subscriptions share one debouncer, so a burst that mixes organisation and plugin
      // events leads to one reload.
      const events = debounceWithLimit(listener)
      const stops = [
        org.orgs.watch(({ type }) => ADMIN_EVENTS.has(type) && events.call()),
        // reload the data when a member has requested or published a plugin
        org.plugins.watch((event) => event.what === 'org' && event.orgId === info.id && events.call()),
      ]
      // Cancelling drops a reload that is still waiting, so the listener isn't called after the
      // app has unsubscribed.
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
      fonts={bridgeFor.home()?.fonts}
      onTestSso={(tenantId) => testIdentityProvider(() => org.governance.idps(info.id), tenantId)}
      onBack={onBack}
    />
  )
}
