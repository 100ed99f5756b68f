import { t } from '../../../shared/i18n/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'

export interface OrganisationNames {
  orgName: string
  workspaces: readonly { id: string; name: string }[]
  /** Returns the name of a workspace, or its id if the name is unknown. */
  wsName: (id: string) => string
}

/** Loads the names of the organisation and of the workspaces that the user can see. */
export function useOrganisationNames(): OrganisationNames {
  const { store, orgId, workspace } = useAdmin()
  const { data: org } = useAdminData(async () => store.orgs?.get(orgId), [orgId])
  const { data: all = [] } = useAdminData(
    async () => (workspace ? [workspace] : await store.admin.workspaces(orgId).catch(() => [])),
    [orgId, workspace?.id],
  )
  const workspaces = all.map(({ id, name }) => ({ id, name }))
  return {
    orgName: org?.name ?? t('your organization'),
    workspaces,
    wsName: (id) => workspaces.find((one) => one.id === id)?.name ?? id,
  }
}
