import { createHash } from 'node:crypto'
import type { Readable } from 'node:stream'
import { type Db, one } from '../engines/db.ts'
import { SizeError } from '../engines/objects.ts'
import { placeOf } from '../engines/placed.ts'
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

export async function receive(
  service: Service,
  { stream, size }: { stream: Readable; size: number },
  /** Whose bytes they are: an organisation says where they lie. */
  owner: { org_id: string | null } | null = null,
): Promise<Received> {
  const { bytes, digest } = hashing(arriving(stream))
  const id = await newObject(service, size, owner)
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
  await service.db.all('INSERT INTO objects (id, sha256, size, at) VALUES ($1, $2, $3, $4)', [
    id,
    '',
    size,
    service.now(),
  ])
  return id
}

export async function discard(service: Service, id: string): Promise<void> {
  await service.objects.drop(id)
  await service.db.all('DELETE FROM objects WHERE id = $1', [id])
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
      if (!same) await t.all('UPDATE objects SET sha256 = $1 WHERE id = $2', [sha256, id])
      await point(t, same?.id ?? id)
      kept = same?.id ?? id
    })
  } finally {
    if (kept !== id) await discard(service, id)
  }
}
