import { Readable } from 'node:stream'
import type { S3ServiceException } from '@aws-sdk/client-s3'
import { isId } from '../../src/shared/cloud/keys.ts'
import { type ByteStream, createSizeCheck, type ObjectStore } from './object-store.ts'

/** How long a request may receive no data from the store before it fails, in ms. */
const IDLE_TIMEOUT_MS = 20_000

/** The location of a bucket, from a URL such as `https://id:secret@host/bucket/folder?region=…`. */
export interface Bucket {
  endpoint: string
  region: string
  id: string
  secret: string
  bucket: string
  /** Beginning of all object names. Ends with a slash unless it is empty. */
  folder: string
}

export function parseBucketUrl(address: string): Bucket | null {
  if (!URL.canParse(address)) return null
  const { protocol, origin, username, password, pathname, searchParams } = new URL(address)
  const [bucket = '', ...folder] = pathname.split('/').filter(Boolean)
  if (!/^https?:$/.test(protocol) || !username || !password || !bucket) return null
  return {
    endpoint: origin,
    region: searchParams.get('region') ?? 'us-east-1',
    id: decodeURIComponent(username),
    secret: decodeURIComponent(password),
    bucket,
    folder: folder.map((part) => `${part}/`).join(''),
  }
}

/**
 * Delays each chunk until the next one is available. If an error occurs at the end of the data, the last chunk is
 * therefore never sent. The store has then received too few bytes and keeps nothing.
 */
async function* holdBackLastChunk(bytes: ByteStream) {
  let held: Uint8Array | undefined
  for await (const chunk of bytes) {
    if (held) yield held
    held = chunk
  }
  if (held) yield held
}

/** Stores objects in a bucket of an S3-compatible store. */
export async function openBucketStore({
  endpoint,
  region,
  id,
  secret,
  bucket,
  folder,
}: Bucket): Promise<ObjectStore> {
  // Hide the library's warning about the Node.js version that its future releases will need.
  process.env.AWS_SDK_JS_NODE_VERSION_SUPPORT_WARNING_DISABLED ??= 'true'
  // Load this large library only when it is needed: most services store their objects in a folder.
  const s3 = await import('@aws-sdk/client-s3')
  const client = new s3.S3Client({
    endpoint,
    region,
    credentials: { accessKeyId: id, secretAccessKey: secret },
    // Few stores support the bucket's name as a part of the host name.
    forcePathStyle: true,
    // By default, the library waits forever for a store that doesn't respond.
    requestHandler: { connectionTimeout: 5000, socketTimeout: IDLE_TIMEOUT_MS },
    // Many stores refuse the checksums that the library sends by default.
    requestChecksumCalculation: 'WHEN_REQUIRED',
    responseChecksumValidation: 'WHEN_REQUIRED',
  })
  const place = (kind: string, name: string, part = '') => {
    if (!isId(name)) throw new Error('Not an object’s id')
    return { Bucket: bucket, Key: `${folder}${kind}/${name}${part}` }
  }
  const isAway = (error: S3ServiceException) => error.$metadata?.httpStatusCode === 404

  async function put(where: { Bucket: string; Key: string }, bytes: ByteStream, size: number): Promise<void> {
    const body = Readable.from(holdBackLastChunk(createSizeCheck(size)(bytes)), { objectMode: false })
    let failed: Error | undefined
    const sending = new AbortController()
    body.on('error', (error) => {
      failed = error
      // Abort the request. Otherwise, the store would wait for the missing bytes.
      sending.abort()
    })
    await client
      .send(new s3.PutObjectCommand({ ...where, Body: body, ContentLength: size }), {
        abortSignal: sending.signal,
      })
      .catch((error) => {
        body.destroy()
        throw failed ?? error
      })
    if (failed) throw failed
  }

  async function get(where: { Bucket: string; Key: string }, range?: { start: number; end: number }) {
    const answer = await client.send(
      new s3.GetObjectCommand({ ...where, ...(range && { Range: `bytes=${range.start}-${range.end}` }) }),
    )
    return answer.Body as Readable
  }

  async function* readParts(upload: string, count: number) {
    for (let part = 1; part <= count; part++) yield* await get(place('parts', upload, `/${part}`))
  }

  await client.send(new s3.HeadBucketCommand({ Bucket: bucket }))
  return {
    put: (name, bytes, size) => put(place('whole', name), bytes, size),
    has: (name, size) =>
      client.send(new s3.HeadObjectCommand(place('whole', name))).then(
        ({ ContentLength }) => ContentLength === size,
        (error) => {
          if (isAway(error)) return false
          throw error
        },
      ),
    get: (name, range) => get(place('whole', name), range),
    find: (name, size) =>
      client.send(new s3.GetObjectCommand(place('whole', name))).then(
        ({ Body, ContentLength }) => {
          const bytes = Body as Readable
          if (ContentLength === size) return bytes
          bytes.destroy()
          return null
        },
        (error) => {
          if (isAway(error)) return null
          throw error
        },
      ),
    async copy(from, to) {
      const { Key } = place('whole', from)
      await client.send(new s3.CopyObjectCommand({ ...place('whole', to), CopySource: `${bucket}/${Key}` }))
    },
    async drop(name) {
      await client.send(new s3.DeleteObjectCommand(place('whole', name)))
    },
    parts: {
      put: (upload, part, bytes, size) => put(place('parts', upload, `/${part}`), bytes, size),
      join: (upload, count, name, size) => put(place('whole', name), readParts(upload, count), size),
      read: readParts,
      async drop(upload) {
        const { Bucket, Key: Prefix } = place('parts', upload, '/')
        for (;;) {
          const { Contents = [] } = await client.send(new s3.ListObjectsV2Command({ Bucket, Prefix }))
          if (Contents.length === 0) return
          for (const { Key } of Contents) await client.send(new s3.DeleteObjectCommand({ Bucket, Key }))
        }
      },
    },
  }
}
