/*
 * Plays random editing sessions in which the store is killed, the page is replaced and disk writes
 * fail, then checks that the stored layers and both editors agree. `MortalStore` starts each new
 * store on a copy of the old one's files and connects the same clients to it. The page saves
 * through its own client, while the colleague's changes go into `outbox`, from which `send` writes
 * them to the journal one at a time. One seeded generator makes the choices, but much of the work
 * isn't awaited, so its timing can differ between runs of a seed.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { documentOf, layer, random } from '../../../../engine/fixture.ts'
import { encodeMessage, messageToStoredForm } from '../../../shared/schema/index.ts'
import { type Acknowledgement, createPortTransport, StoreClient } from '../../../shared/store/index.ts'
import { SegmentWriter } from '../../../store/disk/segment-writer.ts'
import { FileStore } from '../../../store/files/file-store.ts'
import { LocalStore } from '../../../store/root.ts'
import { StoreServer } from '../../../store/server.ts'
import { readNodeTable } from '../load/engine-document.ts'
import { createRandomTreeEditor, createSlowTestEditor, findTreeFaults, savedNodesOf } from './fixture.ts'

let folder = ''
afterEach(() => {
  // The spies sit on prototypes, so without this they would also act on the stores of the next
  // seed.
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

const soon = (ms = 1) => new Promise((done) => setTimeout(done, ms))

/**
 * A store that can be killed at any moment. The next store starts with a copy of the files that were on disk at that
 * time.
 */
class MortalStore {
  /**
   * Names the store's folder and lets `send` notice that the store was replaced while it waited.
   * The first store is number 1, because `start` counts up before it uses the number.
   */
  generation = 0
  store!: LocalStore
  #server!: StoreServer
  #clients = new Set<StoreClient>()
  /**
   * Shutdowns of killed stores, which run on beside the new store. `end` waits for them, so that
   * none is still busy when the folder is deleted.
   */
  #dead: Promise<void>[] = []

  async start() {
    const workspaceDir = join(folder, `${++this.generation}`)
    this.store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
    this.#server = new StoreServer(this.store, { generation: this.generation })
    for (const client of this.#clients) this.#connect(client)
  }

  client(): StoreClient {
    const client = new StoreClient({ onError: () => {} })
    this.#clients.add(client)
    this.#connect(client)
    return client
  }

  #connect(client: StoreClient) {
    const { port1, port2 } = new MessageChannel()
    this.#server.connect(createPortTransport(port1), 'editor')
    client.attach(createPortTransport(port2))
  }

  forget(client: StoreClient) {
    this.#clients.delete(client)
    client.close()
  }

  async kill() {
    const [old, next] = [this.generation, this.generation + 1].map((name) => join(folder, `${name}`))
    // The copy must come before the old store is closed, or whatever that store writes on shutdown
    // would reach the next one, which a real crash wouldn't allow. It is synchronous, so no other
    // code of this process runs in between.
    cpSync(old!, next!, { recursive: true, filter: (path) => !path.endsWith('.lock') })
    this.#server.close()
    this.#dead.push(this.store.shutdown().catch(() => {}))
    await this.start()
  }

  async end() {
    for (const client of this.#clients) client.close()
    this.#server.close()
    await Promise.all([...this.#dead, this.store.shutdown()])
  }
}

/** Another person's change that still has to reach the store. */
interface Sent {
  message: Uint8Array
  /** Number of the store process to which the change was last sent. */
  generation?: number
  done(answer: Acknowledgement): void
}

/** Numbers of the random runs. `MIRELO_SEEDS=300` plays 300 of them. */
const SEEDS = Array.from({ length: Number(process.env.MIRELO_SEEDS ?? 8) }, (_, i) => i + 1)

test.each(SEEDS)(
  'loses no confirmed change when the store or a page crashes or the disk is full (%i)',
  async (seed) => {
    folder = mkdtempSync(join(tmpdir(), 'crashes-'))
    const next = random(seed)
    const below = (count: number) => Math.floor(next() * count)
    const mortal = new MortalStore()
    await mortal.start()
    const main = mortal.client()
    const { fileKey } = await main.workspace.createFile({ name: 'Poster' })
    // Looks up `mortal.store` on each call, so after a kill it writes to the new store.
    const journal = (message: Uint8Array) =>
      mortal.store.documents.journal.appendStoreChange(fileKey, message, { kind: 'remote' })
    // The first four frames lie on the page and each later one in a frame with a lower number, so
    // the tree starts without cycles. For `i` = 4, frame 1:5 gets a parent from 1:1 to 1:4.
    const frames = Array.from({ length: 10 }, (_, i) =>
      layer(`1:${i + 1}`, i < 4 ? '0:1' : `1:${1 + below(i)}`, String.fromCharCode(40 + i), {
        type: 'FRAME',
      }),
    )
    await journal(encodeMessage(messageToStoredForm(documentOf(...frames))))

    let full = false
    const { append } = SegmentWriter.prototype
    vi.spyOn(SegmentWriter.prototype, 'append').mockImplementation(function (this: SegmentWriter, ...parts) {
      if (full) throw Object.assign(new Error('full'), { code: 'ENOSPC' })
      append.apply(this, parts)
    })

    // in every other generation of the store, a page's first attempt to go on editing the file fails
    const unread = new Set<FileStore>()
    const { reattach } = FileStore.prototype
    vi.spyOn(FileStore.prototype, 'reattach').mockImplementation(async function (this: FileStore, ...asked) {
      // Odd generations pass straight through, so the first page can open in generation 1. In
      // generation 2, the first call on a `FileStore` throws and the second one on the same object
      // succeeds.
      if (mortal.generation % 2 === 1 || unread.has(this)) return reattach.apply(this, asked)
      unread.add(this)
      throw new Error('EIO')
    })

    /** Opens the file for editing, as a page on this device does. */
    const openPage = async () => {
      const client = mortal.client()
      const opened = await vi.waitFor(() => client.files.open(fileKey, { mode: 'edit' }), { timeout: 3000 })
      return { ...createSlowTestEditor(client, opened, opened.sessionID), client }
    }
    /** Changes of another person that wait to be sent through the room, one after the other. */
    const outbox: Sent[] = []
    let confirmed = 0
    const send = async () => {
      const [first] = outbox
      const { generation } = mortal
      // Turns call `send` without waiting for it, so a change that is already on its way to this
      // store must not be appended a second time.
      if (!first || first.generation === generation) return
      const again = first.generation !== undefined
      first.generation = generation
      // the previous store may have saved the change just before it was killed
      const kept = again ? await mortal.store.documents.store.storedChangesAfter(fileKey, confirmed) : []
      const taken = kept.find(({ message }) => Buffer.compare(message, first.message) === 0)
      const answer = taken ? { seq: taken.seq, hlc: '' } : await journal(first.message).catch(() => null)
      // The store was killed during the wait, so this answer doesn't count. The change keeps its
      // old number, which makes the next `send` look for it in the new store's files before
      // appending it again.
      if (generation !== mortal.generation) return
      await main.files.flush(fileKey).catch(() => {})
      // Without a number the change counts as unsent, so a later call tries the same store again.
      if (!answer) delete first.generation
      else if (outbox[0] === first) {
        confirmed = answer.seq
        outbox.shift()!.done(answer)
      }
    }
    const colleague = createSlowTestEditor(mortal.client(), await main.files.open(fileKey), 20, {
      watchHeld: () => () => {},
      sendHeld: () => {},
      append: (_, { message }) => new Promise((done) => outbox.push({ message, done })),
    })
    let page = await openPage()
    const act = createRandomTreeEditor(next)
    let folded = false
    for (let turn = 0; turn < 150; turn++) {
      const editor = next() < 0.5 ? page : colleague
      // Of 100 turns, about 15 send, 35 receive, 40 edit, 2 fill or free the disk, 4 ask for a
      // snapshot, 2 kill the store, 1 replaces the page and 1 does nothing.
      const luck = next()
      // Not awaited, so that a kill in a later turn can hit a change halfway through being saved.
      if (luck < 0.15) void send()
      else if (luck < 0.5) editor.receiveChange()
      else if (luck < 0.9) editor.does(act)
      else if (luck < 0.92) full = !full
      else if (luck < 0.96) {
        // take only one snapshot per run, because the store can't restore layers that were deleted two snapshots ago
        if (folded) continue
        folded = true
        if (luck < 0.94) void main.files.createVersion(fileKey, {}).catch(() => {})
        else void page.source.saveSnapshot(page.engine.encodeDocumentKiwi({ derived: true }))
      } else if (luck < 0.98) {
        // The flag outlives the store, so the next one would fail to append as well if it stayed
        // set.
        full = false
        await mortal.kill()
      } else if (luck < 0.99) {
        full = false
        mortal.forget(page.client)
        page = await openPage()
      }
      if (next() < 0.3) await soon()
    }

    full = false
    // Each attempt sends at most one change from the outbox, so a long queue takes several. Both
    // editors must also know the store's last change, because empty queues alone don't show that
    // they have caught up.
    await vi.waitUntil(
      async () => {
        await send()
        page.client.files.sendHeld(fileKey)
        for (const editor of [page, colleague]) while (editor.waitingCount()) editor.receiveChange()
        const head = await mortal.store.documents.store.lastSeqOf(fileKey)
        return (
          outbox.length + page.waitingCount() + colleague.waitingCount() === 0 &&
          [page, colleague].every(
            ({ source }) => !source.saveState().pendingSince && source.knownHeadSeq >= head,
          )
        )
      },
      { timeout: 5000, interval: 2 },
    )
    const stored = readNodeTable(await main.files.open(fileKey))
    expect(findTreeFaults(stored)).toEqual([])
    for (const { engine, source } of [page, colleague]) {
      expect(source.saveState().failed).toBeNull()
      expect(savedNodesOf(engine)).toEqual(new Map(stored.nodes))
    }
    await mortal.end()
  },
  20_000,
)
