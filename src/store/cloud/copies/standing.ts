import type { FileInfo } from '../../../shared/cloud/records.ts'
import type { FileMeta } from '../../../shared/store/index.ts'

export type Standing = Pick<FileMeta, 'space' | 'invitedTo'>

/**
 * Where a file stands by the service's word. Only people of its team see its folder, and owners have drafts in an
 * organisation too; for everybody else it is a file that somebody gave them.
 */
export function standingOf({ key, role, org }: Pick<FileInfo, 'key' | 'role' | 'org'>): Standing {
  if (!org) return {}
  // services of earlier builds say no folder
  const { id: orgId, teamId, projectId = null } = org
  if (teamId === null && role !== 'owner') return { invitedTo: { orgId, key } }
  return { space: { orgId, key, teamId, projectId } }
}
