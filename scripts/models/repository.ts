/** A local server for AI models, for tests and for devices that can't reach the public repository. */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { AI_MODELS, type AiCatalogue } from '../../src/shared/ai/models.ts'

/** The content of files by model id and path, for example `{ lama: { 'inpainting_lama_2025jan.onnx': bytes } }`. */
export type ModelFiles = Record<string, Record<string, Buffer>>

export interface ModelServer {
  /** URL of the catalogue, the value for the environment variable `MIRELO_MODELS`. */
  readonly catalogue: string
  /** All requests for files so far, with their path and `Range` header. */
  readonly asked: { path: string; range?: string }[]
  /** Faults to simulate in the next responses. */
  trouble: {
    /** Closes the connection after this many bytes, once. */
    breakAfter?: number
    /** Changes one byte, once. */
    wrongByte?: boolean
    /** Limits the speed, in bytes per second. */
    pace?: number
  }
  close(): Promise<void>
}

/**
 * Starts a server for these files. Its catalogue lists them under the model ids of the application, with their sizes
 * and SHA-256 hashes.
 */
export async function startModelServer(files: ModelFiles, port = 0): Promise<ModelServer> {
  const models = AI_MODELS.filter(({ id }) => files[id]).map((model) => ({
    ...model,
    repo: `local/${model.id}`,
    revision: 'main',
    files: Object.entries(files[model.id]!).map(([path, bytes]) => ({
      path,
      size: bytes.length,
      sha256: createHash('sha256').update(bytes).digest('hex'),
    })),
  }))
  const repository: Omit<ModelServer, 'catalogue' | 'close'> = { asked: [], trouble: {} }

  const server = createServer((request, response) => {
    if (request.url === '/catalogue.json')
      return void response.end(JSON.stringify({ hub: address, models } satisfies AiCatalogue))
    const [, id = '', path = ''] = /^\/local\/([^/]+)\/resolve\/main\/(.+)$/.exec(request.url ?? '') ?? []
    const bytes = files[id]?.[path]
    repository.asked.push({ path: `${id}/${path}`, range: request.headers.range })
    if (bytes) void send(bytes, request, response)
    else response.writeHead(404).end()
  })

  async function send(bytes: Buffer, request: IncomingMessage, response: ServerResponse) {
    const { trouble } = repository
    const from = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0)
    response.writeHead(from > 0 ? 206 : 200, { 'Content-Length': bytes.length - from })
    const end = trouble.breakAfter === undefined ? bytes.length : from + trouble.breakAfter
    delete trouble.breakAfter
    const step = trouble.pace ? Math.ceil(trouble.pace / 20) : 2 ** 20
    for (let at = from; at < end && !response.destroyed; at += step) {
      const piece = Buffer.from(bytes.subarray(at, Math.min(end, at + step)))
      if (trouble.wrongByte) piece[0]! ^= 1
      delete trouble.wrongByte
      await new Promise<void>((done) => response.write(piece, () => done()))
      if (trouble.pace) await new Promise((done) => setTimeout(done, 50))
    }
    if (end < bytes.length) response.destroy()
    else response.end()
  }

  await new Promise<void>((done) => server.listen(port, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return Object.assign(repository, {
    catalogue: `${address}/catalogue.json`,
    async close() {
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
    },
  })
}
