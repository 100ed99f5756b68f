import { createHash } from 'node:crypto'
import type { Readable } from 'node:stream'
import { requireRoom } from '../accounts/quotas.ts'
import { type Db, one } from '../engines/db.ts'
import { SizeError } from '../engines/objects.ts'
import { placeOf } from '../engines/placed.ts'
import type { BytesAnswer } from '../http/serve.ts'
import { Refusal } from '../refusal.ts'
import { random } from '../secrets.ts'
import type { Service } from '../service.ts'

/** Bytes on the disk to which nothing points yet. What nobody keeps is swept away after a day. */
export interface Received {
  id: string
  sha1: string
  sha256: string
  size: number
}

type Bytes = AsyncIterable<Uint8Array>

export const wrongHash = () => new Refusal('hash_mismatch', 'Those bytes have another hash')

/** Passes bytes on and counts both hashes: nobody's word is taken for what they sent. */
export function hashing(bytes: Bytes) {
  const [sha1, sha256] = [createHash('sha1'), createHash('sha256')]
  async function* read() {
    for await (const chunk of bytes) {
      sha1.update(chunk)
      sha256.update(chunk)
      yield chunk
    }
  }
  return { bytes: read(), digest: () => ({ sha1: sha1.digest('hex'), sha256: sha256.digest('hex') }) }
}

/**
 * What somebody sends, read so that their connection outlives a failure here: with a full disk they are told so,
 * and don't take it for a broken line.
 */
export async function* arriving(stream: Readable): AsyncGenerator<Uint8Array> {
  try {
    yield* stream.iterator({ destroyOnReturn: false })
  } finally {
    stream.resume()
  }
}

/** Whose storage bytes take. An organisation says where they lie. */
interface Owner {
  owner_id: string
  org_id: string | null
}

/**
 * Receives bytes for `use`, which keeps them. They count from the start on, so that calls left open fill no disk beside
 * the quota; what comes to nothing leaves no byte and takes nobody's room. `judge` refuses them by what is stored and
 * `more` bytes.
 */
export async function takeIn<T>(
  service: Service,
  { stream, size }: { stream: Readable; size: number },
  owner: Owner,
  use: (received: Received) => Promise<T>,
  judge = (t: Db, more: number) => requireRoom(service, t, owner.owner_id, 'storage_bytes', more),
): Promise<T> {
  const { db } = service
  await judge(db, size)
  const id = await placedId(service, owner)
  await db.tx(async (t) => {
    await addObject(service, t, id, size, owner.owner_id)
    // others may have come at the same moment
    await judge(t, 0)
  })
  let received: Received | undefined
  try {
    received = await write(service, id, stream, size)
    return await use(received)
  } catch (error) {
    const left = await db
      .all(`${ARRIVED} WHERE id = $1 AND arriving_for IS NOT NULL RETURNING id`, [id])
      .catch(() => [])
    // none is left of what was kept after all, with only the word of it lost
    if (received && left.length > 0) await discard(service, id).catch(() => {})
    throw error
  }
}

const ARRIVED = 'UPDATE objects SET arriving_for = NULL'

/** What a process that ended was receiving. Only while no other works on the database. */
export const forgetArriving = (db: Db) =>
  // on a full disk the service starts all the same, for somebody to make room
  db.all(`${ARRIVED} WHERE arriving_for IS NOT NULL`).catch(() => {})

/** The same for bytes that take nobody's storage. */
export async function receive(
  service: Service,
  { stream, size }: { stream: Readable; size: number },
): Promise<Received> {
  return write(service, await newObject(service, size, null), stream, size)
}

async function write(service: Service, id: string, stream: Readable, size: number): Promise<Received> {
  const { bytes, digest } = hashing(arriving(stream))
  await service.objects.put(id, bytes, size).catch(async (error) => {
    // a store that fails would fail in this too, and take as long again: what is left is swept away
    if (!(error instanceof SizeError)) throw error
    await discard(service, id)
    throw new Refusal('invalid', error.message)
  })
  return { id, size, ...digest() }
}

/** An id for bytes that lie where their organisation wants them. */
export async function placedId({ db }: Service, owner: { org_id: string | null } | null): Promise<string> {
  const orgId = owner?.org_id
  const org = orgId && (await one(db.all<{ place: string }>('SELECT place FROM orgs WHERE id = $1', [orgId])))
  return (org ? org.place : '') + random(20)
}

/** Its row comes before its bytes, so that none lie about unknown after a crash. */
export async function newObject(
  service: Service,
  size: number,
  owner: { org_id: string | null } | null,
): Promise<string> {
  const id = await placedId(service, owner)
  await addObject(service, service.db, id, size)
  return id
}

const addObject = (service: Service, t: Db, id: string, size: number, arrivingFor: string | null = null) =>
  t.all("INSERT INTO objects (id, sha256, size, at, arriving_for) VALUES ($1, '', $2, $3, $4)", [
    id,
    size,
    service.now(),
    arrivingFor,
  ])

export async function discard(service: Service, id: string): Promise<void> {
  await service.objects.drop(id)
  await service.db.all('DELETE FROM objects WHERE id = $1', [id])
}

interface Stored {
  object: string
  size: number
}

/**
 * What was kept, or null where the disk lost or damaged it. That is noted: who has the same bytes may send them again.
 */
export async function findStored(service: Service, { object, size }: Stored): Promise<Readable | null> {
  const bytes = await service.objects.find(object, size)
  if (!bytes) await noteLost(service, object)
  return bytes
}

/** The same for whoever asked for it. What is lost is no fault that passes: nobody should ask for it again and again. */
export async function readStored(
  service: Service,
  stored: Stored,
  headers?: BytesAnswer['headers'],
): Promise<BytesAnswer> {
  const bytes = await findStored(service, stored)
  if (!bytes) throw new Refusal('not_found', 'The server no longer has this')
  return { bytes, size: stored.size, headers }
}

export async function isStored(service: Service, { object, size }: Stored): Promise<boolean> {
  if (await service.objects.has(object, size)) return true
  await noteLost(service, object)
  return false
}

async function noteLost(service: Service, object: string): Promise<void> {
  service.settings.say(`Object ${object} is lost or damaged`)
  // a full disk can't take the note
  await service.db
    .all('UPDATE objects SET lost_at = $2 WHERE id = $1', [object, service.now()])
    .catch(() => {})
}

/**
 * Stores what was received for good: `point` writes the row that points to it, in the same transaction, and may
 * refuse. Equal bytes are stored once.
 */
export async function keep(
  service: Service,
  received: Received,
  point: (t: Db, object: string) => Promise<unknown>,
): Promise<void> {
  const { id, sha256, size } = received
  let kept = ''
  try {
    await service.db.tx(async (t) => {
      const equal = await t.all<{ id: string }>('SELECT id FROM objects WHERE sha256 = $1 AND size = $2', [
        sha256,
        size,
      ])
      const known = equal.find((object) => placeOf(object.id) === placeOf(id))
      const same = known && (await service.objects.has(known.id, size)) ? known : undefined
      // it lay on a disk that was away for a while
      if (same)
        await t.all('UPDATE objects SET lost_at = NULL WHERE id = $1 AND lost_at IS NOT NULL', [same.id])
      // lost or damaged on the disk: what just came takes its place everywhere
      if (known && !same) {
        await t.all("UPDATE objects SET sha256 = '' WHERE id = $1", [known.id])
        for (const table of [
          'file_blobs',
          'snapshots',
          'versions',
          'branch_bases',
          'preview_files',
          'plugin_parts',
          'fonts',
          'library_versions',
          'library_parts',
        ])
          await t.all(`UPDATE ${table} SET object = $1 WHERE object = $2`, [id, known.id])
      }
      if (!same)
        await t.all('UPDATE objects SET sha256 = $1, arriving_for = NULL WHERE id = $2', [sha256, id])
      await point(t, same?.id ?? id)
      kept = same?.id ?? id
    })
  } finally {
    if (kept !== id) await discard(service, id)
  }
}
