import { createHash } from 'node:crypto'
import type { Readable } from 'node:stream'
import { requireQuota } from '../accounts/quotas.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { SizeError } from '../engines/object-store.ts'
import { idPrefixOf } from '../engines/regional-store.ts'
import type { BytesResponse } from '../http/checked-routes.ts'
import { Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'

/**
 * Data that was uploaded, but to which nothing in the database refers yet. It is deleted after a day if it isn't used.
 */
export interface ReceivedData {
  id: string
  sha1: string
  sha256: string
  size: number
}

type Bytes = AsyncIterable<Uint8Array>

export const wrongHashError = () => new Refusal('hash_mismatch', 'Those bytes have another hash')

/** Passes bytes on and calculates their hashes. Hashes that a client sends can't be trusted. */
export function hashWhileReading(bytes: Bytes) {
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
 * Reads the body of a request. If an error occurs here, the connection stays open, so that the client receives the
 * error, for example about a full disk. Otherwise, the client would only notice a broken connection.
 */
export async function* readBody(stream: Readable): AsyncGenerator<Uint8Array> {
  try {
    yield* stream.iterator({ destroyOnReturn: false })
  } finally {
    stream.resume()
  }
}

/** The account whose storage the data takes, and the organisation that determines where it is stored. */
interface StorageOwner {
  owner_id: string
  org_id: string | null
}

/**
 * Receives data and passes it to `onReceived`, which stores it permanently. The data counts for the owner's storage
 * from the beginning, so that unfinished uploads can't exceed the limit. After an error, the data is deleted and no
 * longer counts. `checkQuota` throws if there is no storage for `more` additional bytes.
 */
export async function receiveUploadWithQuota<T>(
  service: Service,
  { stream, size }: { stream: Readable; size: number },
  owner: StorageOwner,
  onReceived: (received: ReceivedData) => Promise<T>,
  checkQuota = (t: Db, more: number) => requireQuota(service, t, owner.owner_id, 'storage_bytes', more),
): Promise<T> {
  const { db } = service
  await checkQuota(db, size)
  const id = await createObjectId(service, owner)
  await db.tx(async (t) => {
    await insertObjectRow(service, t, id, size, owner.owner_id)
    // Check again, because other uploads may have started at the same moment.
    await checkQuota(t, 0)
  })
  let received: ReceivedData | undefined
  try {
    received = await storeStream(service, id, stream, size)
    return await onReceived(received)
  } catch (error) {
    const left = await db
      .all(`${CLEAR_ARRIVING} WHERE id = $1 AND arriving_for IS NOT NULL RETURNING id`, [id])
      .catch(() => [])
    // If no row is left, the data was stored permanently after all, and only the confirmation got lost. Don't delete it
    // then.
    if (received && left.length > 0) await deleteObject(service, id).catch(() => {})
    throw error
  }
}

const CLEAR_ARRIVING = 'UPDATE objects SET arriving_for = NULL'

/**
 * Stops counting uploads that were interrupted by a restart of the service. Call this only while no other process uses
 * the database.
 */
export const releaseInterruptedUploadQuota = (db: Db) =>
  // Ignore a full disk: the service must start, so that a user can delete files.
  db.all(`${CLEAR_ARRIVING} WHERE arriving_for IS NOT NULL`).catch(() => {})

/** Receives data that doesn't count for anybody's storage. */
export async function receiveUploadWithoutQuota(
  service: Service,
  { stream, size }: { stream: Readable; size: number },
): Promise<ReceivedData> {
  return storeStream(service, await registerObject(service, size, null), stream, size)
}

async function storeStream(
  service: Service,
  objectId: string,
  stream: Readable,
  size: number,
): Promise<ReceivedData> {
  const { bytes, digest } = hashWhileReading(readBody(stream))
  await service.objects.put(objectId, bytes, size).catch(async (error) => {
    // If the object store has failed, deleting the incomplete object would probably fail as well and take just as long.
    // A regular cleanup deletes it later.
    if (!(error instanceof SizeError)) throw error
    await deleteObject(service, objectId)
    throw new Refusal('invalid', error.message)
  })
  return { id: objectId, size, ...digest() }
}

/** Returns an ID for new data. Its beginning says where the organisation wants it to be stored. */
export async function createObjectId(
  { db }: Service,
  owner: { org_id: string | null } | null,
): Promise<string> {
  const orgId = owner?.org_id
  const org =
    orgId && (await firstRow(db.all<{ place: string }>('SELECT place FROM orgs WHERE id = $1', [orgId])))
  return (org ? org.place : '') + randomCharacters(20)
}

/**
 * Adds new data to the list of objects and returns its ID. Do this before writing the data, so that a crash leaves no
 * files that the database doesn't know.
 */
export async function registerObject(
  service: Service,
  size: number,
  owner: { org_id: string | null } | null,
): Promise<string> {
  const id = await createObjectId(service, owner)
  await insertObjectRow(service, service.db, id, size)
  return id
}

const insertObjectRow = (
  service: Service,
  t: Db,
  id: string,
  size: number,
  arrivingFor: string | null = null,
) =>
  t.all("INSERT INTO objects (id, sha256, size, at, arriving_for) VALUES ($1, '', $2, $3, $4)", [
    id,
    size,
    service.now(),
    arrivingFor,
  ])

export async function deleteObject(service: Service, id: string): Promise<void> {
  await service.objects.drop(id)
  await service.db.all('DELETE FROM objects WHERE id = $1', [id])
}

interface StoredData {
  object: string
  size: number
}

/**
 * Returns stored data, or null if it is lost or damaged. In that case, also marks the data as lost, so that clients
 * that still have it can upload it again.
 */
export async function openStoredOrMarkLost(
  service: Service,
  { object, size }: StoredData,
): Promise<Readable | null> {
  const bytes = await service.objects.find(object, size)
  if (!bytes) await markLost(service, object)
  return bytes
}

/**
 * Returns stored data as a response. Lost data is reported as missing and not as a temporary error, because clients
 * would request it again and again.
 */
export async function respondWithStoredData(
  service: Service,
  stored: StoredData,
  headers?: BytesResponse['headers'],
): Promise<BytesResponse> {
  const bytes = await openStoredOrMarkLost(service, stored)
  if (!bytes) throw new Refusal('not_found', 'The server no longer has this')
  return { bytes, size: stored.size, headers }
}

export async function isStoredOrMarkLost(service: Service, { object, size }: StoredData): Promise<boolean> {
  if (await service.objects.has(object, size)) return true
  await markLost(service, object)
  return false
}

async function markLost(service: Service, objectId: string): Promise<void> {
  service.settings.printLine(`Object ${objectId} is lost or damaged`)
  // this fails on a full disk
  await service.db
    .all('UPDATE objects SET lost_at = $2 WHERE id = $1', [objectId, service.now()])
    .catch(() => {})
}

/**
 * Stores received data permanently. `addReference` adds the row that refers to it, in the same transaction, and may
 * throw to refuse it. Identical data is stored only once.
 */
export async function storePermanently(
  service: Service,
  received: ReceivedData,
  addReference: (t: Db, object: string) => Promise<unknown>,
): Promise<void> {
  const { id, sha256, size } = received
  let kept = ''
  try {
    await service.db.tx(async (t) => {
      const equal = await t.all<{ id: string }>('SELECT id FROM objects WHERE sha256 = $1 AND size = $2', [
        sha256,
        size,
      ])
      const known = equal.find((object) => idPrefixOf(object.id) === idPrefixOf(id))
      const same = known && (await service.objects.has(known.id, size)) ? known : undefined
      // The data was marked as lost, but is available again, because its disk was missing only for a while.
      if (same)
        await t.all('UPDATE objects SET lost_at = NULL WHERE id = $1 AND lost_at IS NOT NULL', [same.id])
      // The stored data is lost or damaged. Replace it everywhere with the data that was just received.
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
      await addReference(t, same?.id ?? id)
      kept = same?.id ?? id
    })
  } finally {
    if (kept !== id) await deleteObject(service, id)
  }
}
