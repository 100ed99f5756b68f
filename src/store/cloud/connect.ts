import { WebSocket } from 'ws'
import { proxyFor } from '../../shared/cloud/proxies.ts'
import type { LocalStore } from '../root.ts'
import { type Cloud, cloudFor, type Outside } from './cloud.ts'
import type { Socket, SocketEvents, Time } from './link-host.ts'
import { noteUsed, watchNetwork } from './network.ts'
import { workplaceOnDisk } from './on-disk.ts'
import { servedWithCloud } from './served.ts'
import { tunnelThrough } from './tunnel.ts'

/** Timers that don't keep the process alive. */
const time: Time = {
  now: () => performance.now(),
  after(ms, run) {
    const timer = setTimeout(run, ms)
    timer.unref()
    return () => clearTimeout(timer)
  },
}

/** ms until an address that doesn't answer is given up. */
const HANDSHAKE = 20_000

export function openSocket(address: string, events: SocketEvents): Socket {
  const to = new URL(address)
  const proxy = proxyFor(to)
  const socket = new WebSocket(address, {
    perMessageDeflate: false,
    handshakeTimeout: HANDSHAKE,
    ...(proxy && { agent: tunnelThrough(proxy, to) }),
  })
  let line: { bytesRead: number } | undefined
  socket.on('upgrade', (answer) => {
    line = answer.socket
    noteUsed(answer.socket.localAddress)
  })
  socket.on('open', events.open)
  socket.on('message', (data: Buffer, isBinary) =>
    events.message(isBinary ? new Uint8Array(data) : data.toString()),
  )
  // its close follows
  socket.on('error', () => {})
  socket.on('close', events.close)
  return {
    send: (data) => socket.send(data),
    close: (code, reason) => socket.close(code, reason),
    received: () => line?.bytesRead ?? 0,
  }
}

/** Lets an open workspace take part in the cloud, before it serves anybody. Nothing of it leaves the computer until somebody signs in. */
export async function connectCloud(store: LocalStore, outside: Partial<Outside> = {}): Promise<Cloud> {
  const cloud = cloudFor(workplaceOnDisk(store), { time, connect: openSocket, ...outside })
  // journals are folded from the start: what a room lacks has to be known before
  await cloud.links.records()
  await cloud.drafts.linkAgain()
  store.ws.seat(null)
  store.branches.connect(cloud.branches)
  store.serviceEvents.on(({ topic, d }) => {
    const { fileKey, message } = d as { fileKey?: string; message?: { t: string } }
    // who was merged comes back as a viewer
    const isNews = message?.t === 'welcome' || message?.t === 'review'
    if (topic === 'multiplayer' && fileKey && isNews) store.branches.cameBack(fileKey)
  })
  const unwatch = watchNetwork((isLost) => cloud.networkChanged(isLost))
  store.extension = {
    serve: (api, owner) => servedWithCloud(api, cloud, store.ws, owner),
    left: (owner) => cloud.renderers.releaseRenderersOf(owner),
    ended: () => cloud.used.tellOfClosed(),
    close() {
      unwatch()
      return cloud.close()
    },
  }
  return cloud
}
