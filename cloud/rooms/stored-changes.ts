import { encodeServerChange, type FromRoom, frameFingerprint } from '../../src/shared/cloud/room.ts'
import type { DataKeyStore } from '../engines/data-keys.ts'
import type { Db } from '../engines/db.ts'

/** A change of a file as it is stored and sent. Large changes are split into several frames. */
export interface Frame {
  seq: number
  session: number
  batch: number
  /** SHA-1 of the schema in which the change is encoded; null if the client didn't name one */
  schema_sha1: string | null
  bytes: Uint8Array
}

/**
 * Returns a file's changes after number `afterSeq` and up to number `lastSeq`. Returns at most `maxBytes` bytes, but at
 * least one change.
 */
export async function readStoredFrames(
  { db, keys }: { db: Db; keys: DataKeyStore },
  roomKey: string,
  afterSeq: number,
  lastSeq: number,
  maxBytes: number,
): Promise<Frame[]> {
  const sizes = await db.all<{ seq: number; size: number }>(
    `SELECT seq, length(bytes) AS size FROM frames WHERE room = $1 AND seq > $2 AND seq <= $3
     ORDER BY seq LIMIT 5000`,
    [roomKey, afterSeq, lastSeq],
  )
  if (sizes.length === 0) return []
  let sum = 0
  let last = sizes[0].seq
  for (const { seq, size } of sizes) {
    sum += size
    if (sum > maxBytes) break
    last = seq
  }
  const frames = await db.all<Frame & { key_name: string | null }>(
    `SELECT seq, session, batch, schema_sha1, bytes, key_name FROM frames
     WHERE room = $1 AND seq > $2 AND seq <= $3 ORDER BY seq`,
    [roomKey, afterSeq, last],
  )
  for (const frame of frames)
    if (frame.key_name)
      frame.bytes = await keys.open(frame.key_name, frameEncryptionContext(roomKey, frame.seq), frame.bytes)
  return frames
}

/**
 * SQL expression for the name of the key with which the organisation of file $1 encrypts its data; null if it has none
 */
export const ROOM_KEY_NAME_SQL =
  '(SELECT d.name FROM data_keys d JOIN files f ON f.org_id = d.org_id WHERE f.key = $1)'

/**
 * Returns a text with the file and number of a change. The change's encryption is bound to this text, so that a stored
 * change can't be replaced by another one unnoticed.
 */
export const frameEncryptionContext = (room: string, seq: number): string => `${room} ${seq}`

/** Whether all changes after number `afterSeq` are still stored, up to the last one (`lastSeq`). */
export async function hasAllChangesSince(
  db: Db,
  roomKey: string,
  afterSeq: number,
  lastSeq: number,
): Promise<boolean> {
  if (afterSeq > lastSeq) return false
  const [{ n }] = await db.all<{ n: number }>(
    'SELECT COUNT(*) AS n FROM frames WHERE room = $1 AND seq > $2 AND seq <= $3',
    [roomKey, afterSeq, lastSeq],
  )
  return n === lastSeq - afterSeq
}

/**
 * Returns a fingerprint of a stored change, by which clients see whether their copy contains the same one. Returns
 * undefined if the change isn't stored any more.
 */
export async function readFrameFingerprint(
  service: Parameters<typeof readStoredFrames>[0],
  roomKey: string,
  seq: number,
) {
  const [frame] = await readStoredFrames(service, roomKey, seq - 1, seq, 0)
  return frame && frameFingerprint({ sessionID: frame.session, batch: frame.batch, message: frame.bytes })
}

export const encodeStoredFrame = ({ seq, session, batch, bytes }: Omit<Frame, 'schema_sha1'>): Uint8Array =>
  encodeServerChange({ seq, sessionID: session, batch, message: bytes })

/** Returns the message that tells clients in which schema the following changes are encoded. */
export const schemaMessage = (sha1: string): string =>
  JSON.stringify({ t: 'schema', sha1 } satisfies FromRoom)
