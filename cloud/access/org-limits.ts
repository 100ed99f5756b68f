import { linkRuleViolation } from '../../src/shared/cloud/link-rules.ts'
import type { OrgRole, OrgSettings, OrgWorkspace, Seat } from '../../src/shared/cloud/orgs/records.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { readStatePart } from '../orgs/org-state.ts'
import { orgSettingsOf } from '../orgs/orgs.ts'
import type { Access, FileRow } from './access.ts'
import { canSeatEdit } from './seats.ts'

/** The limits that an organisation sets for one user's access to its files, whatever the settings of a file say. */
export interface OrgAccessPolicy {
  /** The user's role in the organisation; null for people outside it */
  role: OrgRole | null
  seat: Seat | null
  /** When a guest's access ends; null for all other users */
  endsAt: number | null
  settings: OrgSettings
}

export async function orgAccessPolicyFor(
  db: Db,
  { org_id: orgId, folder_id: folderId }: Pick<FileRow, 'org_id' | 'folder_id'>,
  userId: string,
): Promise<OrgAccessPolicy | null> {
  if (!orgId) return null
  const row = await firstRow(
    db.all<{
      settings: string
      role: OrgRole | null
      seat: Seat | null
      expires_at: number | null
      workspace: string | null
    }>(
      `SELECT o.settings, p.role, p.seat, p.expires_at,
         (SELECT t.workspace_id FROM folders f JOIN teams t ON t.id = f.team_id WHERE f.id = $3) AS workspace
       FROM orgs o LEFT JOIN org_people p ON p.org_id = o.id AND p.user_id = $2
       WHERE o.id = $1 AND o.deleted_at IS NULL`,
      [orgId, userId, folderId],
    ),
  )
  if (!row) return null
  const { role, seat, workspace } = row
  const settings = orgSettingsOf(row)
  const endsAt = role === 'guest' ? row.expires_at : null
  if (workspace === null) return { role, seat, endsAt, settings }
  const workspaces: OrgWorkspace[] = await readStatePart(db, orgId, 'workspaces')
  return {
    role,
    seat,
    endsAt,
    settings: { ...settings, ...workspaces.find(({ id }) => id === workspace)?.sharing },
  }
}

/**
 * Returns the file with the link access that applies to this user. Members of the organisation may have more access
 * through a link than others.
 */
export function withEffectiveLinkAccess<File extends FileRow>(
  file: File,
  { role, settings }: OrgAccessPolicy,
  now: number,
): File {
  if (role !== null && role !== 'guest') {
    const isMore = file.org_link_access === 'editor' || file.link_access === 'none'
    const isPlayed = file.proto_link_access === 'none'
    return {
      ...file,
      link_access: isMore ? file.org_link_access : file.link_access,
      proto_link_access: isPlayed ? file.proto_org_link_access : file.proto_link_access,
    }
  }
  return withoutForbiddenLink(file, settings, now)
}

/**
 * Returns the file with the link access that applies to people outside the organisation. If the link breaks the
 * organisation's rules, it gives no access.
 */
export function withoutForbiddenLink<File extends FileRow>(
  file: File,
  settings: OrgSettings,
  now: number,
): File {
  const link = { hasPassword: file.link_password !== null, endsAt: file.link_expires_at }
  return linkRuleViolation(settings, link, now) === null
    ? file
    : { ...file, link_access: 'none', proto_link_access: 'none' }
}

/**
 * Reduces the user's access to read-only if an organisation doesn't allow its members to edit files elsewhere.
 * `restrictingOrgIds` contains the IDs of such organisations. A user's own files aren't affected.
 */
export function restrictExternalEditing(access: Access, restrictingOrgIds: ReadonlySet<string>): Access {
  const { rights, file } = access
  if (restrictingOrgIds.size === 0 || rights.role === 'owner' || restrictingOrgIds.has(file.org_id ?? ''))
    return access
  return { ...access, rights: { ...rights, ...READ_ONLY, capped: 'external' } }
}

export const READ_ONLY = {
  role: 'viewer',
  canEdit: false,
  canShare: false,
  canManage: false,
  develops: false,
} as const

/**
 * Reduces the user's access to read-only if their seat (the type of licence) doesn't include editing this kind of file.
 */
export function limitBySeat(access: Access, { role, seat }: Pick<OrgAccessPolicy, 'role' | 'seat'>): Access {
  const { rights, file } = access
  if (seat === null || canSeatEdit(file.editor_type, seat) || !rights.canEdit) return access
  const lowered = { ...READ_ONLY, canManage: role === 'admin', capped: 'seat' as const }
  return { ...access, rights: { ...rights, ...lowered } }
}

export function applyOrgPolicy(access: Access, policy: OrgAccessPolicy): Access {
  const { role, seat, settings } = policy
  const { rights: lowered } = limitBySeat(access, policy)
  const develops = lowered.canDevMode && (seat === 'dev' || seat === 'full')
  const { fileExporting } = settings
  const keeps =
    (fileExporting === 'viewers_blocked' && !lowered.canEdit) ||
    (fileExporting === 'guests_blocked' && !lowered.canEdit && (role === 'guest' || role === null))
  return { ...access, rights: { ...lowered, develops, ...(keeps && { canExport: false }) } }
}
