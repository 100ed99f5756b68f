// Compares the speed of the store with that of an SQLite database, with the same changes and the same document.
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import type { StoreClient } from '../../src/shared/store/index.ts'
import { LocalStore } from '../../src/store/root.ts'
import { newFileKey, newFileRecord } from '../../src/store/workspace/rules.ts'
import { generateDocument } from '../generate-document.ts'
import { TABLES } from './_sqlite-tables.ts'
import { StoreHost } from './_store-process.ts'

/**
 * Paths of the two bundled store programs. `Side` and `Pair` take their keys from here, so a
 * further entry must be added to `SIDES` too.
 */
export interface StoreEntryFiles {
  ours: string
  peer: string
}

/**
 * Sorts the given array in place. With an even count it returns the upper of the two middle
 * values: of 1, 2, 3 and 4 it returns 3.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!

/** Returns the change that is saved sixty times a second during a drag: new positions of two layers. */
function encodeDragMessage(step: number): Uint8Array {
  // Step 10 moves both layers to x 10 and y 5, so each step gives a different message.
  const moved = [1, 2].map(
    (localID): NodeChange => ({
      guid: { sessionID: 1048577, localID },
      transform: { m00: 1, m01: 0, m02: step, m10: 0, m11: 1, m12: step / 2 },
    }),
  )
  return encodeMessage({ type: 'NODE_CHANGES', sessionID: 1048577, ackID: 0, nodeChanges: moved })
}

type Side = keyof StoreEntryFiles
const SIDES: readonly Side[] = ['ours', 'peer']
type Pair = Record<Side, number>

interface StoreConnection {
  append(): Promise<unknown>
  stop(): Promise<void>
}

/**
 * Starts one store in a folder of its own and opens a file through a separate connection, so that
 * every append crosses the process boundary on both sides.
 */
async function startAndConnectStore(
  side: Side,
  entries: StoreEntryFiles,
  folder: string,
): Promise<StoreConnection> {
  const dir = join(folder, `append-${side}`)
  mkdirSync(dir)
  const host = new StoreHost(entries[side], dir)
  await host.start()
  const client: StoreClient = host.connectClient()
  // The SQLite store has no workspace to create a file in, but it opens any key as an empty file.
  const fileKey = side === 'ours' ? (await client.workspace.createFile({})).fileKey : newFileKey()
  const { sessionID } = await client.files.open(fileKey, { mode: 'edit' })
  let batchSeq = 0
  return {
    // Doesn't use `this`, so `compareAppends` can pass it on as a bare function. The number must
    // rise with each call, also when earlier calls are still waiting.
    append() {
      batchSeq++
      return client.files.append(fileKey, {
        sessionID,
        batchSeq,
        kind: 'edit',
        message: encodeDragMessage(batchSeq),
      })
    },
    stop: () => host.stop(),
  }
}

/**
 * Compares how long our store and the SQLite store take to save a change, in µs. They take turns, so that a busy
 * machine slows down both.
 */
export async function compareAppends(
  entries: StoreEntryFiles,
  folder: string,
): Promise<{ burst: Pair; single: Pair }> {
  const lines = {
    ours: await startAndConnectStore('ours', entries, folder),
    peer: await startAndConnectStore('peer', entries, folder),
  }
  const time = async (run: () => Promise<unknown>) => {
    const start = performance.now()
    await run()
    // `performance.now` counts in ms, so this gives µs.
    return (performance.now() - start) * 1000
  }
  // The first `warmUp` rounds run like the others, but their times are dropped.
  const compare = async (rounds: number, warmUp: number, batches: number): Promise<Pair> => {
    const times: Record<Side, number[]> = { ours: [], peer: [] }
    for (let round = 0; round < rounds + warmUp; round++) {
      // The order changes with each round, so neither side always runs just after the other.
      for (const side of round % 2 ? SIDES : SIDES.toReversed()) {
        // All batches are sent before the first answer is awaited. If 200 batches take 4,000 µs
        // together, the round counts as 20 µs for each.
        const spent = await time(() => Promise.all(Array.from({ length: batches }, lines[side].append)))
        if (round >= warmUp) times[side].push(spent / batches)
      }
    }
    return { ours: median(times.ours), peer: median(times.peer) }
  }
  // One change at a time shows the delay of a single save, and 200 at once show the throughput.
  const single = await compare(8000, 4000, 1)
  const burst = await compare(100, 20, 200)
  for (const side of SIDES) await lines[side].stop()
  return { burst, single }
}

const DOCUMENTS = 24

/**
 * Compares how long both stores take to open a document with many layers and a long journal, in ms. Each run opens
 * another copy of the document, so that the store hasn't read it before.
 */
export async function compareOpening(
  entries: StoreEntryFiles,
  folder: string,
): Promise<Pair & { documentBytes: number }> {
  const message = generateDocument({ layers: 50_000 })
  const layers = message.nodeChanges!.filter((node) => node.transform).slice(0, 1000)
  // Frame `i` moves layer `i % 1000`, so with 1,000 layers each one is moved ten times and only
  // its last position counts.
  const frames = Array.from({ length: 10_000 }, (_, i) => {
    const { guid, transform } = layers[i % layers.length]!
    const moved: NodeChange = { guid, transform: { ...transform!, m02: i } }
    return encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges: [moved] })
  })
  const encoded = encodeMessage(message)
  const keys = Array.from({ length: DOCUMENTS }, newFileKey)

  const ours = join(folder, 'open-ours')
  const store = await LocalStore.open({ workspaceDir: ours, gcDelayMs: null, log: () => {} })
  const [first, ...copies] = keys as [string, ...string[]]
  const { files } = store.api({})
  await store.documents.files.create(first, message)
  await store.ws.addFile(newFileRecord(first, 'Large', null, Date.now()))
  const { sessionID } = await files.open(first, { mode: 'edit' })
  // These changes go through the store's own `append`, so that its journal on disk has the form it
  // has in use.
  for (const [i, frame] of frames.entries()) {
    await files.append(first, { sessionID, batchSeq: i + 1, kind: 'edit', message: frame })
  }
  // The store must have finished writing before its files are copied.
  await store.shutdown()
  for (const key of copies) {
    cpSync(join(ours, 'files', first), join(ours, 'files', key), { recursive: true })
    // The copied folder needs a record with its own key instead of the key of the first document.
    writeFileSync(
      join(ours, 'files', key, 'meta.json'),
      JSON.stringify(newFileRecord(key, 'Copy', null, Date.now())),
    )
  }

  const peer = join(folder, 'open-peer')
  mkdirSync(peer)
  const database = new Database(join(peer, 'store.sqlite'))
  database.pragma('journal_mode = WAL')
  database.exec(TABLES)
  // The five parameters are file, number, session, batch and message. The time columns get fixed
  // values, because opening a file doesn't read them.
  const insert = database.prepare("insert into frames values (?, ?, ?, ?, 'edit', '', 0, ?)")
  // One transaction for all 240,000 rows. Otherwise each insert would be a commit of its own.
  database.transaction(() => {
    for (const key of keys) {
      // The snapshot has number 0 and the frames run from 1 to 10,000, so they follow it without a
      // gap.
      database.prepare('insert into snapshots values (?, 0, ?)').run(key, encoded)
      for (const [i, frame] of frames.entries()) insert.run(key, i + 1, sessionID, i + 1, frame)
    }
  })()
  database.close()

  const hosts = { ours: new StoreHost(entries.ours, ours), peer: new StoreHost(entries.peer, peer) }
  const times: Record<Side, number[]> = { ours: [], peer: [] }
  const clients = {} as Record<Side, StoreClient>
  for (const side of SIDES) {
    await hosts[side].start()
    clients[side] = hosts[side].connectClient()
    // Waits for a first answer, so that the time to connect doesn't count towards the first
    // document.
    await clients[side].cloud.status()
  }
  for (const [i, key] of keys.entries()) {
    for (const side of i % 2 ? SIDES : SIDES.toReversed()) {
      const start = performance.now()
      const opened = await clients[side].files.open(key)
      times[side].push(performance.now() - start)
      // A store that returned only part of the document would look faster, so both lengths must
      // match what was written.
      if (opened.journal.length !== frames.length || opened.snapshot.length !== encoded.length) {
        throw new Error(`${side}: the document didn't come back whole`)
      }
    }
  }
  for (const side of SIDES) await hosts[side].stop()
  return { ours: median(times.ours), peer: median(times.peer), documentBytes: encoded.length }
}
