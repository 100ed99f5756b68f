import { useMemo } from 'react'
import type { OrgInfo } from '../../../shared/cloud/orgs/records.ts'
import { AdminApp } from '../../admin/AdminApp.tsx'
import type { ConsoleStore } from '../../admin/context.ts'
import { useAdminWorkspace } from '../account/organizations.ts'
import { useBrowser } from '../browser.ts'

/** The administration console over the person's own organisation. */
export default function Console({ info, onBack }: { info: OrgInfo; onBack: () => void }) {
  const { org } = useBrowser().backend
  const access = useMemo(() => ({ get: org.orgs.get, workspaces: org.admin.workspaces }), [org])
  const workspace = useAdminWorkspace(access, info.id, info) ?? undefined
  const store = useMemo(
    () => ({ ...org, teams: org.teams, orgs: org.orgs }) as unknown as ConsoleStore,
    [org],
  )
  return <AdminApp orgId={info.id} store={store} workspace={workspace} onBack={onBack} />
}
