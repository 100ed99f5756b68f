import {
  type Access,
  accessByFileKey,
  type FileAccessRow,
  type FileRow,
  requireAccessBeyondLink,
} from '../access/access.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { canSeeEmails } from '../access/team-people.ts'
import type { Caller } from '../accounts/sessions.ts'
import { addHistoryEvent, recordVisit } from '../files/file-history.ts'
import { fileInfoFor, toDraft } from '../files/file-records.ts'
import { logFileEvent } from '../files/org-log.ts'
import { registerFile } from '../files/register.ts'
import { findLibrary } from '../libraries/library-access.ts'
import { notifyLibraryChanged } from '../libraries/library-notices.ts'
import { requireAccessConditions } from '../orgs/access-conditions.ts'
import { notifyFileListChanged, notifyFileMoved } from '../orgs/org-files.ts'
import { Refusal } from '../refusal.ts'
import type { RouteGroup } from './checked-routes.ts'

/**
 * Registers the routes to create, list, rename, trash and delete files. The routes for the content of files are in
 * content.ts.
 */
export const registerFiles: RouteGroup = (serve, service) => {
  const { db } = service

  serve('POST /files', async (call) => {
    const { body, caller, ip } = call
    if (body.orgId) await requireAccessConditions(service, db, body.orgId, { id: caller.user.id, ip })
    const file = await registerFile(service, call, body)
    if (body.orgId) await notifyFileMoved(service, body.key, body.orgId, [body.projectId ?? null])
    return { file }
  })
  serve('POST /me/drafts', async (call) => ({ file: await registerFile(service, call, call.body) }))

  serve('GET /me/drafts', async ({ query, caller }) => {
    const rows = await db.all<FileRow>(
      `SELECT * FROM files WHERE owner_id = $1 AND org_id IS NULL AND main_key IS NULL AND deleted_at IS NULL
         AND trashed_at IS ${query.trashed ? 'NOT NULL' : 'NULL'} ORDER BY updated_at DESC`,
      [caller.user.id],
    )
    return { drafts: rows.map(toDraft) }
  })

  serve('GET /me/shared', async ({ caller, ip }) => {
    const person = { id: caller.user.id, guest: false, ip }
    const rows = await db.all<
      FileAccessRow & { owner_email: string; owner_name: string; owner_picture: string }
    >(
      `SELECT f.*, o.email AS owner_email, o.name AS owner_name, o.picture AS owner_picture,
         o.suspended_at AS owner_suspended_at,
         (SELECT role FROM members WHERE file_key = f.key AND user_id = $1 LIMIT 1) AS member_role,
         (SELECT email FROM prototype_members WHERE file_key = f.key AND user_id = $1 LIMIT 1) AS plays_as
       FROM files f JOIN users o ON o.id = f.owner_id
       WHERE f.owner_id <> $1 AND f.main_key IS NULL AND f.deleted_at IS NULL AND f.trashed_at IS NULL
         AND f.key IN (SELECT file_key FROM members WHERE user_id = $1
                       UNION SELECT file_key FROM prototype_members WHERE user_id = $1
                       UNION SELECT file_key FROM opened WHERE user_id = $1)
       ORDER BY f.updated_at DESC`,
      [person.id],
    )
    const open = await accessByFileKey(service, person, rows)
    const files = rows.flatMap((row) => {
      const rights = open.get(row.key)?.rights
      if (!rights) return []
      const { owner_id: id, owner_email: email, owner_name: name, owner_picture: picture } = row
      const { key, name: fileName, editorType, updatedAt } = toDraft(row)
      const owner = { id, email: canSeeEmails({ rights }) ? email : '', name, picture }
      return { key, name: fileName, role: rights.role, owner, editorType, updatedAt }
    })
    return { files }
  })

  serve('GET /files/:key', async ({ access, caller }) => {
    if (!caller.guest && !access.locked) await recordVisit(service, access.file.key, caller.user.id)
    return fileInfoFor(service, access, caller.user.id)
  })

  serve('PATCH /files/:key', async ({ access, body, caller }) => {
    const { key, name, editor_type, created_at } = access.file
    const renamed = body.name !== undefined && body.name !== name
    const file = await db.tx(async (t) => {
      const [row] = await t.all<FileRow>(
        'UPDATE files SET name = $2, editor_type = $3 WHERE key = $1 RETURNING *',
        [key, body.name ?? name, body.editorType ?? editor_type],
      )
      // Users can rename a file offline. The history therefore contains the time at which they entered the name, and
      // not when it was sent. Before a client sends such a name, it looks in the history for a newer one.
      const at = Math.max(created_at, service.now() - (body.ago ?? 0))
      if (renamed) await addHistoryEvent(service, t, key, 'renamed', caller.user.id, row.name, at)
      return row
    })
    recheckRights(service, `file:${key}`)
    await notifyFileListChanged(service, file)
    return fileInfoFor(service, { ...access, file }, caller.user.id)
  })

  serve('DELETE /files/:key', async (call) => {
    const { params, query, access } = call
    const { key } = params
    if (query.draft) requireOwnDraft(access, call.caller)
    // A client's list of the trash may be out of date. If the file was restored in the meantime, others may be working
    // on it.
    if (!query.empty && access.file.trashed_at === null)
      throw new Refusal('not_trashed', 'This file isn’t in the trash')
    const library = await findLibrary(db, key)
    await db.tx(async (t) => {
      if (query.empty) {
        const content = await t.all(
          `SELECT seq FROM snapshots WHERE room = $1 UNION ALL SELECT seq FROM frames WHERE room = $1 LIMIT 1`,
          [key],
        )
        if (content.length > 0) throw new Refusal('not_empty', 'This file has content')
      }
      await t.all('UPDATE files SET deleted_at = $2 WHERE key = $1 OR main_key = $1', [key, service.now()])
      // Clients delete new files without content automatically, so this isn't logged.
      if (!query.empty) await logFileEvent(service, t, call, access.file, 'fig_file_permanent_delete')
      await markRightsChanged(t, `file:${key}`)
    })
    recheckRights(service, `file:${key}`)
    await notifyFileListChanged(service, access.file)
    if (library) await notifyLibraryChanged(service, library, 'deleted')
    return {}
  })

  for (const [route, action] of [
    ['POST /files/:key/trash', 'trashed'],
    ['POST /files/:key/restore', 'untrashed'],
  ] as const)
    serve(route, async (call) => {
      const { file } = call.access
      const trash = action === 'trashed'
      requireAccessBeyondLink(call.access)
      if (call.query.draft) requireOwnDraft(call.access, call.caller)
      if (trash === (file.trashed_at !== null))
        throw new Refusal('already', trash ? 'This file is in the trash' : 'This file isn’t in the trash')
      await db.tx(async (t) => {
        await t.all('UPDATE files SET trashed_at = $2 WHERE key = $1', [
          file.key,
          trash ? service.now() : null,
        ])
        await addHistoryEvent(service, t, file.key, action, call.caller.user.id)
        await logFileEvent(service, t, call, file, trash ? 'fig_file_trash' : 'fig_file_restore')
      })
      recheckRights(service, `file:${file.key}`)
      await notifyFileListChanged(service, file)
      const library = await findLibrary(db, file.key)
      if (library) await notifyLibraryChanged(service, library, 'status')
      return {}
    })
}

function requireOwnDraft({ file }: Access, { user }: Caller) {
  const isDraft = file.owner_id === user.id && file.org_id === null && file.main_key === null
  if (!isDraft) throw new Refusal('no_draft', 'This file isn’t among your drafts any more')
}
