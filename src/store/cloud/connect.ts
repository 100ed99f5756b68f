import { WebSocket } from 'ws'
import { proxyFor } from '../../shared/cloud/proxies.ts'
import type { LocalStore } from '../root.ts'
import { type Cloud, type CloudEnvironment, createCloud } from './cloud.ts'
import { createDiskHost } from './disk-host.ts'
import type { Socket, SocketEvents, TimeSource } from './link-host.ts'
import { noteUsedAddress, watchNetwork } from './network.ts'
import { createProxyAgent } from './proxy-agent.ts'
import { withCloudCalls } from './store-calls.ts'

/** A clock whose timers don't keep the process running. */
const time: TimeSource = {
  now: () => performance.now(),
  after(ms, callback) {
    const timer = setTimeout(callback, ms)
    timer.unref()
    return () => clearTimeout(timer)
  },
}

/** Time in ms after which opening a WebSocket is given up. */
const HANDSHAKE_TIMEOUT = 20_000

export function openSocket(address: string, events: SocketEvents): Socket {
  const to = new URL(address)
  const proxy = proxyFor(to)
  const socket = new WebSocket(address, {
    perMessageDeflate: false,
    handshakeTimeout: HANDSHAKE_TIMEOUT,
    ...(proxy && { agent: createProxyAgent(proxy, to) }),
  })
  let line: { bytesRead: number } | undefined
  socket.on('upgrade', (answer) => {
    line = answer.socket
    noteUsedAddress(answer.socket.localAddress)
  })
  socket.on('open', events.open)
  socket.on('message', (data: Buffer, isBinary) =>
    events.message(isBinary ? new Uint8Array(data) : data.toString()),
  )
  // nothing to do, since a `close` event always follows
  socket.on('error', () => {})
  socket.on('close', events.close)
  return {
    send: (data) => socket.send(data),
    close: (code, reason) => socket.close(code, reason),
    received: () => line?.bytesRead ?? 0,
  }
}

/**
 * Adds the cloud's features to an open workspace, before the first page uses it. No data leaves the device until an
 * account signs in.
 */
export async function connectCloud(
  store: LocalStore,
  environment: Partial<CloudEnvironment> = {},
): Promise<Cloud> {
  const cloud = createCloud(createDiskHost(store), { time, connect: openSocket, ...environment })
  // Load the links of shared files before any journal is shortened. The links contain which changes the service doesn't
  // have yet, and these must stay in the journal.
  await cloud.links.records()
  await cloud.drafts.restoreMissingLinks()
  await cloud.transferStarsOfRestoredCopies()
  store.ws.setAccounts(null)
  store.branches.connect(cloud.branches)
  store.serviceEvents.on(({ topic, d }) => {
    const { fileKey, message } = d as { fileKey?: string; message?: { t: string } }
    // 'welcome' is the first message of each connection. While this device was disconnected, the branch may have
    // changed. For example, it may have been merged.
    const isNews = message?.t === 'welcome' || message?.t === 'review'
    if (topic === 'multiplayer' && fileKey && isNews) store.branches.refreshBranch(fileKey)
  })
  const unwatch = watchNetwork((isLost) => cloud.networkChanged(isLost))
  store.extension = {
    serve: (api, owner) => withCloudCalls(api, cloud, store.ws, owner),
    left: (owner) => cloud.renderers.removeEditorsOfPage(owner),
    filesClosed: () => cloud.used.notifyOfClosedFiles(),
    close() {
      unwatch()
      return cloud.close()
    },
  }
  return cloud
}
