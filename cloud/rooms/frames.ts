import { encodeChangeDown, type FromRoom, frameMark } from '../../src/shared/cloud/room.ts'
import type { DataKeys } from '../engines/data-keys.ts'
import type { Db } from '../engines/db.ts'

export interface Frame {
  seq: number
  session: number
  batch: number
  /** SHA-1 of the schema it was written under; null where the writer named none. */
  schema_sha1: string | null
  bytes: Uint8Array
}

/** The frames with `after` < seq <= `to`, as many as `most` bytes hold, but one at least. */
export async function readFrames(
  { db, keys }: { db: Db; keys: DataKeys },
  room: string,
  after: number,
  to: number,
  most: number,
): Promise<Frame[]> {
  const sizes = await db.all<{ seq: number; size: number }>(
    `SELECT seq, length(bytes) AS size FROM frames WHERE room = $1 AND seq > $2 AND seq <= $3
     ORDER BY seq LIMIT 5000`,
    [room, after, to],
  )
  if (sizes.length === 0) return []
  let sum = 0
  let last = sizes[0].seq
  for (const { seq, size } of sizes) {
    sum += size
    if (sum > most) break
    last = seq
  }
  const frames = await db.all<Frame & { key_name: string | null }>(
    `SELECT seq, session, batch, schema_sha1, bytes, key_name FROM frames
     WHERE room = $1 AND seq > $2 AND seq <= $3 ORDER BY seq`,
    [room, after, last],
  )
  for (const frame of frames)
    if (frame.key_name)
      frame.bytes = await keys.open(frame.key_name, framePlace(room, frame.seq), frame.bytes)
  return frames
}

/** The data key of the organisation that has the file $1; null for none. */
export const KEY_OF_ROOM =
  '(SELECT d.name FROM data_keys d JOIN files f ON f.org_id = d.org_id WHERE f.key = $1)'

/** What an encrypted frame belongs to. */
export const framePlace = (room: string, seq: number): string => `${room} ${seq}`

/** Whether every frame after one is kept, up to the head. */
export async function reachesBack(db: Db, room: string, after: number, head: number): Promise<boolean> {
  if (after > head) return false
  const [{ n }] = await db.all<{ n: number }>(
    'SELECT COUNT(*) AS n FROM frames WHERE room = $1 AND seq > $2 AND seq <= $3',
    [room, after, head],
  )
  return n === head - after
}

/** What tells a stored frame from others with its number; undefined where it isn't kept any more. */
export async function markOf(service: Parameters<typeof readFrames>[0], room: string, seq: number) {
  const [frame] = await readFrames(service, room, seq - 1, seq, 0)
  return frame && frameMark({ sessionID: frame.session, batch: frame.batch, message: frame.bytes })
}

export const downFrame = ({ seq, session, batch, bytes }: Omit<Frame, 'schema_sha1'>): Uint8Array =>
  encodeChangeDown({ seq, sessionID: session, batch, message: bytes })

/** Says under which schema the frames that follow were written. */
export const schemaText = (sha1: string): string => JSON.stringify({ t: 'schema', sha1 } satisfies FromRoom)
