import type { FileInfo } from '../../../shared/cloud/records.ts'
import { deepEqual } from '../../../shared/document/index.ts'
import type { FileMeta } from '../../../shared/store/index.ts'
import type { WorkspaceModel } from '../../workspace/model.ts'

/** Where lists show a shared file: in a folder of an organisation, or among the files that the user was invited to. */
export type FileLocation = Pick<FileMeta, 'space' | 'invitedTo'>

/**
 * Returns where lists show a shared file. Members of its team see it in its folder, and its owner may have it as a
 * draft in the organisation. For all other users, it is a file that was shared with them.
 */
export function locationOf({ key, role, org }: Pick<FileInfo, 'key' | 'role' | 'org'>): FileLocation {
  if (!org) return {}
  // earlier versions of the service don't return the folder
  const { id: orgId, teamId, projectId = null } = org
  if (teamId === null && role !== 'owner') return { invitedTo: { orgId, key } }
  return { space: { orgId, key, teamId, projectId } }
}

/** Updates where lists show a file, because a user may have moved it. */
export const updateLocation = (ws: WorkspaceModel, fileKey: string, info: FileInfo): Promise<void> =>
  ws.queue.run(async () => {
    const meta = ws.files.get(fileKey)
    // The service doesn't tell the location before the password is entered. A branch is shown with its main file.
    if (!meta || meta.branch || info.needsPassword) return
    // earlier versions of the service return the folder only in lists of files
    if (info.org && info.org.projectId === undefined) return
    const { space, invitedTo = null } = locationOf(info)
    if (space) await ws.setFileSpace(fileKey, space)
    else if (!meta.space && !deepEqual(meta.invitedTo ?? null, invitedTo))
      await ws.patchFile(fileKey, { invitedTo })
  })
