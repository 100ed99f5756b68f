/*
 * Gives tests new accounts and simulated computers that work with a test cloud. A computer is a
 * real local store in a temporary folder, joined to the real cloud services, but with a
 * replaceable network: requests pass through a fetch that a test can make fail. A test usually
 * signs in with a token from an account’s login, draws into files and compares layers, then has to
 * call end to release the folder.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import { multiplayerRepository } from '../../src/store/cloud/calls/repository.ts'
import { cloudOnDisk } from '../../src/store/cloud/on-disk.ts'
import { LocalStore } from '../../src/store/root.ts'
import { openSession } from '../accounts/sessions.ts'
import { createUser } from '../accounts/users.ts'
import { random } from '../secrets.ts'
import type { TestCloud } from './service.ts'

/** An account that nobody used before. */
export async function newcomer(cloud: TestCloud) {
  const { service } = cloud
  const email = `${random(8)}@example.com`
  const { id } = await createUser(service, service.db, {
    email,
    name: 'Ada',
    provider: 'dev',
    confirmed: true,
  })
  // Each call opens another session, so one account can be signed in on several computers.
  const login = async () =>
    (await openSession(service, service.db, { userId: id, guest: false, client: 'test', ip: '127.0.0.1' }))
      .token
  return { id, email, login }
}

/** A computer with a workspace on disk. Its files' journals aren't connected to their rooms. */
export async function computer(cloud: TestCloud) {
  const workspaceDir = await mkdtemp(join(tmpdir(), 'mirelo-drafts-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  // Tests change this object while the computer runs, and each request reads it anew. The initial
  // pattern matches only an empty text, so it refuses nothing.
  const net = { isDown: false, refuse: /^$/ }
  const services = cloudOnDisk(store, {
    time: {
      now: () => performance.now(),
      after(ms, run) {
        const timer = setTimeout(run, ms)
        return () => clearTimeout(timer)
      },
    },
    // A connection that sends nothing and never reports anything, so changes arrive only through
    // explicit syncing.
    connect: () => ({ send() {}, close() {} }),
    journal: async () => {},
    client: {
      readDelays: [],
      async fetch(url, init) {
        // Fails as the built-in fetch does when the network is down. The pattern is tested against
        // method and address together, so /^PUT / refuses just the uploads made with PUT.
        if (net.isDown || net.refuse.test(`${init!.method} ${url}`)) throw new TypeError('fetch failed')
        return fetch(url, init)
      },
      // Waiting takes no time here, so pauses between attempts don’t slow the tests down.
      sleep: async () => {},
    },
  })
  const api = store.api({})
  const { drafts } = services
  return {
    ...services,
    store,
    api,
    net,
    multiplayer: multiplayerRepository(services),
    // The services use the store, and the store uses the folder, so they are closed in this order.
    async end() {
      await services.close()
      await store.shutdown()
      await rm(workspaceDir, { recursive: true })
    },
    async signIn(token: string) {
      await services.setSession({ server: cloud.service.origin, token })
      await drafts.sync()
    },
    file: (name: string) => [...store.ws.files.values()].find((file) => file.name === name),
    // Adds one frame in a session of its own, which is why the layer and the batch can both have
    // number 1. The image is given as the hash in hexadecimal digits.
    async draw(fileKey: string, name: string, image?: string) {
      const { sessionID } = await api.files.open(fileKey, { mode: 'edit' })
      const node: NodeChange = { guid: { sessionID, localID: 1 }, phase: 'CREATED', type: 'FRAME', name }
      if (image) node.fillPaints = [{ type: 'IMAGE', image: { hash: Buffer.from(image, 'hex') } }]
      const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges: [node] })
      await api.files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
      await api.files.close(fileKey, sessionID)
    },
    // Returns only the names of frames, without the one called Thumbnail.
    async layers(fileKey: string) {
      const { table } = await store.documents.snapshots.headTable(fileKey)
      return [...table.nodes.values()].flatMap(({ type, name }) =>
        type === 'FRAME' && name !== 'Thumbnail' ? [name] : [],
      )
    },
  }
}
