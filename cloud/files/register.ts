import type { CloudFile } from '../../src/shared/cloud/records.ts'
import type { Body } from '../../src/shared/cloud/routes.ts'
import { accessFromRow, accessOf, type FileRow } from '../access/access.ts'
import { requireQuota } from '../accounts/quotas.ts'
import { userById } from '../accounts/users.ts'
import { firstRow } from '../engines/db.ts'
import { enableInitialLibraries } from '../libraries/file-libraries.ts'
import { moveFileTo, requireWritableLocation } from '../orgs/org-files.ts'
import type { LoggedInActor } from '../orgs/orgs.ts'
import { addFileMembersToOrg } from '../orgs/team-members.ts'
import { forbidden, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { addHistoryEvent } from './file-history.ts'
import { toCloudFile } from './file-records.ts'

/** Creates a file that belongs to the caller and has no content yet. Repeating the request changes nothing. */
export const registerFile = (
  service: Service,
  actor: LoggedInActor,
  { key, name, editorType = 'design', duplicateOf, orgId, projectId }: Body<'POST /files'>,
): Promise<CloudFile> =>
  service.db.tx(async (t) => {
    const { caller } = actor
    const { user, session } = caller
    const person = { id: user.id, guest: false, ip: actor.ip }
    const place = orgId ? await requireWritableLocation(t, caller, { orgId, projectId }) : null
    const answer = (row: FileRow) =>
      toCloudFile(
        accessFromRow(service, person, { ...row, member_role: null, owner_suspended_at: null }),
        user.name,
      )
    const known = await firstRow(t.all<FileRow>('SELECT * FROM files WHERE key = $1', [key]))
    if (known) {
      // Respond with "taken" even if the file was deleted, so that the client tries another key. After "gone", it would
      // delete the user's draft.
      if (known.owner_id !== user.id || known.deleted_at !== null)
        throw new Refusal('taken', 'Another file has this key')
      if (place && known.org_id === null) {
        // Another device of the user has moved the file to the trash. If it were moved to the team now, the user
        // wouldn't find it in their own trash.
        if (known.trashed_at !== null) throw new Refusal('already', 'This file is in the trash')
        await addFileMembersToOrg(service, t, actor, key, place.orgId)
      }
      // The file is in an organisation already. `accessOf` throws if its team was deleted or its folder is in the
      // trash, so it can't be moved out of them.
      else if (place && !(await accessOf(service, person, key, undefined, t)).rights.canEdit)
        throw forbidden()
      if (place) await moveFileTo(t, key, place, service.now())
      return answer(known)
    }

    // The account was deleted while this request was waiting. Don't create the file, because it would never be cleaned
    // up.
    if (!(await userById(t, user.id))) throw new Refusal('account_deleted', 'This account was deleted.')
    const source = duplicateOf ? await accessOf(service, person, duplicateOf, undefined, t) : null
    if (source && !source.rights.canExport) throw forbidden()
    await requireQuota(service, t, user.id, 'shared_files', 1)
    const now = service.now()
    const [row] = await t.all<FileRow>(
      `INSERT INTO files (key, owner_id, family, name, editor_type, upload_installation, created_at, updated_at)
       VALUES ($1, $2, $1, $3, $4, $5, $6, $6) RETURNING *`,
      [key, user.id, name, editorType, session.installation, now],
    )
    if (source) {
      await t.all(
        `INSERT INTO file_blobs (file_key, sha1, object, size)
         SELECT $1, sha1, object, size FROM file_blobs WHERE file_key = $2`,
        [key, source.file.key],
      )
      // Check the storage only now, so that it includes the images that were just copied.
      await requireQuota(service, t, user.id, 'storage_bytes', 0)
    }
    if (place) {
      await moveFileTo(t, key, place, now)
      const lies = { org_id: place.orgId, folder_id: place.projectId }
      await enableInitialLibraries(t, { ...row, ...lies }, source?.file.key ?? null, now)
    }
    await addHistoryEvent(
      service,
      t,
      key,
      source ? 'duplicated' : 'created',
      user.id,
      source?.file.name ?? null,
    )
    return answer(row)
  })
