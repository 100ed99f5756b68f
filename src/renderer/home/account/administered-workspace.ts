/** Finds out which workspace of an organisation the user administers. */
import { useEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n/index.ts'

type Role = 'admin' | 'member' | 'guest'
export interface OrgSummary {
  id: string
  role: Role
}
export interface OrgInfo extends OrgSummary {
  workspaceAdminOf: readonly string[]
  settings: { domainCapture: boolean; externalContent: string }
}
export interface OrgAccess {
  get(orgId: string): Promise<OrgInfo>
  workspaces(orgId: string): Promise<readonly { id: string; name: string }[]>
}

/**
 * Returns the id of the workspace that a member of the organisation administers, or null if there is none. Admins of
 * the whole organisation get null, too, because they aren't limited to a workspace.
 */
export const administeredWorkspaceId = (
  orgId: string | undefined,
  info: OrgInfo | undefined,
): string | null =>
  orgId !== undefined && info?.id === orgId && info.role !== 'admin'
    ? (info.workspaceAdminOf[0] ?? null)
    : null

export function useAdministeredWorkspace(
  access: OrgAccess | undefined,
  orgId: string | undefined,
  info: OrgInfo | undefined,
): { id: string; name: string } | null {
  const id = access ? administeredWorkspaceId(orgId, info) : null
  const [names, setNames] = useState<{ orgId: string; names: ReadonlyMap<string, string> } | null>(null)
  const listed = id !== null
  useEffect(() => {
    if (!access || !orgId || !listed) return
    let wanted = true
    access.workspaces(orgId).then(
      (all) => {
        const names = new Map(all.map((workspace) => [workspace.id, workspace.name]))
        if (wanted) setNames({ orgId, names })
      },
      () => {},
    )
    return () => {
      wanted = false
    }
  }, [access, orgId, listed])

  const name = (names?.orgId === orgId && id !== null && names?.names.get(id)) || t('Workspace')
  const last = useRef<{ id: string; name: string } | null>(null)
  if (id === null) last.current = null
  else if (last.current?.id !== id || last.current.name !== name) last.current = { id, name }
  return last.current
}
