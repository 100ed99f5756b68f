/** Which of a person's organisations the file browser opens with, and what they administer there. */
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

/** Equal for the same organisations; empty for a guest everywhere. */
export const memberKey = (orgs: readonly OrgSummary[]): string =>
  orgs
    .filter(({ role }) => role !== 'guest')
    .map(({ id }) => id)
    .sort()
    .join(',')

/** The organisation that takes in its domain's accounts and keeps them to its own content; null without one. */
export async function homeOrgOf(access: Pick<OrgAccess, 'get'>, key: string): Promise<string | null> {
  const infos = await Promise.all(key.split(',').map((id) => access.get(id).catch(() => null)))
  const home = infos.find(
    (info) =>
      info &&
      info.role !== 'guest' &&
      info.settings.domainCapture &&
      info.settings.externalContent === 'restricted',
  )
  return home?.id ?? null
}

export function useHomeOrg(access: OrgAccess | undefined, orgs: readonly OrgSummary[]): string | null {
  const key = access ? memberKey(orgs) : ''
  const [found, setFound] = useState<{ key: string; id: string | null } | null>(null)
  useEffect(() => {
    if (!access || !key) return
    let wanted = true
    void homeOrgOf(access, key).then((id) => wanted && setFound({ key, id }))
    return () => {
      wanted = false
    }
  }, [access, key])
  return key && found?.key === key ? found.id : null
}

/** The workspace of the organisation that its member administers; administrators of all have none of their own. */
export const administeredWorkspace = (orgId: string | undefined, info: OrgInfo | undefined): string | null =>
  orgId !== undefined && info?.id === orgId && info.role !== 'admin'
    ? (info.workspaceAdminOf[0] ?? null)
    : null

export function useAdminWorkspace(
  access: OrgAccess | undefined,
  orgId: string | undefined,
  info: OrgInfo | undefined,
): { id: string; name: string } | null {
  const id = access ? administeredWorkspace(orgId, info) : null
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
