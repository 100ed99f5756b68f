import type { Readable } from 'node:stream'
import { LIFETIMES, SIZES } from '../../src/shared/cloud/limits.ts'
import type { FileRow } from '../access/access.ts'
import { notifyImageUploaded } from '../access/room-notices.ts'
import { consumeDailyQuota, requireQuota } from '../accounts/quotas.ts'
import { firstRow, placeholders } from '../engines/db.ts'
import {
  createObjectId,
  deleteObject,
  hashWhileReading,
  isStoredOrMarkLost,
  type ReceivedData,
  readBody,
  receiveUploadWithQuota,
  registerObject,
  respondWithStoredData,
  storePermanently,
  wrongHashError,
} from '../files/stored-data.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'

interface Upload {
  id: string
  size: number
}

/**
 * Registers the routes for images and other media of files. Their URLs contain the hash of the content, but knowing a
 * hash isn't enough to read an image. The image must also belong to a file that the user can open.
 */
export const registerBlobs: RouteGroup = (serve, service) => {
  const { db, objects } = service

  serve('GET /files/:key/blobs/:sha1', async ({ params }) => {
    const blob = await findBlob(service, params)
    if (!blob) throw notFound()
    return respondWithStoredData(service, blob, IMMUTABLE_HEADERS)
  })

  serve('PUT /files/:key/blobs/:sha1', async ({ params, bytes, access, caller, recheckAccess }) => {
    if (await isBlobStored(service, params)) {
      bytes.stream.resume()
      return {}
    }
    await consumeDailyQuota(service, caller.user.id, 'uploads_per_day')
    await receiveUploadWithQuota(service, bytes, access.file, async (received) => {
      await recheckAccess()
      await storeBlob(service, access.file, params.sha1, received)
    })
    return {}
  })

  /** Returns the size of each requested image that the file has, by hash. */
  async function storedSizesOf(key: string, sha1s: string[]): Promise<Record<string, number>> {
    if (sha1s.length === 0) return {}
    const rows = await db.all<{ sha1: string; size: number }>(
      `SELECT b.sha1, b.size FROM file_blobs b LEFT JOIN objects o ON o.id = b.object
       WHERE b.file_key = $1 AND o.lost_at IS NULL AND b.sha1 IN ${placeholders(sha1s.length, 2)}`,
      [key, ...sha1s],
    )
    return Object.fromEntries(rows.map(({ sha1, size }) => [sha1, size]))
  }

  serve('POST /files/:key/blobs/sizes', async ({ params, body }) => ({
    sizes: await storedSizesOf(params.key, body.sha1s),
  }))

  serve('POST /files/:key/blobs/missing', async ({ params, body }) => {
    const there = await storedSizesOf(params.key, body.sha1s)
    return { missing: [...new Set(body.sha1s)].filter((sha1) => !(sha1 in there)) }
  })

  serve('POST /files/:key/blobs/:sha1/uploads', async ({ params, body, access, caller }) => {
    if (await isBlobStored(service, params)) return { done: true as const }
    const now = service.now()
    // The user has already started this upload, for example because the first response got lost. Continue it. Its size
    // is already included in the used storage.
    const begun = await firstRow(
      db.all<Upload>(
        `SELECT id, size FROM uploads WHERE file_key = $1 AND sha1 = $2 AND size = $3 AND user_id = $4
           AND expires_at > $5 LIMIT 1`,
        [params.key, params.sha1, body.size, caller.user.id, now],
      ),
    )
    if (begun) return { uploadId: begun.id, partSize: SIZES.blobPart }
    // The size counts for the file's owner, and the upload for the daily limit of the user who sends it.
    await requireQuota(service, db, access.file.owner_id, 'storage_bytes', body.size)
    await consumeDailyQuota(service, caller.user.id, 'uploads_per_day')
    const uploadId = await createObjectId(service, access.file)
    await db.tx(async (t) => {
      await t.all(
        'INSERT INTO uploads (id, file_key, sha1, size, user_id, expires_at) VALUES ($1, $2, $3, $4, $5, $6)',
        [uploadId, params.key, params.sha1, body.size, caller.user.id, now + LIFETIMES.upload],
      )
      await requireQuota(service, t, access.file.owner_id, 'storage_bytes', 0)
    })
    return { uploadId, partSize: SIZES.blobPart }
  })

  async function requireUpload(params: { key: string; sha1: string; upload: string }): Promise<Upload> {
    const upload = await firstRow(
      db.all<Upload>(
        'SELECT id, size FROM uploads WHERE id = $1 AND file_key = $2 AND sha1 = $3 AND expires_at > $4',
        [params.upload, params.key, params.sha1, service.now()],
      ),
    )
    if (!upload) throw notFound()
    return upload
  }
  const partCountOf = ({ size }: Upload) => Math.ceil(size / SIZES.blobPart)
  /**
   * Parts of uploads that are being received. If a client sends a part again, the first attempt is aborted, so that
   * only one uses resources.
   */
  const incomingParts = new Map<string, Readable>()

  serve('PUT /files/:key/blobs/:sha1/uploads/:upload/parts/:part', async ({ params, bytes }) => {
    const upload = await requireUpload(params)
    const part = Number(params.part)
    if (!(Number.isInteger(part) && part >= 1 && part <= partCountOf(upload))) throw notFound()
    const size = Math.min(SIZES.blobPart, upload.size - (part - 1) * SIZES.blobPart)
    if (bytes.size !== size) throw new Refusal('invalid', `Part ${part} has ${size} bytes`)
    const { stream } = bytes
    const hashed = hashWhileReading(readBody(stream))
    const place = `${upload.id} ${part}`
    incomingParts.get(place)?.destroy(new Refusal('busy', 'This part is sent again'))
    incomingParts.set(place, stream)
    await objects.parts.put(upload.id, part, hashed.bytes, size).finally(() => {
      if (incomingParts.get(place) === stream) incomingParts.delete(place)
    })
    return { part, sha1: hashed.digest().sha1 }
  })

  serve(
    'POST /files/:key/blobs/:sha1/uploads/:upload/complete',
    async ({ params, body, access, recheckAccess }) => {
      // The upload was completed before, but the client didn't receive the response.
      if (await isBlobStored(service, params)) return {}
      const upload = await requireUpload(params)
      const count = partCountOf(upload)
      if (body.parts.length !== count || body.parts.some(({ part }, i) => part !== i + 1))
        throw new Refusal('invalid', 'Parts are missing', { field: 'parts' })
      const { bytes, digest } = hashWhileReading(objects.parts.read(upload.id, count))
      for await (const _ of bytes);
      const hashes = digest()
      if (hashes.sha1 === params.sha1) {
        const id = await registerObject(service, upload.size, access.file)
        await objects.parts.join(upload.id, count, id, upload.size)
        await recheckAccess()
        await storeBlob(service, access.file, params.sha1, { id, size: upload.size, ...hashes }, upload.id)
      }
      await deleteUpload(upload)
      if (hashes.sha1 !== params.sha1) throw wrongHashError()
      return {}
    },
  )

  serve('DELETE /files/:key/blobs/:sha1/uploads/:upload', async ({ params }) => {
    await deleteUpload(await requireUpload(params))
    return {}
  })

  async function deleteUpload({ id }: Upload) {
    await objects.parts.drop(id)
    await db.all('DELETE FROM uploads WHERE id = $1', [id])
  }
}

/** Clients may cache an image for a year, because its URL contains the hash of its content. */
const IMMUTABLE_HEADERS = { 'cache-control': 'private, max-age=31536000, immutable' }

interface BlobKey {
  key: string
  sha1: string
}

const findBlob = (service: Service, { key, sha1 }: BlobKey) =>
  firstRow(
    service.db.all<{ object: string; size: number }>(
      'SELECT object, size FROM file_blobs WHERE file_key = $1 AND sha1 = $2',
      [key, sha1],
    ),
  )

/**
 * Whether a file has this image. An image whose stored data was lost counts as missing, so that clients upload it
 * again.
 */
async function isBlobStored(service: Service, blobKey: BlobKey): Promise<boolean> {
  const blob = await findBlob(service, blobKey)
  return blob !== undefined && isStoredOrMarkLost(service, blob)
}

async function storeBlob(
  service: Service,
  file: FileRow,
  expectedSha1: string,
  received: ReceivedData,
  /**
   * ID of an upload in parts that is now complete. Its size no longer counts as used storage, because the image itself
   * counts from now on.
   */
  uploadId = '',
) {
  if (received.sha1 !== expectedSha1) {
    await deleteObject(service, received.id)
    throw wrongHashError()
  }
  await storePermanently(service, received, async (t, object) => {
    if (uploadId) await t.all('UPDATE uploads SET size = 0 WHERE id = $1', [uploadId])
    await t.all(
      `INSERT INTO file_blobs (file_key, sha1, object, size) VALUES ($1, $2, $3, $4)
       ON CONFLICT (file_key, sha1) DO UPDATE SET object = $3, size = $4
         WHERE file_blobs.object IN (SELECT id FROM objects WHERE lost_at IS NOT NULL)`,
      [file.key, expectedSha1, object, received.size],
    )
  })
  notifyImageUploaded(service, file.key, expectedSha1)
}
