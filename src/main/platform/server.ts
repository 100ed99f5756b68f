/**
 * The local server for the application's browser. It sends pages, their files and the workspace's images, and accepts
 * all WebSockets.
 */
import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { type FileHandle, open, readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { extname, normalize, sep } from 'node:path'
import { pipeline } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { detectImageType } from '../../shared/media/detect-file-type.ts'
import type { Isolation } from '../../shared/page-messages.ts'
import { createPluginFrameHtml } from '../../shared/plugins/plugin-frame-html.ts'
import { CONTENT_TYPES, SAFE_HEADERS } from './headers.ts'
import { serveModelFile } from './model-files.ts'
import { DOMAIN, type LoopbackPort } from './port.ts'
import type { FramePage } from './types.ts'

/** End of the host names of third-party pages, such as plugin windows. */
export const FRAME_SUFFIX = '.frame'

export type SocketTarget =
  | { socket: (socket: WebSocket) => void }
  /** Passes the raw connection on to another process */
  | { give: (request: IncomingMessage, socket: Socket, head: Buffer) => void }

export interface ServerSources {
  /** Folder of the built pages */
  pages: string
  /** Folder of the scripts that connect pages and windows to the main process */
  shell: string
  /** The workspace folder, which contains the images that pages show */
  workspace: string
  /** Returns the HTML document of the page with a host name such as "app" or "e1", or null if there is none */
  document(name: string, query: URLSearchParams, nonce: string): string | null
  /** Returns the HTML of the empty page that prepares a browser process for the next editor page */
  blank(): string
  /**
   * Returns the document of an editor's preview window, for browsers in which the editor can't open that window itself
   */
  preview(name: string, nonce: string): string | null
  /** Returns a third-party page, such as a plugin's window */
  frame(id: string): FramePage | null
  isolation(): Isolation
  /** Returns the path of a file of a downloaded AI model */
  model(id: string, path: string): Promise<string | null>
  /** Returns a file that the user is saving. The promise resolves when its content has been written. */
  download(id: number): { name: string; file: Promise<string> } | null
  /** Returns where to connect a WebSocket with this token, or null to reject it. A token can be used only once. */
  admit(name: string, path: string, token: string): SocketTarget | null
}

export interface Server {
  readonly port: number
  readonly cookie: string
  /** Lets the first request continue. Call this once the browser has received the cookie that all requests need. */
  open(): void
  /** Reads large page files into memory once. All pages wait for these files when they load. */
  preloadFiles(files: string[]): void
  close(): void
}

export function openServer(sources: ServerSources, loopback: LoopbackPort): Server {
  const { number: port, servers } = loopback
  const cookie = randomBytes(24).toString('hex')
  let unlock = () => {}
  const unlocked = new Promise<void>((done) => {
    unlock = done
  })

  /** Returns the subdomain that the request was sent to, such as "app" or "e1". Returns null if the host isn't ours. */
  function nameOf(request: IncomingMessage): string | null {
    const host = request.headers.host ?? ''
    const end = `.${DOMAIN}:${port}`
    return host.endsWith(end) ? host.slice(0, -end.length) : null
  }
  const hasCookie = (request: IncomingMessage) =>
    (request.headers.cookie ?? '').split(/;\s*/).includes(`k=${cookie}`)

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const name = nameOf(request)
    const url = parseRequestUrl(request)
    if (name === null || !url) return sendForbidden(request, response, 'a foreign host name')
    if (!hasCookie(request)) {
      // The browser requests its first page before the main process can set the cookie. Wait until the cookie is set,
      // then redirect the request so that the browser sends it again with the cookie.
      if (name !== 'app' || url.pathname !== '/' || url.searchParams.has('again')) {
        return sendForbidden(request, response, 'no cookie')
      }
      await unlocked
      url.searchParams.set('again', '')
      return void response.writeHead(302, { Location: `/${url.search}` }).end()
    }
    if (name.endsWith(FRAME_SUFFIX)) return serveFrame(request, response, name, url.pathname)
    if (url.pathname.startsWith('/_blob/') || url.pathname.startsWith('/_thumb/')) {
      if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405, 'Not allowed')
      return serveWorkspace(request, response, url.pathname)
    }
    if (url.pathname.startsWith('/_model/'))
      return serveModelFile(request, response, url.pathname, sources.model)
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405, 'Not allowed')
    if (url.pathname === '/')
      return serveDocument(response, name, (nonce) => sources.document(name, url.searchParams, nonce))
    if (url.pathname === '/_blank') return serveDocument(response, name, sources.blank)
    if (url.pathname === '/_preview')
      return serveDocument(response, name, (nonce) => sources.preview(name, nonce))
    if (url.pathname === '/_save' && name === 'app') {
      return serveDownload(response, sources.download(Number(url.searchParams.get('id'))))
    }
    const shell = url.pathname.startsWith('/_shell/')
    return servePageFile(response, shell ? sources.shell : sources.pages, url.pathname.slice(shell ? 8 : 1))
  }

  function serveDocument(response: ServerResponse, name: string, write: (nonce: string) => string | null) {
    const nonce = randomBytes(12).toString('base64')
    const text = write(nonce)
    if (text === null) return refuse(response, 404, 'Not found')
    const frames = `http://*.${DOMAIN}:${port}`
    const policy =
      name === 'app'
        ? [
            `default-src 'self'`,
            `script-src 'self' 'nonce-${nonce}'`,
            `img-src 'self' data:`,
            `frame-src ${frames}`,
            `frame-ancestors 'none'`,
          ]
        : [
            `default-src 'self'`,
            `script-src 'self' 'nonce-${nonce}' 'wasm-unsafe-eval'`,
            `worker-src 'self' blob:`,
            `img-src 'self' blob: data: https:`,
            `media-src 'self' blob: data:`,
            `font-src 'self' blob: data:`,
            `connect-src 'self' ws://${name}.${DOMAIN}:${port} blob: data:`,
            `frame-src 'self' blob: http://*${FRAME_SUFFIX}.${DOMAIN}:${port}`,
            `frame-ancestors http://app.${DOMAIN}:${port}`,
          ]
    policy.push(
      `style-src 'self' 'unsafe-inline'`,
      `object-src 'none'`,
      `base-uri 'none'`,
      `form-action 'none'`,
    )
    response.writeHead(200, {
      ...SAFE_HEADERS,
      'Content-Type': CONTENT_TYPES['.html'],
      'Content-Security-Policy': policy.join('; '),
      'Cache-Control': 'no-store',
      ...(sources.isolation() === 'window' ? WINDOW_ISOLATED : name === 'app' ? {} : DOCUMENT_ISOLATED),
    })
    response.end(text)
  }

  function serveFrame(request: IncomingMessage, response: ServerResponse, name: string, path: string) {
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405, 'Not allowed')
    const page = path === '/' ? sources.frame(name.slice(0, -FRAME_SUFFIX.length)) : null
    if (!page) return refuse(response, 404, 'Not found')
    response.writeHead(200, {
      ...SAFE_HEADERS,
      'Content-Type': CONTENT_TYPES['.html'],
      'Content-Security-Policy': page.policy,
      'Cross-Origin-Embedder-Policy': 'credentialless',
      'Cross-Origin-Resource-Policy': 'cross-origin',
      'Referrer-Policy': 'no-referrer',
      'Cache-Control': 'no-store',
    })
    response.end(createPluginFrameHtml(page.html))
  }

  /** The files that are kept in memory, by path. */
  const kept = new Map<string, Promise<Buffer>>()
  function keepFiles(files: string[]) {
    for (const file of files) {
      const path = `${sources.pages}${sep}${normalize(file)}`
      if (kept.has(path)) continue
      const bytes = readFile(path)
      bytes.catch(() => kept.delete(path))
      kept.set(path, bytes)
    }
  }

  async function servePageFile(response: ServerResponse, folder: string, encoded: string) {
    const path = resolveInside(folder, encoded)
    if (path === null) return refuse(response, 404, 'Not found')
    const bytes = await (kept.get(path) ?? readFile(path))
    response.writeHead(200, {
      ...SAFE_HEADERS,
      // A worker must be isolated in the same way as its page. The headers for both ways are sent, because the browser
      // caches the file for a year.
      ...DOCUMENT_ISOLATED,
      ...WINDOW_ISOLATED,
      ...(FOREIGN_WORKER.test(encoded) && ISOLATED_WORKER),
      'Content-Type': CONTENT_TYPES[extname(path)] ?? 'application/octet-stream',
      'Content-Length': bytes.length,
      // The names of built files contain a hash of their content, so they can be cached for a year.
      'Cache-Control': encoded.startsWith('assets/') ? 'max-age=31536000, immutable' : 'no-cache',
    })
    response.end(bytes)
  }

  async function serveWorkspace(request: IncomingMessage, response: ServerResponse, pathname: string) {
    const found = resolveWorkspaceFile(pathname)
    if (!found) return refuse(response, 404, 'Not found')
    const file = await open(`${sources.workspace}/${found.path}`)
    const { size, head } = await readFileStart(file).catch(async (error) => {
      await file.close()
      throw error
    })
    const range = parseRange(request.headers.range, size)
    const headers = {
      ...SAFE_HEADERS,
      'Content-Type': found.immutable ? detectContentType(head) : 'image/png',
      'Cache-Control': found.immutable ? 'max-age=31536000, immutable' : 'no-cache',
      'Accept-Ranges': 'bytes',
      // An image in a document may be an SVG file with scripts. This policy prevents them from running.
      'Content-Security-Policy': `sandbox; default-src 'none'; style-src 'unsafe-inline'`,
    }
    if (range === 'impossible') {
      await file.close()
      return void response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end()
    }
    const { start, end } = range ?? { start: 0, end: size - 1 }
    response.writeHead(range ? 206 : 200, {
      ...headers,
      'Content-Length': end - start + 1,
      ...(range ? { 'Content-Range': `bytes ${start}-${end}/${size}` } : {}),
    })
    if (request.method === 'HEAD' || size === 0) {
      await file.close()
      return void response.end()
    }
    pipeline(file.createReadStream({ start, end }), response, () => {})
  }

  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 2 ** 28 })
  const upgrade = (request: IncomingMessage, socket: Socket, head: Buffer) => {
    // A client that disconnects before the response must not end the application.
    socket.on('error', () => socket.destroy())
    const name = nameOf(request)
    const url = parseRequestUrl(request)
    const origin = request.headers.origin ?? ''
    const reason =
      name === null || !url
        ? 'a foreign host name'
        : !hasCookie(request)
          ? 'no cookie'
          : origin !== `http://${name}.${DOMAIN}:${port}`
            ? 'a foreign origin'
            : null
    const admitted = reason ? null : sources.admit(name!, url!.pathname, url!.searchParams.get('token') ?? '')
    if (!admitted) {
      console.warn(
        `[server] refused a socket to ${url?.pathname} from ${origin || 'a program'}: ${reason ?? 'no valid token'}`,
      )
      return void socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
    }
    if ('give' in admitted) admitted.give(request, socket, head)
    else sockets.handleUpgrade(request, socket, head, admitted.socket)
  }
  for (const server of servers) server.on('upgrade', upgrade)
  loopback.serve((request, response) => {
    answer(request, response).catch((error: NodeJS.ErrnoException) => {
      if (response.headersSent) return response.destroy()
      if (error.code !== 'ENOENT' && error.code !== 'EISDIR') console.error('[server]', error)
      refuse(response, 404, 'Not found')
    })
  })

  return {
    port,
    cookie,
    open: unlock,
    preloadFiles: keepFiles,
    close() {
      for (const server of servers) {
        server.close()
        server.closeAllConnections()
      }
      for (const socket of sockets.clients) socket.terminate()
    },
  }
}

async function readFileStart(file: FileHandle): Promise<{ size: number; head: Uint8Array }> {
  const { size } = await file.stat()
  const { buffer, bytesRead } = await file.read(new Uint8Array(512), 0, 512, 0)
  return { size, head: buffer.subarray(0, bytesRead) }
}

/** Parses the URL of a request. Returns null if it is invalid, such as "//". */
function parseRequestUrl({ url = '/' }: IncomingMessage): URL | null {
  return URL.canParse(url, 'http://local') ? new URL(url, 'http://local') : null
}

/** The worker that runs plugins. It may evaluate the code that it is given, but can't send requests or load scripts. */
const FOREIGN_WORKER = /^assets\/plugin-worker-/
const ISOLATED_WORKER = { 'Content-Security-Policy': `default-src 'none'; script-src 'unsafe-eval'` }

/** Isolates a single view in a separate process, which also allows the view to use shared memory. */
const DOCUMENT_ISOLATED = { 'Document-Isolation-Policy': 'isolate-and-credentialless' }
/**
 * Isolates a whole window, for older browsers. Its disadvantage is that views can't access the windows that they open.
 */
const WINDOW_ISOLATED = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'credentialless',
  'Origin-Agent-Cluster': '?1',
}

function refuse(response: ServerResponse, status: number, reason: string) {
  response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(reason)
}

function sendForbidden(request: IncomingMessage, response: ServerResponse, reason: string) {
  const path = (request.url ?? '').split('?')[0]
  console.warn(`[server] refused ${request.method} ${path} of ${request.headers.host}: ${reason}`)
  refuse(response, 403, 'Forbidden')
}

/**
 * Sends a file that the user is saving. The browser shows its save dialog as soon as it has received the headers, and
 * the content follows when it is ready.
 */
async function serveDownload(response: ServerResponse, download: ReturnType<ServerSources['download']>) {
  if (!download) return refuse(response, 404, 'Not found')
  response.writeHead(200, {
    // These headers include "nosniff". Without it, the browser would wait for the first bytes to guess the file's type
    // before it shows the save dialog.
    ...SAFE_HEADERS,
    'Content-Type': 'application/octet-stream',
    'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(download.name)}`,
  })
  response.flushHeaders()
  try {
    pipeline(createReadStream(await download.file), response, () => {})
  } catch {
    // If the download fails, the browser keeps the existing file.
    response.destroy()
  }
}

/** Returns the path of the requested file, or null if it isn't inside the folder. */
export function resolveInside(folder: string, encodedPath: string): string | null {
  let decoded: string
  try {
    decoded = decodeURIComponent(encodedPath)
  } catch {
    return null
  }
  if (decoded.includes('\0')) return null
  const path = normalize(`${folder}${sep}${decoded}`)
  return path.startsWith(folder + sep) && path !== folder + sep ? path : null
}

/**
 * Returns where an image is stored in the workspace folder, for the path in its URL. A "blob" never changes, so it can
 * be cached forever.
 */
export function resolveWorkspaceFile(pathname: string): { path: string; immutable: boolean } | null {
  const blob = /^\/_blob\/(([0-9a-f]{2})[0-9a-f]{38})$/.exec(pathname)
  if (blob) return { path: `blobs/${blob[2]}/${blob[1]}`, immutable: true }
  const thumb = /^\/_thumb\/([A-Za-z0-9_-]{1,64})\.png$/.exec(pathname)
  return thumb ? { path: `files/${thumb[1]}/thumbnail.png`, immutable: false } : null
}

/** Detects the content type of an image from the first bytes of its file. */
export function detectContentType(head: Uint8Array): string {
  const image = detectImageType(head)
  if (image) return image
  const text = new TextDecoder().decode(head.subarray(0, 256)).trimStart()
  const svg = text.startsWith('<svg') || (text.startsWith('<?xml') && text.includes('<svg'))
  return svg ? 'image/svg+xml' : 'application/octet-stream'
}

export function parseRange(header: string | undefined, size: number) {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header ?? '')
  if (!match || (match[1] === '' && match[2] === '')) return null
  const [first, last] = [match[1]!, match[2]!]
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1)
  return start > end || start >= size ? 'impossible' : { start, end }
}
