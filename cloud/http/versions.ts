/*
 * Lists, saves, renames and reads the versions of a file, and stores the document that belongs to
 * a version. A version marks a position (`seq`) in the file's sequence of changes, and its
 * document may be uploaded later in a separate request. Until then, or if the stored document is
 * lost, reading falls back to an earlier snapshot.
 */
import { ROOM_TIMES } from '../../src/shared/cloud/room.ts'
import { firstRow } from '../engines/db.ts'
import { addHistoryEvent } from '../files/file-history.ts'
import { readLatestSnapshot } from '../files/snapshots.ts'
import { openStoredOrMarkLost, receiveUploadWithQuota, storePermanently } from '../files/stored-data.ts'
import { addAutosaveIfDue, addVersion, lastSeqOf, toVersion, type VersionRow } from '../files/versions.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { RouteGroup } from './checked-routes.ts'

/** Registers the routes for a file's versions. Each version is the state of the file after a certain change. */
export const registerVersions: RouteGroup = (serve, service) => {
  const { db } = service

  // Matching the room as well as the id means that a version's id works only under its own file.
  // The snapshot upload depends on this check, since its update looks for the id alone.
  async function requireVersion({ key, id }: { key: string; id: string }): Promise<VersionRow> {
    const row = await firstRow(
      db.all<VersionRow>('SELECT * FROM versions WHERE id = $1 AND room = $2', [id, key]),
    )
    if (!row) throw notFound()
    return row
  }

  serve('GET /files/:key/versions', async ({ params }) => {
    // Versions saved at the same `seq` are ordered by time, newest first.
    const rows = await db.all<VersionRow>(
      'SELECT * FROM versions WHERE room = $1 ORDER BY seq DESC, at DESC',
      [params.key],
    )
    return { versions: rows.map(toVersion) }
  })

  serve('POST /files/:key/versions', async ({ params, body, caller }) => {
    const { key } = params
    const row = await db.tx(async (t) => {
      // The body is spread last, so a `kind` in it replaces "named".
      const version = await addVersion(service, t, key, await lastSeqOf(t, key), caller.user, {
        kind: 'named',
        ...body,
      })
      // A restored version logs only "restored", even when it has a title. One with neither a
      // title nor an origin logs nothing.
      if (version.restored_from)
        await addHistoryEvent(service, t, key, 'restored', caller.user.id, version.title)
      else if (version.title) await addHistoryEvent(service, t, key, 'named', caller.user.id, version.title)
      return version
    })
    return { version: toVersion(row) }
  })

  serve('GET /files/:key/versions/:id', async ({ params }) => ({
    version: toVersion(await requireVersion(params)),
  }))

  serve('PATCH /files/:key/versions/:id', async ({ params, body }) => {
    // Fields missing from the body keep their stored values. Giving an autosave the title "Draft"
    // makes it "named", while changing only its description leaves it an autosave.
    const { title, description, kind } = { ...(await requireVersion(params)), ...body }
    const [row] = await db.all<VersionRow>(
      'UPDATE versions SET title = $1, description = $2, kind = $3 WHERE id = $4 AND room = $5 RETURNING *',
      // A version that was saved automatically is kept permanently after the user has named it.
      [title, description, kind === 'autosave' && title ? 'named' : kind, params.id, params.key],
    )
    return { version: toVersion(row) }
  })

  serve('GET /files/:key/versions/:id/snapshot', async ({ params }) => {
    const { seq, object, size } = await requireVersion(params)
    const bytes = object && (await openStoredOrMarkLost(service, { object, size }))
    // If the version's own document was never stored, or was lost, return the last snapshot before the version. The
    // client then applies the changes between that snapshot and the version.
    if (!bytes) return readLatestSnapshot(service, params.key, seq)
    // The header tells the client which change these bytes stand for.
    return { bytes, size, headers: { 'x-seq': String(seq) } }
  })

  serve('PUT /files/:key/versions/:id/snapshot', async ({ params, bytes, access, recheckAccess }) => {
    await requireVersion(params)
    await receiveUploadWithQuota(service, bytes, access.file, async (received) => {
      // Receiving the bytes can take a while, so access is checked again before anything is
      // stored.
      await recheckAccess()
      await storePermanently(service, received, async (t, object) => {
        // `object IS NULL` lets a document be set only once. Of two uploads for the same version,
        // the later one updates no row and is refused.
        const rows = await t.all(
          'UPDATE versions SET object = $1, size = $2 WHERE id = $3 AND object IS NULL RETURNING id',
          [object, received.size, params.id],
        )
        if (rows.length === 0) throw new Refusal('already', 'This version has its document')
      })
    })
    return {}
  })

  serve('POST /files/:key/savepoint', async ({ params, query, caller }) => {
    // With `always`, 0 replaces the usual interval. The answer is the same whether or not a
    // version was added.
    await db.tx(async (t) =>
      addAutosaveIfDue(
        service,
        t,
        params.key,
        await lastSeqOf(t, params.key),
        caller.user,
        query.always ? 0 : ROOM_TIMES.savepointEvery,
      ),
    )
    return {}
  })
}
