import type { FileInfo } from '../../../shared/cloud/records.ts'
import { sameValue } from '../../../shared/document/index.ts'
import type { FileMeta } from '../../../shared/store/index.ts'
import type { WorkspaceModel } from '../../workspace/model.ts'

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

/** Others move files, and perhaps no list told of it yet. */
export const noteStanding = (ws: WorkspaceModel, fileKey: string, info: FileInfo): Promise<void> =>
  ws.queue.run(async () => {
    const meta = ws.files.get(fileKey)
    // behind a missing password its place stays unsaid, and a branch stands with its main file
    if (!meta || meta.branch || info.needsPassword) return
    // services of earlier builds don't say in which folder: their lists do
    if (info.org && info.org.projectId === undefined) return
    const { space, invitedTo = null } = standingOf(info)
    if (space) await ws.setFileSpace(fileKey, space)
    else if (!meta.space && !sameValue(meta.invitedTo ?? null, invitedTo))
      await ws.patchFile(fileKey, { invitedTo })
  })
