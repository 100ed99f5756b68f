import type { OrgWorkspace, WorkspaceSharing } from '../../../shared/cloud/orgs/records.ts'
import type { WorkspacePatch } from '../../../shared/cloud/orgs/workspaces.ts'
import type { AdminState } from '../admin-state.ts'

/**
 * Changes a workspace based on its latest state, because other admins may have changed it since this page loaded it.
 */
export async function patchLatestWorkspace(
  { store, orgId }: Pick<AdminState, 'store' | 'orgId'>,
  workspace: OrgWorkspace,
  createPatch: (now: OrgWorkspace) => WorkspacePatch,
): Promise<OrgWorkspace> {
  const all = await store.admin.workspaces(orgId)
  const now = all.find(({ id }) => id === workspace.id) ?? workspace
  return store.admin.updateWorkspace(workspace.id, createPatch(now))
}

/**
 * Changes some of a workspace's own sharing rules. A value of undefined removes the rule, so that the organisation's
 * rule applies again.
 */
export const changeSharingRules = (
  admin: Pick<AdminState, 'store' | 'orgId'>,
  workspace: OrgWorkspace,
  changedRules: WorkspaceSharing,
) =>
  patchLatestWorkspace(admin, workspace, (now) => {
    const rules = Object.entries({ ...now.sharing, ...changedRules }).filter(
      ([, value]) => value !== undefined,
    )
    return { sharing: rules.length > 0 ? Object.fromEntries(rules) : null }
  })
