/**
 * A local stand-in for the two image generation services that the application supports. Each generated image has a
 * single colour, which depends on the number of its request.
 */
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { deflateSync } from 'node:zlib'
import { crc32 } from '../src/shared/container/crc32.ts'

type Color = readonly [red: number, green: number, blue: number]

/** Returns the colour of the image for the request with this number, counted from 1. */
export const colorOfResponse = (number: number): Color => [200, 40 + number * 12, 60]

export function singleColorPng(width: number, height: number, [r, g, b]: Color): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data])
    const ends = Buffer.alloc(8)
    ends.writeUInt32BE(data.length)
    ends.writeUInt32BE(crc32(body) >>> 0, 4)
    return Buffer.concat([ends.subarray(0, 4), body, ends.subarray(4)])
  }
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width)
  head.writeUInt32BE(height, 4)
  head.set([8, 2], 8)
  const row = Buffer.alloc(1 + width * 3)
  for (let x = 0; x < width; x++) row.set([r, g, b], 1 + x * 3)
  const rows = Buffer.concat(Array.from({ length: height }, () => row))
  return Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    chunk('IHDR', head),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

export interface AskedImage {
  path: string
  headers: IncomingMessage['headers']
  /** The body of the request: JSON, or the text of a form. */
  body: string
}

export interface FakeImageService {
  readonly geminiUrl: string
  readonly openaiUrl: string
  readonly asked: AskedImage[]
  /** The response to send to the next request instead of an image. With "silence", the service never responds to it. */
  next: { status: number; body: object } | 'silence' | null
  /** If set, the next image is only sent when this promise resolves. */
  before: Promise<unknown> | null
  close(): Promise<void>
}

export async function startFakeImageService(): Promise<FakeImageService> {
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const body = Buffer.concat(chunks).toString('latin1')
    const path = request.url ?? ''
    service.asked.push({ path, headers: request.headers, body })
    const { next } = service
    service.next = null
    if (next === 'silence') return
    const send = (status: number, answer: object) =>
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(answer))
    if (next) return void send(next.status, next.body)
    await service.before
    service.before = null
    const color = colorOfResponse(service.asked.length)
    if (path.startsWith('/gemini/')) {
      const ratio: string = JSON.parse(body).generationConfig.imageConfig?.aspectRatio ?? '1:1'
      const [w, h] = ratio.split(':').map(Number) as [number, number]
      const data = singleColorPng(w * 60, h * 60, color).toString('base64')
      const parts = [{ text: 'Here it is' }, { inlineData: { mimeType: 'image/png', data } }]
      return void send(200, { candidates: [{ content: { parts } }] })
    }
    const size = /(\d{3,4})x(\d{3,4})/.exec(body)
    const [w, h] = size ? [Number(size[1]), Number(size[2])] : [1024, 1024]
    send(200, { data: [{ b64_json: singleColorPng(w / 4, h / 4, color).toString('base64') }] })
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const service: FakeImageService = {
    geminiUrl: `${address}/gemini/v1beta/`,
    openaiUrl: `${address}/openai/v1`,
    asked: [],
    next: null,
    before: null,
    async close() {
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
    },
  }
  return service
}
