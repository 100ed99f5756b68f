import { isObject } from '../json.ts'
import type { VuzirFailure, VuzirImages, VuzirOutcome, VuzirProgress, VuzirUser } from './calls.ts'

/**
 * Describes how to reach Vuzir's REST API, which provides the images of pasted layers. The functions in this file
 * return errors instead of throwing them.
 */
export interface VuzirService {
  /** The base URL, without a slash at the end. */
  api: string
  fetch: typeof fetch
}

export const VUZIR_API = 'https://api.vuzir.com'
const TOKEN_HEADER = 'X-Vuzir-Token'
/** The maximum size of one image in bytes. */
const MAX_VUZIR_IMAGE_BYTES = 64 * 2 ** 20
/** The maximum number of images for one paste. */
export const MAX_IMAGES_PER_PASTE = 2000

/** How long a request may take, in milliseconds. */
const REQUEST_TIMEOUT_MS = 20_000
/** How long the download of an image may take, in milliseconds. */
const IMAGE_TIMEOUT_MS = 120_000
/** How many images are downloaded at the same time. */
const MAX_PARALLEL_DOWNLOADS = 4

export const looksLikeVuzirToken = (token: string): boolean => /^[\w.~+/=-]{16,512}$/.test(token)
export const isVuzirFileKey = (key: unknown): key is string =>
  typeof key === 'string' && /^[A-Za-z0-9_-]{1,128}$/.test(key)
export const isImageRef = (hash: string): boolean => /^[0-9a-f]{40}$/i.test(hash)

const failureOf = (error: VuzirFailure['error']): VuzirFailure => ({ ok: false, error })
const stringOrEmpty = (value: unknown) => (typeof value === 'string' ? value : '')

const withTimeout = (ms: number, signal?: AbortSignal): AbortSignal =>
  signal ? AbortSignal.any([signal, AbortSignal.timeout(ms)]) : AbortSignal.timeout(ms)

async function classifyVuzirError(response: Response): Promise<VuzirFailure> {
  const { status, headers } = response
  if (status === 429) {
    const seconds = Number(headers.get('Retry-After'))
    return { ...failureOf('rate-limited'), ...(seconds > 0 && { retryAfter: seconds }) }
  }
  if (status === 404) return failureOf('not-found')
  if (status !== 401 && status !== 403) return failureOf('failed')
  const body = await response.json().catch(() => null)
  const message = isObject(body)
    ? (stringOrEmpty(body.err) || stringOrEmpty(body.message)).slice(0, 1000)
    : ''
  if (/expired/i.test(message)) return failureOf('expired')
  const refused = /invalid token|token.*(invalid|revoked)|not authorized/is.test(message)
  return failureOf(status === 401 || refused ? 'invalid-token' : 'no-access')
}

async function requestJson<Value>(
  { api, fetch }: VuzirService,
  path: string,
  token: string,
  parseBody: (body: Record<string, unknown>) => Value | null,
  signal?: AbortSignal,
): Promise<VuzirOutcome<Value>> {
  let response: Response
  try {
    response = await fetch(api + path, {
      headers: { [TOKEN_HEADER]: token },
      signal: withTimeout(REQUEST_TIMEOUT_MS, signal),
    })
  } catch {
    return failureOf('offline')
  }
  if (!response.ok) return classifyVuzirError(response)
  const body = await response.json().catch(() => null)
  const value = isObject(body) ? parseBody(body) : null
  return value === null ? failureOf('failed') : { ok: true, value }
}

/** Returns the owner of a token. Null if the token only allows reading files. */
export async function loadVuzirUser(
  service: VuzirService,
  token: string,
  signal?: AbortSignal,
): Promise<VuzirOutcome<VuzirUser | null>> {
  if (!looksLikeVuzirToken(token)) return failureOf('invalid-token')
  const read = (body: Record<string, unknown>) => ({
    handle: stringOrEmpty(body.handle),
    email: stringOrEmpty(body.email),
  })
  const answer = await requestJson(service, '/v1/me', token, read, signal)
  return !answer.ok && answer.error === 'no-access' ? { ok: true, value: null } : answer
}

/** Returns the URLs of a file's images, by their hash in lower case. */
async function loadImageUrls(
  service: VuzirService,
  token: string,
  fileKey: string,
  signal?: AbortSignal,
): Promise<VuzirOutcome<Map<string, string>>> {
  if (!isVuzirFileKey(fileKey)) return failureOf('not-found')
  // Only accept secure URLs and those of the service itself. A self-hosted service may have no certificate.
  const isSafe = (url: string) => url.startsWith('https://') || url.startsWith(`${service.api}/`)
  const read = ({ meta }: Record<string, unknown>) => {
    const images = isObject(meta) ? meta.images : null
    if (!isObject(images)) return null
    const addresses = Object.entries(images).filter(([, url]) => isSafe(stringOrEmpty(url)))
    return new Map(addresses.map(([hash, url]) => [hash.toLowerCase(), stringOrEmpty(url)]))
  }
  return requestJson(service, `/v1/files/${encodeURIComponent(fileKey)}/images`, token, read, signal)
}

interface FetchOptions {
  parallel?: number
  onProgress?: VuzirProgress
  signal?: AbortSignal
}

export async function fetchVuzirImages(
  service: VuzirService,
  token: string,
  fileKey: string,
  hashes: readonly string[],
  { parallel = MAX_PARALLEL_DOWNLOADS, onProgress, signal }: FetchOptions = {},
): Promise<VuzirOutcome<VuzirImages>> {
  const wanted = [...new Set(hashes.filter(isImageRef).map((hash) => hash.toLowerCase()))]
  if (wanted.length === 0) return { ok: true, value: { images: [], missing: [] } }
  const found = await loadImageUrls(service, token, fileKey, signal)
  if (!found.ok) return found
  const addresses = found.value
  const missing = wanted.filter((hash) => !addresses.has(hash))
  const queue = wanted.filter((hash) => addresses.has(hash))
  const total = queue.length
  const images: VuzirImages['images'] = []
  let done = 0
  let unreachable = false
  const work = async () => {
    for (let hash = queue.shift(); hash; hash = queue.shift()) {
      try {
        const bytes = await downloadImage(service, addresses.get(hash)!, signal)
        if (bytes) images.push({ hash, bytes })
        else missing.push(hash)
      } catch {
        unreachable = true
        missing.push(hash)
      }
      onProgress?.(++done, total)
    }
  }
  await Promise.all(Array.from({ length: Math.max(1, Math.min(parallel, total)) }, work))
  return images.length === 0 && unreachable ? failureOf('offline') : { ok: true, value: { images, missing } }
}

/**
 * Downloads an image. Returns null if the image is unavailable or too large. The URL itself grants access, so the token
 * isn't sent.
 */
async function downloadImage(
  { fetch }: VuzirService,
  url: string,
  signal?: AbortSignal,
): Promise<Uint8Array | null> {
  const response = await fetch(url, { signal: withTimeout(IMAGE_TIMEOUT_MS, signal) })
  const reader = response.ok ? response.body?.getReader() : null
  if (!reader) {
    await response.body?.cancel()
    return null
  }
  const chunks: Uint8Array[] = []
  let size = 0
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    size += part.value.byteLength
    if (size > MAX_VUZIR_IMAGE_BYTES) {
      await reader.cancel()
      return null
    }
    chunks.push(part.value)
  }
  const bytes = new Uint8Array(size)
  let at = 0
  for (const chunk of chunks) {
    bytes.set(chunk, at)
    at += chunk.byteLength
  }
  return size > 0 ? bytes : null
}
