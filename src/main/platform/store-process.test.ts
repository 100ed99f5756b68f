import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { Worker } from 'node:worker_threads'
import { expect, onTestFinished, test } from 'vitest'
import { ForkedStore } from './store-process.ts'
import type { View } from './types.ts'

/**
 * The script of a store process that floods the main process with messages, and sends every message of a page back to
 * it.
 */
const ECHO = `
import { openParentChannel } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, '../../store/channel.ts')).href)}
const parent = openParentChannel()
parent.listen({ init() {}, locale() {}, port: (_, port) => port.listen((said) => port.send(said), () => {}) })
parent.post({ type: 'up' })
// one after the other: on a slow machine they would fill the memory in place of keeping main busy
const tell = () => process.send({ type: 'data', data: new Uint8Array(2 ** 20) }, undefined, {}, () => setImmediate(tell))
tell()
`

/**
 * The script of a page that sends a message as soon as it is connected. It runs in a separate thread, because the
 * test's own thread is blocked at that moment.
 */
const PAGE = `
const { parentPort, workerData } = require('node:worker_threads')
const { WebSocket } = require('ws')
const socket = new WebSocket(workerData)
socket.on('open', () => socket.send(JSON.stringify(['open my file', []])))
socket.on('message', (said) => parentPort.postMessage(JSON.parse(said)[0]))
`

test('a page’s first message reaches the store, even if the main process is busy when it passes the connection on', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-line-'))
  writeFileSync(join(folder, 'store.mts'), ECHO)
  const store = new ForkedStore(join(folder, 'store.mts'), {
    NODE_OPTIONS: `--import ${import.meta.resolve('tsx')}`,
  })
  const server = createServer()
  onTestFinished(() => {
    store.kill()
    server.closeAllConnections()
    server.close()
    rmSync(folder, { recursive: true })
  })
  await new Promise((done) => store.on('message', done))
  server.on('upgrade', (request, socket, head) => {
    store.passConnection({ role: 'editor' } as View, request, socket as Socket, head)
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  for (let i = 0; i < 3; i++) {
    const page = new Worker(PAGE, { eval: true, workerData: `ws://127.0.0.1:${port}/` })
    const answer = await new Promise((done) => {
      page.on('message', done)
      page.on('error', done)
      setTimeout(done, 20_000, 'nothing came')
    })
    await page.terminate()
    expect(answer).toBe('open my file')
  }
}, 60_000)
