import { createHash } from 'node:crypto'
import { WebSocket } from 'ws'
import {
  CLOSE,
  decodeServerChange,
  encodeClientChange,
  type FromRoom,
  HEARTBEAT_TEXT,
  PROTOCOL_VERSION,
} from '../../src/shared/cloud/room.ts'
import {
  type ChangedFieldsByLayer,
  collectChangedFields,
  NodeTable,
  reapplyPendingToRecreatedLayers,
  removePendingFields,
} from '../../src/shared/document/index.ts'
import { decodeMessage, encodeMessage, type Message } from '../../src/shared/schema/index.ts'
import { randomCharacters } from '../secrets.ts'

/**
 * A change of this client that the service hasn't acknowledged yet. Large changes are split into several with the same
 * `batch`.
 */
interface PendingChange {
  batch: number
  message: Uint8Array
  at: number
}

/** If the client receives nothing from the service for this time in ms, it disconnects and connects again. */
const SILENCE_TIMEOUT_MS = 10_000

/**
 * The data that a simulated client has on disk, and keeps when the application is killed: its local copy of a shared
 * file, and the changes that it must still send
 */
export interface StoredClientState {
  copy: string
  table: NodeTable
  since: number
  batches: number
  /**
   * IDs that the service has given to this client's connections. If a received change has one of these IDs, the service
   * acknowledges a change that this client has sent.
   */
  sessions: Set<number>
  waiting: PendingChange[]
  /** Identifiers of all changes that this client has ever made, in order */
  made: string[]
}

export const createStoredClientState = (document: Message, lastSeq = 0): StoredClientState => ({
  copy: randomCharacters(24),
  table: NodeTable.fromMessage(document),
  since: lastSeq,
  batches: 0,
  sessions: new Set(),
  waiting: [],
  made: [],
})

/** Returns an identifier of a change, made of its number and a hash of its content. */
export const changeFingerprint = (batch: number, message: Uint8Array): string =>
  `${batch} ${createHash('sha1').update(message).digest('hex')}`

/**
 * Simulates the application's connection to a shared file. Changes of this client apply at once, and take precedence
 * over other clients' changes until the service has acknowledged them.
 */
export class SimulatedClient {
  ready = false
  /** Errors that a correct service never causes, such as changes in the wrong order */
  readonly problems: string[] = []
  /** How long each change took to be acknowledged, in ms */
  readonly echoes: number[] = []
  readonly said: FromRoom[] = []
  readonly closes: number[] = []
  #socket: WebSocket | null = null
  #stopped = false
  #heardAt = 0
  #touched: ChangedFieldsByLayer | null = null
  readonly #watch: NodeJS.Timeout

  constructor(
    readonly disk: StoredClientState,
    readonly address: () => string,
  ) {
    this.#connect()
    this.#watch = setInterval(() => {
      const silent = performance.now() - this.#heardAt > SILENCE_TIMEOUT_MS
      if (silent && this.#socket?.readyState === WebSocket.OPEN) this.dropConnection()
      else if (this.ready) this.#socket?.send(HEARTBEAT_TEXT)
    }, 1000)
  }

  #connect() {
    if (this.#stopped) return
    const socket = new WebSocket(this.address(), { perMessageDeflate: false })
    this.#socket = socket
    this.#heardAt = performance.now()
    const { since, copy } = this.disk
    socket.on('open', () =>
      socket.send(JSON.stringify({ t: 'hello', v: PROTOCOL_VERSION, since, client: copy.slice(0, 8), copy })),
    )
    socket.on('message', (data: Buffer, isBinary) => {
      if (this.#socket !== socket) return
      this.#heardAt = performance.now()
      if (isBinary) this.#take(data)
      else if (data[0] === 123) this.#hear(JSON.parse(String(data)))
    })
    socket.on('error', () => {})
    socket.on('close', (code) => this.#lost(socket, code, 20 + Math.random() * 60))
  }

  #lost(socket: WebSocket, code: number, pause: number) {
    if (this.#socket !== socket) return
    this.#socket = null
    this.ready = false
    this.closes.push(code)
    if (code !== CLOSE.unshared && code !== CLOSE.tooOld) setTimeout(() => this.#connect(), pause)
  }

  #hear(message: FromRoom) {
    this.said.push(message)
    if (message.t === 'welcome') this.disk.sessions.add(message.sessionID)
    if (message.t !== 'ready') return
    this.ready = true
    for (const own of this.disk.waiting) this.#send(own)
  }

  #send({ batch, message }: PendingChange) {
    this.#socket?.send(encodeClientChange({ batch, message }), () => {})
  }

  #take(data: Buffer) {
    const { disk } = this
    const change = decodeServerChange(data)
    if (!change) return this.problems.push('not a frame')
    if (change.seq !== disk.since + 1) this.problems.push(`${change.seq} follows ${disk.since}`)
    disk.since = change.seq
    if (disk.sessions.has(change.sessionID)) {
      const own = disk.waiting.shift()
      this.#touched = null
      if (
        !own ||
        changeFingerprint(own.batch, own.message) !== changeFingerprint(change.batch, change.message)
      )
        this.problems.push(`${change.seq} brings back what wasn't waiting`)
      else this.echoes.push(performance.now() - own.at)
      return
    }
    this.#touched ??= disk.waiting.reduce(
      (touched, { message }) => collectChangedFields(decodeMessage(message), touched),
      new Map() as ChangedFieldsByLayer,
    )
    const left = removePendingFields(change.message, this.#touched)
    if (!left) return
    const waiting = disk.waiting.map(({ message }) => message)
    disk.table.apply(decodeMessage(reapplyPendingToRecreatedLayers(left, this.#touched, () => waiting)))
  }

  /** Makes a change as if a user did. A large change is split into several `parts`. */
  edit(...parts: Message[]): void {
    const { disk } = this
    const batch = ++disk.batches
    for (const part of parts) {
      const own = { batch, message: encodeMessage(part), at: performance.now() }
      disk.table.apply(decodeMessage(own.message))
      disk.waiting.push(own)
      disk.made.push(changeFingerprint(batch, own.message))
      if (this.#touched) collectChangedFields(part, this.#touched)
      if (this.ready) this.#send(own)
    }
  }

  say(message: object): void {
    this.#socket?.send(JSON.stringify(message), () => {})
  }

  /**
   * Cuts the connection without telling the service, and connects again after `reconnectDelayMs` ms. Data that was sent
   * before may still arrive.
   */
  dropConnection(reconnectDelayMs = 20): void {
    const socket = this.#socket
    if (!socket) return
    this.#lost(socket, 1006, reconnectDelayMs)
    socket.terminate()
  }

  /** Ends the simulated application. `disk` stays, so another `SimulatedClient` can continue with it. */
  stop(): void {
    this.#stopped = true
    clearInterval(this.#watch)
    this.dropConnection()
  }
}
