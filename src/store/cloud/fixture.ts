import {
  decodeClientChange,
  encodeServerChange,
  type ServerChange,
  type ToRoom,
} from '../../shared/cloud/room.ts'
import { NodeTable, newDocumentMessage } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage, type Message } from '../../shared/schema/index.ts'
import { messagesOf } from '../batches.ts'
import { findMissedEntries, type MergeEntry, type ReadDocumentWithout } from '../live/merge.ts'
import { SerialQueue } from '../serial-queue.ts'
import type { LinkEnd, LinkHost, SocketEvents } from './link-host.ts'
import type { LinkRecord } from './link-record.ts'
import { RoomLink } from './room-link.ts'

/** The data of a shared file on a simulated device's disk. It survives a restart of the program. */
export interface Disk {
  record: LinkRecord
  /**
   * The file's changes, oldest first. `isOwn` marks those made on this device, and `sessionID` is 0 unless a page made
   * them.
   */
  journal: {
    seq: number
    isOwn: boolean
    message: Uint8Array
    batchSeq: number
    label?: string
    sessionID?: number
  }[]
  table: NodeTable
}

export const newDisk = (roomKey: string, copyId: string): Disk => ({
  record: { key: roomKey, copy: copyId, since: 0, acked: 0, role: 'editor', texts: {} },
  journal: [],
  table: NodeTable.fromMessage(newDocumentMessage()),
})

type Outside = Pick<LinkHost, 'address' | 'connect' | 'time'> & Partial<LinkHost>

/**
 * Opens a shared file on a simulated device, with the file's journal in memory. Scripts outside the repository that
 * simulate users also call this function, with `editLate`, `link.start`, `link.stop`, `link.rehello` and
 * `link.pendingCount`. These names must stay.
 */
export function openCopy(disk: Disk, hostOptions: Outside) {
  const line = new SerialQueue()
  const ends: LinkEnd[] = []
  const add = (isOwn: boolean, message: Uint8Array, batchSeq = 0, sessionID = 0, label = '') => {
    const seq = disk.journal.length + 1
    disk.journal.push({ seq, isOwn, message, batchSeq, sessionID, label })
    disk.table.apply(decodeMessage(message))
    if (isOwn) link.queueLocalChange(seq, message, undefined, sessionID !== 0)
  }
  const readDocumentWithout: ReadDocumentWithout = async (without) =>
    messagesOf(encodeMessage(newDocumentMessage()), disk.journal, without)
  const addAll = (entries: readonly MergeEntry[]) => {
    for (const { kind, message, batchSeq, label } of entries)
      add(kind === 'merge', message, batchSeq, 0, label)
  }
  const link: RoomLink = new RoomLink({
    record: disk.record,
    save: async () => {},
    log: () => {},
    client: disk.record.copy.slice(0, 8),
    uploadSchema: async () => undefined,
    schemaConverter: async () => (message) => message,
    readJournalTail: (after) =>
      line.run(() => {
        const entries = disk.journal.filter(({ seq }) => seq > after)
        const last = entries.findLast(({ batchSeq }) => batchSeq > 0)
        const own = entries.filter(({ isOwn }) => isOwn)
        return { own, lastReceivedSeq: last?.batchSeq ?? 0, ...(last?.label && { mark: last.label }) }
      }),
    addToJournal: (make) =>
      line.run(async () => {
        addAll(await make(readDocumentWithout))
        return disk.journal.length
      }),
    checkAccess: async () => false,
    changed() {},
    onMessage() {},
    onEnd: (end) => ends.push(end),
    ...hostOptions,
  })
  const edit = (...changes: (Message | (() => Message))[]) =>
    line.run(() => {
      for (const each of changes) add(true, encodeMessage(typeof each === 'function' ? each() : each), 0, 1)
    })
  /** Adds a change from a page that had only received the journal up to the entry `seen`. */
  const editLate = (seen: number, change: Message) =>
    line.run(async () => {
      const message = encodeMessage(change)
      add(true, message, 0, 1)
      const late = { seq: disk.journal.length, seen, sessionID: 1, message }
      const frames = disk.journal.map((each) => ({ sessionID: 0, ...each }))
      addAll(
        await link.correctionsForLateChange(
          late,
          async () => findMissedEntries(late, frames),
          readDocumentWithout,
        ),
      )
    })
  return { disk, link, ends, edit, editLate }
}

/**
 * A connection whose messages wait in two queues until the test delivers them: `up` to the room, `down` to the client.
 */
export interface QueuedConnection {
  events: SocketEvents
  up: (string | Uint8Array)[]
  down: (string | Uint8Array)[]
  sessionID: number
}

/**
 * A simulated room, the live session of a shared file at the service. It numbers all changes and sends them to all
 * clients.
 */
export class Room {
  readonly frames: ServerChange[] = []
  readonly roads = new Set<QueuedConnection>()
  #sessions = 0

  hear(connection: QueuedConnection, data: string | Uint8Array) {
    if (typeof data !== 'string') {
      const { batch, message } = decodeClientChange(data)!
      const { sessionID } = connection
      const frame = { seq: this.frames.length + 1, sessionID, batch, message: message.slice() }
      this.frames.push(frame)
      for (const { down } of this.roads) down.push(encodeServerChange(frame))
    } else if (data !== 'ping') {
      const { since } = JSON.parse(data) as ToRoom & { t: 'hello' }
      connection.sessionID = ++this.#sessions
      const welcome = {
        t: 'welcome',
        sessionID: connection.sessionID,
        role: 'editor',
        peers: [],
        snapshotSeq: 0,
      }
      const missed = this.frames.filter(({ seq }) => seq > since).map(encodeServerChange)
      connection.down.push(JSON.stringify(welcome), ...missed, JSON.stringify({ t: 'ready' }))
      this.roads.add(connection)
    }
  }
}

/** Returns a function that gives random numbers from 0 to 1, the same ones for the same seed. */
export function seeded(seed: number) {
  let state = seed * 0x9e3779b9
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let t = Math.imul(state ^ (state >>> 15), 1 | state)
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296
  }
}

/** A clock that only advances when the test calls `pass`. */
export class SlowTime {
  #now = 0
  #timers: { at: number; run: () => void }[] = []

  now = () => this.#now

  after = (ms: number, run: () => void) => {
    const timer = { at: this.#now + ms, run }
    this.#timers.push(timer)
    return () => {
      this.#timers = this.#timers.filter((each) => each !== timer)
    }
  }

  async pass(ms: number): Promise<void> {
    const end = this.#now + ms
    for (;;) {
      await nextTurn()
      const [next] = this.#timers.filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)
      if (!next) break
      this.#timers = this.#timers.filter((each) => each !== next)
      this.#now = next.at
      next.run()
    }
    this.#now = end
  }
}

/** Waits for everything that needs no timer, such as pending promises. */
export const nextTurn = () => new Promise<void>((done) => setTimeout(done))

/** The service's end of a connection. A test reads in `heard` what the client sent, and responds with `respond`. */
export class RecordedConnection {
  readonly heard: (string | Uint8Array)[] = []
  closed: string | null = null

  constructor(readonly events: SocketEvents) {}

  respond(message: object): void {
    this.events.message(JSON.stringify(message))
  }
}
