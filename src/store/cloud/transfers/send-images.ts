import { COUNTS, SIZES } from '../../../shared/cloud/limits.ts'
import type { Answer } from '../../../shared/cloud/routes.ts'
import { isStoreError } from '../../../shared/store/index.ts'
import { forEachLimited } from '../../for-each-limited.ts'
import type { CloudClient } from '../client.ts'
import { sha1Hex } from '../schemas.ts'

/** Maximum number of images, or parts of an upload, that are sent at the same time. */
export const MAX_PARALLEL_UPLOADS = 4

export interface Sending {
  client: CloudClient
  /** The file's key at the service. */
  key: string
  /** Runs a request, and repeats it after temporary failures. */
  retry<T>(request: () => Promise<T>): Promise<T>
  signal?: AbortSignal
}

/** Reads an image. Returns null if it isn't on this device. */
export type ReadImage = (id: string) => Promise<Uint8Array | null>

/** Returns which of these images the service lacks. */
export async function findMissingImages(
  { client, key, retry, signal }: Sending,
  ids: readonly string[],
): Promise<string[]> {
  const missing: string[] = []
  for (let at = 0; at < ids.length; at += COUNTS.hashes) {
    const sha1s = ids.slice(at, at + COUNTS.hashes)
    const ask = () =>
      client.call('POST /files/:key/blobs/missing', { params: { key }, body: { sha1s }, signal })
    missing.push(...(await retry(ask)).missing)
  }
  return missing
}

/**
 * Reads an image for its upload. Returns null if it is missing or damaged. A damaged image must not be uploaded,
 * because other devices would keep it.
 */
export async function readUndamagedImage(read: ReadImage, id: string): Promise<Uint8Array | null> {
  const bytes = await read(id).catch(() => null)
  return bytes && (await sha1Hex(bytes)) === id ? bytes : null
}

/**
 * Uploads images of a file. Missing and refused images are skipped, but after a connection error no more are sent.
 * Returns the images that weren't uploaded, each with its error, or with null if it is missing on this device.
 */
export async function sendImages(
  sending: Sending & {
    read: ReadImage
    /**
     * Called with the number of bytes sent so far, of all images together. `landed` counts only completely uploaded
     * images.
     */
    onSent?(sent: number, landed: number): void
  },
  ids: Iterable<string>,
): Promise<Map<string, unknown>> {
  const { read, signal, onSent } = sending
  const left = new Map<string, unknown>()
  const underWay = new Map<string, number>()
  let landed = 0
  let cut: unknown = null
  const tell = () => onSent?.(landed + [...underWay.values()].reduce((sum, sent) => sum + sent, 0), landed)

  await forEachLimited(ids, MAX_PARALLEL_UPLOADS, async (sha1) => {
    if (cut) return void left.set(sha1, cut)
    const bytes = await readUndamagedImage(read, sha1)
    if (!bytes) return void left.set(sha1, null)
    try {
      await sendImage(sending, sha1, bytes, (sent) => {
        underWay.set(sha1, sent)
        tell()
      })
      landed += bytes.length
    } catch (error) {
      if (signal?.aborted) throw error
      left.set(sha1, error)
      if (isStoreError(error) && error.code === 'offline') cut = error
    }
    underWay.delete(sha1)
    tell()
  })
  return left
}

/** Uploads an image. A large one is sent in parts, so that only a part has to be repeated if the connection breaks. */
export async function sendImage(
  sending: Sending,
  sha1: string,
  bytes: Uint8Array,
  onSent: (sent: number) => void = () => {},
): Promise<void> {
  const { client, key, retry, signal } = sending
  if (bytes.length > SIZES.blobPart && (await sendInParts(sending, sha1, bytes, onSent))) return
  await retry(() =>
    client.ask('PUT /files/:key/blobs/:sha1', { params: { key, sha1 }, bytes, signal, onSent }),
  )
}

/** Uploads an image in parts. Returns false if the service doesn't support that. */
async function sendInParts(
  { client, key, retry, signal }: Sending,
  sha1: string,
  bytes: Uint8Array,
  onProgress: (sent: number) => void,
): Promise<boolean> {
  const start = () =>
    client.call('POST /files/:key/blobs/:sha1/uploads', {
      params: { key, sha1 },
      body: { size: bytes.length },
      signal,
    })
  const upload = await retry(start).catch((error) => {
    if (isStoreError(error) && error.code === 'not-found') return null
    throw error
  })
  if (!upload) return false
  if ('done' in upload) return true
  const { uploadId, partSize } = upload
  const params = { key, sha1, upload: uploadId }
  const parts: Answer<'PUT /files/:key/blobs/:sha1/uploads/:upload/parts/:part'>[] = []
  try {
    for (let at = 0; at < bytes.length; at += partSize) {
      const part = bytes.subarray(at, at + partSize)
      const send = () =>
        client.call('PUT /files/:key/blobs/:sha1/uploads/:upload/parts/:part', {
          params: { ...params, part: String(parts.length + 1) },
          bytes: part,
          signal,
          onSent: (sent) => onProgress(at + sent),
        })
      parts.push(await retry(send))
    }
    await retry(() =>
      client.call('POST /files/:key/blobs/:sha1/uploads/:upload/complete', {
        params,
        body: { parts },
        signal,
      }),
    )
  } catch (error) {
    if (signal?.aborted)
      await client.ask('DELETE /files/:key/blobs/:sha1/uploads/:upload', { params }).catch(() => {})
    throw error
  }
  return true
}
