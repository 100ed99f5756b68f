import { Room } from '../../cloud/rooms/room.ts'
import type { Session } from '../../cloud/rooms/room-session.ts'
import { type TestEngine, testEngine } from '../../engine/fixture.ts'
import {
  decodeClientChange,
  encodeServerChange,
  frameFingerprint,
  HEARTBEAT_REPLY,
  HEARTBEAT_TEXT,
  type ServerChange,
} from '../../src/shared/cloud/room.ts'
import { NodeTable, newDocumentMessage } from '../../src/shared/document/index.ts'
import { decodeMessage, encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import {
  type Disk,
  newDisk,
  openCopy,
  type QueuedConnection,
  SlowTime,
} from '../../src/store/cloud/fixture.ts'
import type { LinkRecord } from '../../src/store/cloud/link-record.ts'

/** Lets all pending promise callbacks run, without waiting for timers. */
export const settlePromises = () => new Promise<void>((done) => setImmediate(done))

interface Connection extends QueuedConnection {
  isOwners: boolean
  session: Session
}

const newRoom = () => new Room('', 0, 0, { next: 1, end: Number.POSITIVE_INFINITY })

/**
 * The cloud service's live session of one file. It can be reset to an earlier state, as when the service restores a
 * backup.
 */
export class SimulatedService {
  frames: ServerChange[] = []
  readonly #lines = new Set<Connection>()
  #room = newRoom()
  /** Number of sessions so far. Keeps increasing when a backup is restored, so that no session id is used twice. */
  #sessions = 0

  connect(events: QueuedConnection['events'], isOwners: boolean): Connection {
    return { isOwners, events, up: [], down: [], sessionID: 0, session: { hello: {}, upTo: 0 } as Session }
  }

  disconnect(line: Connection) {
    this.#lines.delete(line)
  }

  receive(connection: Connection, data: string | Uint8Array) {
    if (typeof data === 'string') {
      if (data === HEARTBEAT_TEXT) connection.down.push(HEARTBEAT_REPLY)
      else this.#welcome(connection, JSON.parse(data).since)
      return
    }
    const { batch, message } = decodeClientChange(data)!
    this.#room.enqueueChange(connection.session, batch, message.slice())
    for (const { from, ...change } of this.#room.waiting.splice(0)) {
      const frame = { seq: this.frames.length + 1, sessionID: from.id, ...change }
      this.frames.push(frame)
      for (const { down } of this.#lines) down.push(encodeServerChange(frame))
    }
  }

  #welcome(line: Connection, since: number) {
    const last = this.frames[since - 1]
    if (since > this.frames.length) {
      line.down.push(JSON.stringify({ t: 'error', code: 'parted', message: '' }))
      return
    }
    line.sessionID = line.session.id = ++this.#sessions
    const owner = { sessionID: 0, client: '', role: 'owner' }
    const [role, peers] = line.isOwners ? ['owner', []] : ['editor', [owner]]
    const welcome = { t: 'welcome', sessionID: line.sessionID, role, peers, snapshotSeq: 0 }
    const missed = this.frames.filter(({ seq }) => seq > since).map(encodeServerChange)
    const label = { name: '', trashedAt: null }
    line.down.push(
      JSON.stringify({ ...welcome, label, ...(last && { last: frameFingerprint(last) }) }),
      ...missed,
      JSON.stringify({ t: 'ready' }),
    )
    this.#room.startLiveUpdates(line.session)
    this.#lines.add(line)
  }

  /** Restores earlier changes and drops all connections, so that every device has to connect again. */
  restoreBackup(changes: readonly ServerChange[]) {
    this.frames = [...changes]
    this.#room = newRoom()
    for (const line of this.#lines) line.up.length = line.down.length = 0
    this.#lines.clear()
  }

  buildNodeTable(initialDocument: Uint8Array): NodeTable {
    const table = NodeTable.fromMessage(decodeMessage(initialDocument))
    for (const { message } of this.frames) table.apply(decodeMessage(message))
    return table
  }
}

/**
 * The part of a device's data folder that belongs to the file: its journal of changes and the record of its link to the
 * service.
 */
export interface DeviceFolder {
  journal: Disk['journal']
  record: LinkRecord
}

let copies = 0
const newCopyId = () => String(++copies).padStart(24, '0')

/** A simulated device with a local copy of the file and an editor that shows it. */
export class SimulatedDevice {
  engine!: TestEngine
  disk!: Disk
  isAway = false
  /**
   * Local copies of the file that could no longer be synchronised. The device kept each one and downloaded the file
   * again.
   */
  readonly kept: NodeTable[] = []
  #time!: SlowTime
  #copy!: ReturnType<typeof openCopy>
  #line: Connection | null = null
  #saved!: LinkRecord
  #seen = 0
  #isEnding = false

  constructor(
    readonly service: SimulatedService,
    readonly start: Uint8Array,
    /** Returns the session id for the next editor, which becomes part of the ids of layers created in it. */
    readonly nextPage: () => number,
    readonly isOwners: boolean,
    folder?: DeviceFolder,
  ) {
    this.startWithFolder(folder ?? this.#downloadFile())
  }

  /** Returns the folder of a newly downloaded copy, which receives all later changes from the service. */
  #downloadFile(): DeviceFolder {
    const { journal, record } = newDisk('file-1234567890', newCopyId())
    journal.push({ seq: 1, isOwn: false, message: this.start, batchSeq: 0 })
    return { journal, record: { ...record, acked: 1 } }
  }

  /** The folder as it was last saved to disk. Its record may be older than the one in memory. */
  get folder(): DeviceFolder {
    return { journal: [...this.disk.journal], record: structuredClone(this.#saved) }
  }

  /**
   * Starts the application with a folder. `isRestoredBackup`: the folder was restored from a backup, so it gets the id
   * of a new copy.
   */
  startWithFolder({ journal, record }: DeviceFolder, isRestoredBackup = false) {
    this.#copy?.link.stop()
    this.#line = null
    const table = NodeTable.fromMessage(newDocumentMessage())
    for (const { message } of journal) table.apply(decodeMessage(message))
    const disk: Disk = { record: structuredClone(record), journal: [...journal], table }
    if (isRestoredBackup) disk.record.copy = newCopyId()
    this.disk = disk
    this.#saved = structuredClone(disk.record)
    this.#isEnding = false
    const connect = (_: string, events: QueuedConnection['events']) => {
      const line = this.service.connect(events, this.isOwners)
      this.#line = line
      queueMicrotask(() => events.open())
      return {
        send: (data: string | Uint8Array) => void line.up.push(data),
        close: () => this.service.disconnect(line),
      }
    }
    this.#time = new SlowTime()
    this.#copy = openCopy(disk, {
      time: this.#time,
      address: () => 'ws://room',
      connect,
      save: async (isUrgent) => {
        if (isUrgent && disk === this.disk) this.saveLinkRecord()
      },
      onEnd: ({ why }) => {
        if (why !== 'parted' && why !== 'too-old') throw new Error(`the link ended: ${why}`)
        this.#isEnding = true
      },
    })
    this.#copy.link.start()
    this.engine = testEngine(undefined, this.nextPage())
    this.engine.loadKiwi(encodeMessage(table.toMessage()))
    this.engine.events()
    this.#seen = journal.length
  }

  saveLinkRecord() {
    this.#saved = structuredClone(this.disk.record)
  }

  async reconnect() {
    this.isAway = false
    this.#copy.link.rehello()
    await settlePromises()
  }

  /** Advances the simulated clock by 12 seconds without delivering messages. */
  async waitWithoutMessages() {
    await this.#time.pass(12_000)
    await settlePromises()
  }

  close() {
    this.#copy.link.stop()
  }

  /** Delivers the next message: from the device to the service ("up") or from the service to the device ("down"). */
  async deliverNextMessage(direction: 'up' | 'down') {
    const line = this.#line
    const message = this.isAway ? undefined : line?.[direction].shift()
    if (message !== undefined && direction === 'up') this.service.receive(line!, message)
    else if (message !== undefined) line!.events.message(message)
    await settlePromises()
  }

  /**
   * Writes the editor's changes to the journal and applies new changes from the journal to the editor. Returns the
   * editor's changes.
   */
  async syncEditorWithJournal(): Promise<NodeChange[]> {
    const changes: NodeChange[] = []
    for (;;) {
      const { engine, disk } = this
      for (const event of engine.events()) {
        if (event.type !== 'DOCUMENT_CHANGED') continue
        const message = decodeMessage(event.bytes)
        changes.push(...(message.nodeChanges ?? []))
        await this.#copy.editLate(this.#seen, message)
      }
      const missed = disk.journal.slice(this.#seen)
      if (missed.length === 0) break
      // Skip the editor's own changes, which have the session id 1.
      for (const { message, sessionID } of missed)
        if (sessionID !== 1) engine.applyChangesKiwi(message, 'peer')
      this.#seen = disk.journal.length
    }
    if (this.#isEnding) {
      this.kept.push(this.disk.table)
      this.startWithFolder(this.#downloadFile())
      await settlePromises()
    }
    return changes
  }

  get isBusy(): boolean {
    const { up, down } = this.#line ?? { up: [], down: [] }
    return this.#isEnding || this.#copy.link.pendingCount + up.length + down.length > 0
  }
}
