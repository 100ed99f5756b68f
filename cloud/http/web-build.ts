import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { FastifyInstance } from 'fastify'
import types from '../../src/shared/media-types.json' with { type: 'json' }
import type { Service } from '../service.ts'
import { isLoopbackUrl } from '../settings.ts'

const MEDIA_TYPES: Readonly<Record<string, string>> = types

/** Types of files that compression reduces to half their size or less */
const COMPRESSIBLE_TYPES = new Set(['.css', '.js', '.json', '.svg', '.ttf', '.wasm'])
const compress = promisify(gzip)

/** Reads the HTML page of the web build, and adds an attribute that tells the application to use this server. */
const readMarkedPage = async (path: string) =>
  Buffer.from((await readFile(path, 'utf8')).replace('<html', '<html data-server=""'))

/**
 * Whether the user has opened the service under another name of this device, such as "localhost" instead of
 * "127.0.0.1". They are then redirected to `origin`, because logging in works only there.
 */
function isLoopbackAlias(origin: string, host: string): boolean {
  const asked = `http://${host}`
  if (!isLoopbackUrl(origin) || !isLoopbackUrl(asked)) return false
  const [own, other] = [new URL(origin), new URL(asked)]
  return own.port === other.port && own.hostname !== other.hostname
}

/** Serves the web build: its page at "/", and its other files at all paths that aren't routes. */
export function serveWebBuild(app: FastifyInstance, folder: string, service: Pick<Service, 'origin'>): void {
  const index = join(folder, 'index.html')
  /** Compressed files, by path and time of change. Each is compressed when it is first requested. */
  const packed = new Map<string, Promise<Buffer>>()
  const readCompressed = (file: string, changedAt: number) => {
    const name = `${file} ${changedAt}`
    const bytes = packed.get(name) ?? readFile(file).then((whole) => compress(whole))
    packed.set(name, bytes)
    bytes.catch(() => packed.delete(name))
    return bytes
  }
  app.addHook('onRequest', async (request, reply) => {
    const [path] = request.url.split('?')
    if (request.method !== 'GET' || !(request.is404 || path === '/')) return
    if (path === '/' && isLoopbackAlias(service.origin, request.host))
      return reply.redirect(service.origin + request.url)
    // Accept only simple names, so that no hidden files and nothing outside the folder can be read.
    if (!/^\/(?:\w[\w.@-]*\/)*(?:\w[\w.@-]*)?$/.test(path)) return
    const file = join(folder, path === '/' ? 'index.html' : path)
    const found = await stat(file).catch(() => null)
    if (!found?.isFile()) return
    const isPackable = COMPRESSIBLE_TYPES.has(extname(file))
    const isPacked = isPackable && /\bgzip\b/.test(String(request.headers['accept-encoding']))
    const bytes =
      file === index
        ? await readMarkedPage(index)
        : isPacked
          ? await readCompressed(file, found.mtimeMs)
          : null
    reply.headers({
      'content-type': MEDIA_TYPES[extname(file)] ?? 'application/octet-stream',
      'content-length': bytes?.length ?? found.size,
      ...(isPackable && { vary: 'accept-encoding' }),
      ...(isPacked && { 'content-encoding': 'gzip' }),
      'cache-control': path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      'content-security-policy': "frame-ancestors 'self'",
      // Browsers allow shared memory and precise timers only in pages with these headers.
      'cross-origin-opener-policy': 'same-origin',
      'cross-origin-embedder-policy': 'require-corp',
    })
    return reply.send(bytes ?? createReadStream(file))
  })
}
