import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import type { FastifyInstance } from 'fastify'
import types from '../../src/shared/media-types.json' with { type: 'json' }

const TYPES: Readonly<Record<string, string>> = types

/** Lets the page know that people log in here. */
const readPage = async (path: string) =>
  Buffer.from((await readFile(path, 'utf8')).replace('<html', '<html data-server=""'))

/** Serves the web build at the service's own address: the page at "/", its files wherever there is no call. */
export function serveWeb(app: FastifyInstance, folder: string): void {
  const index = join(folder, 'index.html')
  app.addHook('onRequest', async (request, reply) => {
    const [path] = request.url.split('?')
    if (request.method !== 'GET' || !(request.is404 || path === '/')) return
    // plain names alone: what leads out of the folder, or begins with a dot, is nobody's
    if (!/^\/(?:\w[\w.@-]*\/)*(?:\w[\w.@-]*)?$/.test(path)) return
    const file = join(folder, path === '/' ? 'index.html' : path)
    const found = await stat(file).catch(() => null)
    if (!found?.isFile()) return
    const page = file === index ? await readPage(index) : null
    reply.headers({
      'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
      'content-length': page?.length ?? found.size,
      'cache-control': path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      'content-security-policy': "frame-ancestors 'self'",
      // shared memory and precise clocks need an isolated page
      'cross-origin-opener-policy': 'same-origin',
      'cross-origin-embedder-policy': 'require-corp',
    })
    return reply.send(page ?? createReadStream(file))
  })
}
