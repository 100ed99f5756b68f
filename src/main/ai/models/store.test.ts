import { createHash } from 'node:crypto'
import { existsSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AiCatalogue, AiModelState } from '../../../shared/ai/models.ts'
import { serveModelFile } from '../../platform/model-files.ts'
import { ModelStore } from './store.ts'

const graph = Buffer.from('a graph of many bytes '.repeat(5000))
const sha256 = createHash('sha256').update(graph).digest('hex')

let folder: string
const servers: Server[] = []
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'models-'))
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  for (const server of servers.splice(0)) server.close()
  rmSync(folder, { recursive: true, force: true })
})

async function listen(answer: RequestListener): Promise<string> {
  const server = createServer(answer)
  servers.push(server)
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

async function storeOf(answer: RequestListener, pinned = true) {
  const file = { path: 'onnx/model.onnx', size: graph.length, ...(pinned && { sha256 }) }
  const model = {
    id: 'm',
    label: 'M',
    use: 'Erase',
    license: 'MIT',
    repo: 'a/b',
    revision: 'c',
    files: [file],
  }
  const catalogue: AiCatalogue = { hub: await listen(answer), models: [model] }
  const told: AiModelState[] = []
  const store = new ModelStore({
    folder,
    catalogue: async () => catalogue,
    tell: (state) => told.push(state),
  })
  return { store, told }
}

test('resumes a broken download, and serves the file to pages', async () => {
  const asked: (string | undefined)[] = []
  const sizes = () =>
    readdirSync(folder, { recursive: true }).map((path) => statSync(join(folder, String(path))).size)
  const { store, told } = await storeOf((request, response) => {
    asked.push(request.headers.range)
    const from = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0)
    response.writeHead(from ? 206 : 200, { 'Content-Length': graph.length - from })
    if (asked.length > 1) return response.end(graph.subarray(from))
    response.write(graph.subarray(0, 30_000))
    // break the connection only after the data has reached the disk, or it would be lost
    void vi.waitFor(() => expect(sizes()).toContain(30_000)).then(() => response.destroy())
  })
  expect(await store.findFilePath('m', 'onnx/model.onnx')).toBeNull()
  const [state, joined] = await Promise.all([store.download('m'), store.download('m')])
  expect([state.state, joined.state, asked]).toEqual(['ready', 'ready', [undefined, 'bytes=30000-']])
  expect(told.at(-1)).toEqual({ id: 'm', state: 'ready', bytes: graph.length })

  const pages = await listen((request, response) => {
    void serveModelFile(request, response, request.url!, (id, path) => store.findFilePath(id, path))
  })
  const answer = await fetch(`${pages}/_model/m/onnx/model.onnx`)
  expect(Buffer.from(await answer.arrayBuffer()).equals(graph)).toBe(true)
  const status = async (path: string, method = 'GET') => (await fetch(`${pages}${path}`, { method })).status
  expect(await status('/_model/m/onnx/model.onnx', 'HEAD')).toBe(200)
  expect(await status('/_model/m/onnx/model.onnx', 'POST')).toBe(405)
  expect(await status('/_model/m/onnx/model.onnx', 'OPTIONS')).toBe(204)
  for (const path of [
    '/_model/m/..%2Fsecret',
    '/_model/m/%zz',
    '/_model/m/',
    '/_model/other/onnx/model.onnx',
  ])
    expect(await status(path), path).toBe(404)

  await store.remove('m')
  expect(await status('/_model/m/onnx/model.onnx')).toBe(404)
  expect(told.at(-1)?.state).toBe('absent')
})

test('refuses a damaged file, and can download it again', async () => {
  let answers = 0
  const { store } = await storeOf((_, response) => {
    const bytes = Buffer.from(graph)
    if (answers++ === 0) bytes[7]! ^= 1
    response.end(bytes)
  })
  expect(await store.download('m')).toMatchObject({ state: 'error', error: 'M arrived damaged. Try again.' })
  expect(await store.findFilePath('m', 'onnx/model.onnx')).toBeNull()
  expect(existsSync(join(folder, 'm/onnx/model.onnx.part'))).toBe(false)
  expect((await store.download('m')).state).toBe('ready')
  expect((await readFile((await store.findFilePath('m', 'onnx/model.onnx'))!)).equals(graph)).toBe(true)
})

test('keeps the downloaded part after a stop', async () => {
  const { store } = await storeOf((_, response) => void response.write(graph.subarray(0, 20_000)))
  const ended = store.download('m')
  await vi.waitFor(async () => expect((await store.list()).state[0]!.received).toBe(20_000))
  await store.cancelDownload('m')
  expect((await ended).state).toBe('absent')
  expect((await readFile(join(folder, 'm/onnx/model.onnx.part'))).length).toBe(20_000)
})

test('doesn’t download files without a checksum', async () => {
  const answer = vi.fn()
  const { store } = await storeOf(answer, false)
  expect((await store.download('m')).error).toBe("This model isn't available.")
  expect(answer).not.toHaveBeenCalled()
})
