/** Sends files of downloaded AI models to the application's pages. */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname } from 'node:path'
import { pipeline } from 'node:stream'
import { CONTENT_TYPES, SAFE_HEADERS } from './headers.ts'

/**
 * Responds to a request for a file of an AI model. `findFilePath` decides which files exist, so a manipulated URL can't
 * reach other files on the disk.
 */
export async function serveModelFile(
  { method }: IncomingMessage,
  response: ServerResponse,
  pathname: string,
  findFilePath: (id: string, path: string) => Promise<string | null>,
) {
  if (method === 'OPTIONS') {
    const allowed = { 'Access-Control-Allow-Methods': 'GET, HEAD', 'Access-Control-Allow-Headers': '*' }
    return void response.writeHead(204, { ...SAFE_HEADERS, ...allowed }).end()
  }
  const refuse = (status: number, reason: string) =>
    void response
      .writeHead(status, { ...SAFE_HEADERS, 'Content-Type': 'text/plain; charset=utf-8' })
      .end(reason)
  if (method !== 'GET' && method !== 'HEAD') return refuse(405, 'Not allowed')
  const asked = parseModelPath(pathname)
  const path = asked && (await findFilePath(...asked).catch(() => null))
  const size = path && (await stat(path).catch(() => null))?.size
  if (!path || !size) return refuse(404, 'Not found')
  response.writeHead(200, {
    ...SAFE_HEADERS,
    'Content-Type': CONTENT_TYPES[extname(path)] ?? 'application/octet-stream',
    'Content-Length': size,
    'Cache-Control': 'no-cache',
  })
  if (method === 'HEAD') response.end()
  else pipeline(createReadStream(path), response, () => {})
}

/** Splits a path such as "/_model/id/path" into the model's ID and the file's path. */
function parseModelPath(pathname: string): [id: string, path: string] | null {
  const [, id, path] = /^\/_model\/([^/]+)\/+(.+)$/.exec(pathname) ?? []
  try {
    return id && path ? [decodeURIComponent(id), decodeURIComponent(path)] : null
  } catch {
    return null
  }
}
