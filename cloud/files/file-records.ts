import type { OrgSettings } from '../../src/shared/cloud/orgs/records.ts'
import type { CloudFile, Draft, FileInfo } from '../../src/shared/cloud/records.ts'
import type { Access, FileRow } from '../access/access.ts'
import { orgAccessPolicyFor, withoutForbiddenLink } from '../access/org-limits.ts'
import { orgLocationOf } from '../access/team-people.ts'
import { findFolderRole } from '../orgs/folders.ts'
import type { Service } from '../service.ts'

/**
 * Returns the details of a file that a user may see. The link settings take the organisation's rules into account: if
 * the organisation forbids the link, it gives no access. If the user must still enter the link's password, all settings
 * look unset.
 */
export async function fileInfoFor(service: Service, access: Access, userId: string): Promise<FileInfo> {
  const { rights, locked } = access
  const bounds = locked ? null : await orgAccessPolicyFor(service.db, access.file, userId)
  const file = bounds ? withoutForbiddenLink(access.file, bounds.settings, service.now()) : access.file
  const place = bounds && (await orgLocationOf(service.db, file))
  // Users who have a file only by its link or an invitation may not learn to which team it belongs.
  const { folder_id: folder } = file
  const isInTeam = folder !== null && place && (await findFolderRole(service.db, userId, folder)) !== null
  return {
    key: file.key,
    name: locked ? '' : file.name,
    editorType: file.editor_type,
    role: rights.role,
    needsPassword: locked,
    link: `${service.origin}/f/${file.key}`,
    linkAccess: locked ? 'none' : file.link_access,
    orgLinkAccess: locked ? 'none' : file.org_link_access,
    protoLinkAccess: locked ? 'none' : file.proto_link_access,
    protoOrgLinkAccess: locked ? 'none' : file.proto_org_link_access,
    linkExpiresAt: locked ? null : file.link_expires_at,
    viewersCanCopy: !locked && file.viewers_can_copy === 1,
    passwordProtected: file.link_password !== null,
    access: rights,
    createdAt: file.created_at,
    updatedAt: file.updated_at,
    trashedAt: file.trashed_at,
    ...(bounds && {
      org:
        place && !isInTeam
          ? { ...place, teamId: null, teamName: null, projectId: null }
          : (place ?? undefined),
      policy: policyOf(bounds.settings),
    }),
    ...(file.main_key ? { branch: { mainKey: file.main_key } } : {}),
  }
}

function policyOf(settings: OrgSettings): FileInfo['policy'] {
  const { publicLinks, passwordRequired, linkExpiryMaxHours, passwordMode } = settings
  const { pluginApproval, widgetApproval } = settings
  return { publicLinks, passwordRequired, linkExpiryMaxHours, passwordMode, pluginApproval, widgetApproval }
}

export const toDraft = (file: FileRow): Draft => ({
  key: file.key,
  name: file.name,
  editorType: file.editor_type,
  createdAt: file.created_at,
  updatedAt: file.updated_at,
  trashedAt: file.trashed_at,
})

export const toCloudFile = ({ file, rights }: Access, ownerName: string | null): CloudFile => ({
  ...toDraft(file),
  ownerId: file.owner_id,
  ownerName,
  access: rights,
})
