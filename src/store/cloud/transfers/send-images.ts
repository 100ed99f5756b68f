import { COUNTS, SIZES } from '../../../shared/cloud/limits.ts'
import type { Answer } from '../../../shared/cloud/routes.ts'
import { isStoreError } from '../../../shared/store/index.ts'
import { eachOf } from '../../each-of.ts'
import type { CloudClient } from '../client.ts'
import { sha1Of } from '../schemas.ts'

/** Images, or other parts of one upload, that are on their way at once. */
export const AT_ONCE = 4

export interface Sending {
  client: CloudClient
  /** The room's. */
  key: string
  /** Does it again when it failed for a moment. */
  retry<T>(request: () => Promise<T>): Promise<T>
  signal?: AbortSignal
}

/** Null for an image that isn't here. */
export type ReadImage = (id: string) => Promise<Uint8Array | null>

/** Which images a room lacks. */
export async function missingImages(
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

/** An image on its way out: a damaged one counts as missing, or others would keep it for the true one. */
export async function soundImage(read: ReadImage, id: string): Promise<Uint8Array | null> {
  const bytes = await read(id).catch(() => null)
  return bytes && (await sha1Of(bytes)) === id ? bytes : null
}

/**
 * Sends images to a room. One that can't be had or is refused keeps no other back, only a lost connection does. Answers
 * those that didn't get there, with the failure: null for what is missing here.
 */
export async function sendImages(
  sending: Sending & {
    read: ReadImage
    /** Bytes of all images together; `landed` are those of images that arrived whole. */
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

  await eachOf(ids, AT_ONCE, async (sha1) => {
    if (cut) return void left.set(sha1, cut)
    const bytes = await soundImage(read, sha1)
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

/** Large ones go in parts: when the connection breaks, only a part goes again. */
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

/** False where the service takes images only whole. */
async function sendInParts(
  { client, key, retry, signal }: Sending,
  sha1: string,
  bytes: Uint8Array,
  note: (sent: number) => void,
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
          onSent: (sent) => note(at + sent),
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
