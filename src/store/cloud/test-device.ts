import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { encodeMessage, type NodeChange, parseGuid } from '../../shared/schema/index.ts'
import type { Clock } from '../clock.ts'
import { LocalStore } from '../root.ts'
import { createDraftsRepository, createMultiplayerRepository } from './calls/sharing-calls.ts'
import { connectCloud, openSocket } from './connect.ts'
import type { Socket, SocketEvents } from './link-host.ts'

/**
 * Creates a device with a workspace on disk, for tests with the real service. With `live`, the device also opens
 * WebSocket connections to edit shared files together with others.
 */
export async function createTestDevice(
  server: string,
  { live = false, folder, clock }: { live?: boolean; folder?: string; clock?: Clock } = {},
) {
  const workspaceDir = folder ?? (await mkdtemp(join(tmpdir(), 'mirelo-drafts-')))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {}, clock })
  /** Functions that cut the open WebSocket connections. */
  const lines = new Set<() => void>()
  const net = {
    isDown: false,
    /** Cuts the network at once. Messages that are still in transit are lost. */
    cut() {
      net.isDown = true
      for (const end of [...lines]) end()
    },
    /** Requests that fail as if there were no network. Matches the method and URL. */
    refuse: /^$/,
    /** Requests to which the service responds with an internal error. Matches the method and URL. */
    fail: /^$/,
    /** Changes or delays the service's responses, if a test replaces it. */
    pass: async (_url: string, answer: Response): Promise<Response> => answer,
  }
  const connect = (address: string, events: SocketEvents): Socket => {
    let isOver = false
    const end = (code = 1006) => {
      if (isOver) return
      isOver = true
      lines.delete(end)
      events.close(code)
    }
    if (net.isDown) {
      setTimeout(end)
      return { send() {}, close() {} }
    }
    lines.add(end)
    const socket = openSocket(address, {
      open: () => isOver || events.open(),
      message: (data) => isOver || events.message(data),
      close: end,
    })
    return { send: (data) => isOver || socket.send(data), close: socket.close }
  }
  const services = await connectCloud(store, {
    connect: live ? connect : () => ({ send() {}, close() {} }),
    // tests need the service's own data, however busy it is, not cached data
    patience: 60_000,
    client: {
      readDelays: [],
      async fetch(url, init) {
        if (net.isDown || net.refuse.test(`${init!.method} ${url}`)) throw new TypeError('fetch failed')
        if (net.fail.test(`${init!.method} ${url}`))
          return new Response('{"code":"internal"}', { status: 500 })
        return net.pass(String(url), await fetch(url, init))
      },
      sleep: async () => {},
    },
  })
  const owner = {}
  const api = store.api(owner)
  const { drafts } = services
  return {
    ...services,
    store,
    api,
    net,
    multiplayer: createMultiplayerRepository(services),
    cloud: createDraftsRepository(services),
    async end() {
      await store.shutdown()
      await rm(workspaceDir, { recursive: true, force: true })
    },
    /** Closes the store and returns the workspace's folder, so that a test can open it again. */
    async quit() {
      await store.shutdown()
      return workspaceDir
    },
    async signIn(token: string) {
      await services.setSession({ server, token })
      await drafts.sync()
    },
    file: (name: string) => [...store.ws.files.values()].find((file) => file.name === name),
    async draw(fileKey: string, name: string, image?: string) {
      const { sessionID } = await api.files.open(fileKey, { mode: 'edit' })
      const node: NodeChange = {
        guid: { sessionID, localID: 1 },
        phase: 'CREATED',
        type: 'FRAME',
        name,
        parentIndex: { guid: parseGuid('0:1'), position: name },
      }
      if (image) node.fillPaints = [{ type: 'IMAGE', image: { hash: Buffer.from(image, 'hex') } }]
      const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges: [node] })
      try {
        await api.files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
      } finally {
        await api.files.close(fileKey, sessionID)
      }
    },
    async layers(fileKey: string) {
      const { table } = await store.documents.snapshots.readCurrentTable(fileKey)
      return [...table.nodes.values()].flatMap(({ type, name }) =>
        type === 'FRAME' && name !== 'Thumbnail' ? [name] : [],
      )
    },
  }
}
