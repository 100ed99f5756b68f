/*
 * Runs browser pages and a second device against one test cloud and checks that changes, links and
 * images reach the right stores. The `page` helper opens a store on a given storage, connects it
 * to the cloud and adds shortcuts for signing in, drawing and reading layers. Pages that share a
 * storage act as pages of one browser, at the same time or one after another. Each device uses its
 * own key for a file, so a page finds a file in its own store after `signIn` has synced the
 * drafts, or takes the key that `openShared` returns. Changes travel in the background, so tests
 * poll for what another device should receive.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import type { CloudEnvironment } from '../../src/store/cloud/cloud.ts'
import { openSocket } from '../../src/store/cloud/connect.ts'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { connectPageCloud } from '../../src/store/page/cloud.ts'
import { memoryStorage } from '../../src/store/page/storage.ts'
import { StoreInPage } from '../../src/store/page/store.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
/**
 * Cleanup functions of all tests, run in the order they were added. A page that a test has already
 * ended stays in this list, so its `end` must bear a second call.
 */
const ends: (() => unknown)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  // One at a time and before the cloud stops, so that clients can still reach it while they close.
  for (const end of ends) await end()
  await cloud.stop()
})

/** Opens a store as a page in a browser does, with the browser's storage. */
async function page(storage: ReturnType<typeof memoryStorage>, role: 'home' | 'editor') {
  const store = await StoreInPage.open({ storage, log: () => {} })
  // Matches nothing at first: the tested text is a method, a space and a URL, and so never empty.
  // It sits in an object because a test replaces it after the client has been built.
  const net = { refuse: /^$/ }
  const client: CloudEnvironment['client'] = {
    readDelays: [],
    // Returns at once, so waits that go through this client take no real time.
    sleep: async () => {},
    async fetch(url, init) {
      // Fails as a real `fetch` does without a network, with a TypeError. The request never leaves
      // the page.
      if (net.refuse.test(`${init!.method} ${url}`)) throw new TypeError('fetch failed')
      // This is the global `fetch`, since a method's name isn't in scope inside its own body.
      return fetch(url, init)
    },
  }
  const services = connectPageCloud(store, role, { connect: openSocket, client })
  const api = store.api({})
  // The services close first, while the store they work on still exists.
  const end = async () => {
    await services.close()
    store.dispose()
  }
  ends.push(end)
  return {
    ...services,
    api,
    store,
    net,
    end,
    async signIn(token: string) {
      // The session must be set before the sync. Once the sync is done, tests look for files in
      // the store without polling.
      await services.setSession({ server: cloud.service.origin, token })
      await services.drafts.sync()
    },
    // Adds one frame in an editing session and returns the session's ID. The local ID and the
    // batch number are 1 in each call, so frames drawn by several calls differ by their session ID
    // alone. An image is given by its hash in hex: 40 digits become 20 bytes.
    async draw(fileKey: string, name: string, image?: string) {
      const { sessionID } = await api.files.open(fileKey, { mode: 'edit' })
      const node: NodeChange = { guid: { sessionID, localID: 1 }, phase: 'CREATED', type: 'FRAME', name }
      if (image) node.fillPaints = [{ type: 'IMAGE', image: { hash: Buffer.from(image, 'hex') } }]
      const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges: [node] })
      await api.files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
      return sessionID
    },
    async layers(fileKey: string) {
      // Keeps the order of the node table. Nodes that aren't frames, and the frame called
      // Thumbnail, give an empty array and so drop out.
      return [...(await store.documents.headTable(fileKey)).nodes.values()].flatMap(({ type, name }) =>
        type === 'FRAME' && name !== 'Thumbnail' ? [name] : [],
      )
    },
  }
}

it('a browser and a computer edit one draft, and the browser’s unsent changes follow later', async () => {
  const [desk, ada] = [await newComputer(cloud.service.origin, { live: true }), await createTestUser(cloud)]
  ends.push(desk.end)
  const { fileKey } = await desk.api.workspace.createFile({ name: 'Plan' })
  await desk.draw(fileKey, 'Card')
  await desk.signIn(await ada.login())

  const kept = memoryStorage()
  const token = await ada.login()
  const home = await page(kept, 'home')
  await home.signIn(token)
  const plan = [...home.store.ws.files.values()].find(({ name }) => name === 'Plan')!
  expect(plan.cloud).toMatchObject({ remote: true })
  const made = await home.api.workspace.createFile({ name: 'Made here' })
  await home.end()

  // Opened after home has ended, on the same storage, which hands over both drafts.
  const editor = await page(kept, 'editor')
  await editor.signIn(token)
  await editor.draw(plan.fileKey, 'Button')
  await expect.poll(() => desk.layers(fileKey)).toEqual(['Card', 'Button'])
  await desk.draw(fileKey, 'Badge')
  await expect.poll(() => editor.layers(plan.fileKey)).toEqual(['Card', 'Button', 'Badge'])

  // close the page before its last change was sent
  await editor.links.disconnect(plan.fileKey)
  await editor.draw(made.fileKey, 'New')
  await editor.end()
  const again = await page(kept, 'editor')
  await again.signIn(token)
  // A second session draws in the same draft, so the desk must end up with this change and the one
  // that the closed page left in the storage.
  await again.draw(made.fileKey, 'Newer')
  await desk.drafts.sync()
  await expect
    .poll(async () => {
      // Each attempt goes as far as it can. A missing file leads to a sync and an empty list, and
      // the next attempt looks it up again. Failed downloads or reads also end in a retry, not in
      // a failed test.
      const copy = desk.file('Made here')
      if (!copy) await desk.drafts.sync()
      if (copy?.cloud?.remote) await desk.drafts.ensureDownloaded(copy.fileKey).catch(() => {})
      // layers without a position are in the order of their ids
      return copy ? (await desk.layers(copy.fileKey).catch(() => [])).sort() : []
    })
    .toEqual(['New', 'Newer'])
})

it('a page that only views a file receives the changes of other devices', async () => {
  const [desk, ada] = [await newComputer(cloud.service.origin, { live: true }), await createTestUser(cloud)]
  ends.push(desk.end)
  await desk.signIn(await ada.login())
  const { fileKey } = await desk.api.workspace.createFile({ name: 'Played' })
  await desk.draw(fileKey, 'Card')
  // The page looks up the file once, right after signing in, so the desk must have linked it by
  // then.
  await expect.poll(() => desk.links.record(fileKey)).not.toBe(null)
  const [kept, token] = [memoryStorage(), await ada.login()]
  const home = await page(kept, 'home')
  await home.signIn(token)
  const { fileKey: here } = [...home.store.ws.files.values()].find(({ name }) => name === 'Played')!
  await home.end()
  const player = await page(kept, 'editor')
  await player.signIn(token)
  // A function, because each attempt of the poll below has to open the file again.
  const look = () => player.api.files.open(here, { mode: 'view', subscribe: true })
  // the file's content is still being downloaded
  await expect.poll(() => look().then(({ mode }) => mode)).toBe('view')
  await desk.draw(fileKey, 'Badge')
  await expect.poll(() => player.layers(here)).toEqual(['Card', 'Badge'])
})

it('Home duplicates a draft with the changes of other devices, although no page has it open', async () => {
  const [desk, ada] = [await newComputer(cloud.service.origin, { live: true }), await createTestUser(cloud)]
  ends.push(desk.end)
  const { fileKey } = await desk.api.workspace.createFile({ name: 'Plan' })
  await desk.signIn(await ada.login())
  await desk.draw(fileKey, 'Card')
  // Without a connection the value is undefined, not 0, so this waits for the connection as well
  // as for the last change to be sent.
  await expect.poll(() => desk.links.connectionOf(fileKey)?.pendingCount).toBe(0)
  const home = await page(memoryStorage(), 'home')
  await home.signIn(await ada.login())
  // The storage is new and Ada has one draft, so the first file is Plan.
  const [plan] = [...home.store.ws.files.values()]
  const copy = await home.api.workspace.duplicateFile(plan!.fileKey)
  expect(copy).not.toHaveProperty('seenAt')
  expect(await home.layers(copy.fileKey)).toEqual(['Card'])
})

it('Home doesn’t treat a colleague’s file as a draft when another page opens it', async () => {
  const [desk, ada] = [await newComputer(cloud.service.origin, { live: true }), await createTestUser(cloud)]
  ends.push(desk.end)
  // The desk belongs to another user here, so Ada gets the file by invitation and not as her own
  // draft.
  await desk.signIn(await (await createTestUser(cloud)).login())
  const { fileKey: theirs } = await desk.api.workspace.createFile({ name: 'Plan' })
  await expect.poll(() => desk.links.connectionOf(theirs)?.connection).toBe('live')
  await desk.api.multiplayer.invite(theirs, ada.email, 'editor')

  const kept = memoryStorage()
  const [home, editor] = [await page(kept, 'home'), await page(kept, 'editor')]
  const token = await ada.login()
  for (const each of [home, editor]) await each.signIn(token)
  const { fileKey } = await editor.api.multiplayer.openShared(desk.links.record(theirs)!.key)
  const drafts: unknown[] = []
  home.store.ws.events.on((event) => event.type === 'file.updated' && drafts.push(event.file.cloud))
  // the browser informs other pages about the file in this way
  await home.store.ws.adoptFileRecord(editor.store.ws.getMeta(fileKey), { persist: false })
  // Drops the events that adopting the record caused, so that what remains comes from the sync.
  // The listener holds this same array, which is why it is emptied in place.
  drafts.length = 0
  await home.drafts.sync()
  expect(drafts).toEqual([])
})

/** Replaces the browser's `navigator.locks`, which Node.js lacks. Only exclusive locks are supported. */
class Locks {
  /**
   * The promise of the latest request for each name. A new request waits for that one, which
   * itself waited for those before it.
   */
  readonly #last = new Map<string, Promise<unknown>>()
  request(name: string, ...rest: unknown[]): Promise<unknown> {
    // The callback comes last, with or without options before it. Options are ignored.
    const task = rest.at(-1) as () => unknown
    // Passing the task twice starts it even if the request before it failed. With two requests for
    // "a" and one for "b", the second "a" waits for the first, but "b" doesn't. The task gets no
    // lock object, so it mustn't expect one.
    const running = (this.#last.get(name) ?? Promise.resolve()).then(task, task)
    this.#last.set(name, running)
    return running
  }
  /**
   * Lists no locks, even while a task is running.
   */
  query = async () => ({ held: [], pending: [] })
}

it('Home doesn’t change a colleague’s file, or its link, while an editor page is opening it', async () => {
  // Set before the pages open, so that they share one queue of locks.
  vi.stubGlobal('navigator', { locks: new Locks() })
  const [desk, ada] = [await newComputer(cloud.service.origin, { live: true }), await createTestUser(cloud)]
  ends.push(desk.end)
  await desk.signIn(await (await createTestUser(cloud)).login())
  const { fileKey: theirs } = await desk.api.workspace.createFile({ name: 'Plan' })
  await expect.poll(() => desk.links.connectionOf(theirs)?.connection).toBe('live')
  await desk.api.multiplayer.invite(theirs, ada.email, 'editor')

  const kept = memoryStorage()
  const [home, editor] = [await page(kept, 'home'), await page(kept, 'editor')]
  const token = await ada.login()
  for (const each of [home, editor]) await each.signIn(token)
  const drafts: unknown[] = []
  home.store.ws.events.on((event) => event.type === 'file.updated' && drafts.push(event.file.cloud))
  let syncing: Promise<void> | undefined
  // The event arrives while `openShared` is still at work, so home adopts the record and syncs in
  // the middle of the opening.
  editor.store.ws.events.on((event) => {
    if (event.type !== 'file.created') return
    // the file has no link yet
    syncing = home.store.ws.adoptFileRecord(event.file, { persist: false }).then(() => {
      drafts.length = 0
      return home.drafts.sync()
    })
  })
  const { fileKey } = await editor.api.multiplayer.openShared(desk.links.record(theirs)!.key)
  // `openShared` doesn't wait for home's sync, so the events are checked after both have ended.
  await syncing
  expect(drafts).toEqual([])

  await editor.draw(fileKey, 'Card')
  await desk.draw(theirs, 'Circle')
  // One change from each side brings the count to 2.
  await expect.poll(() => editor.links.record(fileKey)?.since).toBe(2)
  await editor.links.saveLinks()
  // Home saves after the editor into the same storage. If it wrote back an older state of the
  // link, the page opened next would read that instead of 2.
  await home.links.saveLinks()
  const next = await page(kept, 'home')
  await next.links.records()
  expect(next.links.record(fileKey)).toMatchObject({ since: 2, acked: 2 })
  vi.unstubAllGlobals()
})

it('the next page uploads an image that a closed page hadn’t sent', async () => {
  const [desk, ada] = [await newComputer(cloud.service.origin, { live: true }), await createTestUser(cloud)]
  ends.push(desk.end)
  const { fileKey } = await desk.api.workspace.createFile({ name: 'Plan' })
  await desk.signIn(await ada.login())
  const [kept, token] = [memoryStorage(), await ada.login()]
  const home = await page(kept, 'home')
  await home.signIn(token)
  const { fileKey: here } = [...home.store.ws.files.values()].find(({ name }) => name === 'Plan')!
  await home.end()

  const editor = await page(kept, 'editor')
  await editor.signIn(token)
  // Refuses the upload of images from this page while its other requests go through. It must be
  // set before the image is stored.
  editor.net.refuse = /PUT .*blobs/
  const { sha1 } = await editor.api.blobs.put(new Uint8Array(5003))
  await editor.draw(here, 'Photo', sha1)
  // The layer arrives although its image can't, which shows that the page is connected and that
  // just the image is held back.
  await expect.poll(() => desk.layers(fileKey)).toEqual(['Photo'])
  expect(await desk.api.blobs.has([sha1])).toEqual([false])
  await editor.end()
  // This page has its own `net`, which refuses nothing, and finds the image in the shared storage.
  await (await page(kept, 'home')).signIn(token)
  await expect.poll(() => desk.api.blobs.has([sha1])).toEqual([true])
})
