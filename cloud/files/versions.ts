import type { User, Version } from '../../src/shared/cloud/records.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'

export interface VersionRow {
  id: string
  room: string
  seq: number
  kind: string
  title: string | null
  description: string | null
  restored_from: string | null
  library_version: number | null
  editors: string
  at: number
  /** The document of this version; null until an editor has created and uploaded it */
  object: string | null
  size: number
}

export const toVersion = (row: VersionRow): Version => ({
  id: row.id,
  kind: row.kind,
  title: row.title,
  description: row.description,
  createdAt: row.at,
  seq: row.seq,
  sizeBytes: row.size,
  restoredFrom: row.restored_from,
  libraryVersion: row.library_version,
  editors: JSON.parse(row.editors),
})

export interface NewVersion {
  kind: string
  title?: string | null
  description?: string | null
  restoredFrom?: string | null
  libraryVersion?: number | null
}

/**
 * Adds a version to a file's history. A version takes no storage, because it consists only of the number of a change in
 * the room.
 */
export async function addVersion(
  service: Service,
  t: Db,
  roomKey: string,
  seq: number,
  author: User,
  { kind, title = null, description = null, restoredFrom = null, libraryVersion = null }: NewVersion,
): Promise<VersionRow> {
  const last = await lastVersion(t, roomKey, seq)
  const editors = await t.all<{ id: string; name: string }>(
    `SELECT DISTINCT u.id, u.name FROM frames f JOIN users u ON u.id = f.user_id
     WHERE f.room = $1 AND f.seq > $2 AND f.seq <= $3 ORDER BY u.name, u.id`,
    [roomKey, last?.seq ?? 0, seq],
  )
  const who = editors.length > 0 ? editors : [{ id: author.id, name: author.name }]
  const [row] = await t.all<VersionRow>(
    `INSERT INTO versions (id, room, seq, kind, title, description, restored_from, library_version, editors, by_user, at)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11) RETURNING *`,
    [
      randomCharacters(16),
      roomKey,
      seq,
      kind,
      title,
      description,
      restoredFrom,
      libraryVersion,
      JSON.stringify(who),
      author.id,
      service.now(),
    ],
  )
  return row
}

const lastVersion = (t: Db, room: string, maxSeq: number) =>
  firstRow(
    t.all<VersionRow>(
      'SELECT * FROM versions WHERE room = $1 AND seq <= $2 ORDER BY seq DESC, at DESC LIMIT 1',
      [room, maxSeq],
    ),
  )

/**
 * Adds an automatic version. Does nothing if the file hasn't changed since the last version, or if that is younger than
 * `minIntervalMs` ms.
 */
export async function addAutosaveIfDue(
  service: Service,
  t: Db,
  roomKey: string,
  seq: number,
  author: User,
  minIntervalMs: number,
) {
  const last = await lastVersion(t, roomKey, seq)
  if (seq === (last?.seq ?? 0) || (last && service.now() - last.at < minIntervalMs)) return
  await addVersion(service, t, roomKey, seq, author, { kind: 'autosave' })
}

export const lastSeqOf = async (t: Db, room: string): Promise<number> =>
  (await firstRow(t.all<{ head: number }>('SELECT head FROM rooms WHERE key = $1', [room])))?.head ?? 0
