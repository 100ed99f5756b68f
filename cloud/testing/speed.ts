import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocket, WebSocketServer } from 'ws'
import { encodeChangeUp } from '../../src/shared/cloud/room.ts'
import { encodeMessage, FIRST_PAGE_GUID } from '../../src/shared/schema/index.ts'
import { sleep } from './kills.ts'
import { bundleService, freePort, ServiceProcess } from './process.ts'
import { startTestCloud } from './service.ts'

const ROOMS = 500
/** Changes that each room has under way while all are busy. */
const AT_ONCE = 4
const TIME = 5000

const message = encodeMessage({
  type: 'NODE_CHANGES',
  nodeChanges: [{ guid: FIRST_PAGE_GUID, name: 'a page with a name of some length' }],
})

/** A connected socket that is ready for changes. */
async function enter(address: string): Promise<WebSocket> {
  const socket = new WebSocket(address, { perMessageDeflate: false })
  await new Promise((done, failed) => {
    socket.on('open', () => socket.send(JSON.stringify({ t: 'hello', since: 0, v: 1, client: 'bench' })))
    socket.on('message', (data) => String(data).includes('"ready"') && done(null))
    socket.on('close', failed)
  })
  return socket
}

/** The median of ms from a change to its echo, one at a time, with somebody else in the room. */
async function echoOf(address: string): Promise<number> {
  const [socket, other] = [await enter(address), await enter(address)]
  const times: number[] = []
  for (let batch = 1; batch <= 300; batch++) {
    const began = performance.now()
    const echo = new Promise((done) => {
      const hear = (_: unknown, isBinary: boolean) => {
        if (!isBinary) return
        socket.off('message', hear)
        done(null)
      }
      socket.on('message', hear)
    })
    socket.send(encodeChangeUp({ batch, message }))
    await echo
    times.push(performance.now() - began)
    await sleep(5)
  }
  for (const each of [socket, other]) each.terminate()
  return times.sort((a, b) => a - b)[times.length / 2]
}

/** Changes a second over many rooms. */
async function throughput(addresses: string[]): Promise<number> {
  const sockets: WebSocket[] = []
  for (let at = 0; at < addresses.length; at += 50)
    sockets.push(...(await Promise.all(addresses.slice(at, at + 50).map(enter))))
  let count = 0
  const frame = encodeChangeUp({ batch: 1, message })
  for (const socket of sockets) {
    socket.on('message', (_, isBinary) => {
      if (!isBinary) return
      count++
      socket.send(frame)
    })
    for (let i = 0; i < AT_ONCE; i++) socket.send(frame)
  }
  await sleep(1000)
  const [before, began] = [count, performance.now()]
  await sleep(TIME)
  const speed = ((count - before) / (performance.now() - began)) * 1000
  for (const socket of sockets) socket.terminate()
  return speed
}

/** The same talk with a server that only passes frames on: what is above it is the price of keeping them. */
async function relay(): Promise<{ address: string; close(): void }> {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', perMessageDeflate: false })
  server.on('connection', (socket) => {
    socket.on('message', (data, binary) => {
      if (!binary) return socket.send('{"t":"ready"}')
      for (const client of server.clients) client.send(data, { binary })
    })
  })
  await new Promise((done) => server.once('listening', done))
  const { port } = server.address() as { port: number }
  return { address: `ws://127.0.0.1:${port}`, close: () => server.close() }
}

export async function measureSpeed(): Promise<{ echo: number; relayed: number; changes: number }> {
  const data = await mkdtemp(join(tmpdir(), 'mirelo-speed-'))
  const cloud = await startTestCloud({ data })
  const keys: string[] = []
  for (let i = 0; i < ROOMS; i++) keys.push(await cloud.addFile())
  const { token } = cloud.people.owner
  await cloud.stop()

  const bundle = await bundleService()
  const service = new ServiceProcess(bundle, data, await freePort())
  const bare = await relay()
  try {
    await service.start()
    const addresses = keys.map((key) => `ws://127.0.0.1:${service.port}/files/${key}/ws?token=${token}`)
    const echo = await echoOf(addresses[0])
    const relayed = await echoOf(bare.address)
    return { echo, relayed, changes: await throughput(addresses) }
  } finally {
    bare.close()
    await service.end('SIGTERM')
    for (const folder of [data, bundle]) await rm(folder, { recursive: true, force: true })
  }
}
