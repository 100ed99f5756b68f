import type { WebSocket } from 'ws'
import { COUNTS } from '../../src/shared/cloud/limits.ts'
import type { FromRoom, RoomPeer } from '../../src/shared/cloud/room.ts'
import type { Hello } from './file-sockets.ts'
import type { Room } from './room.ts'
import type { RoomRights, RoomUser } from './room-rights.ts'
import { encodeStoredFrame, type Frame, schemaMessage } from './stored-changes.ts'

const MB = 1024 * 1024
const SECOND_MS = 1000

/**
 * Limits for what a client may send: at most `most` within `time` ms. If it sends more, nothing is read from it until
 * this time is over. No data is lost.
 */
const MESSAGE_LIMITS = {
  bytes: { most: 20 * MB, time: 10 * SECOND_MS },
  presence: { most: COUNTS.presencePerSecond, time: SECOND_MS },
  signal: { most: COUNTS.signalsPerSecond, time: SECOND_MS },
}

/**
 * Which messages are sent to users who may only play the file's prototype. They aren't told who else has the file open,
 * or what others do.
 */
const MESSAGES_FOR_PROTOTYPE_USERS: Readonly<Record<FromRoom['t'], boolean>> = {
  welcome: true,
  schema: true,
  ready: true,
  image: true,
  label: true,
  // Notices are sent to a single user or to the file's editors. So users who may only play the prototype only get
  // notices about their own access.
  notice: true,
  'mp-signal': true,
  error: true,
  policy: false,
  cursor: false,
  'peer-joined': false,
  'peer-left': false,
  presence: false,
  signal: false,
  requests: false,
  review: false,
  comments: false,
  'dev-resources': false,
  'code-connect': false,
  'rest-job': false,
}

/** A client's connection to a room, after it has introduced itself */
export class Session {
  id = 0
  /** Whether the user can only view the file at the moment, because it has too many editors */
  limited = false
  cursorHidden = false
  color = ''
  joinedAt = 0
  presence: unknown
  /** Number of the last change that was sent to the client */
  at = 0
  /** Whether the client gets each change as soon as it is stored. Before, it gets the changes that it has missed. */
  live = false
  /**
   * Number (`n`) of the last received change that the client certainly knows. This is either a change that the client
   * has sent, or a change from before its live updates started. `Room.enqueueChange` uses this number to recognise a
   * change that two clients have sent at the same time.
   */
  upTo = 0
  /** Whether the connection has ended. Nothing more is accepted or sent. */
  ended = false
  /** Whether the client has lost the right to write, so that its unstored changes were discarded */
  refused = false
  /** When the client last sent anything, as `performance.now()` */
  heardAt = performance.now()
  /**
   * Since when too much data has been waiting to be sent to the client, as `performance.now()`; null if it isn't too
   * much
   */
  slowSince: number | null = null
  /** SHA-1 of the schema in which the client expects the next changes. At first, this is the client's own schema. */
  #told: string | null
  readonly #flow = new Map<keyof typeof MESSAGE_LIMITS, { since: number; sum: number }>()

  constructor(
    readonly socket: WebSocket,
    readonly room: Room,
    readonly sitter: RoomUser,
    readonly hello: Hello,
    public judged: RoomRights,
  ) {
    this.#told = hello.schema ?? null
  }

  get role() {
    return this.limited ? 'viewer' : this.judged.role
  }

  /** Whether the user has the file open. Clients also connect in the background, to synchronise their local copy. */
  get hasFileOpen(): boolean {
    return this.presence != null
  }

  get peerInfo(): RoomPeer {
    return {
      sessionID: this.id,
      client: this.hello.client,
      userId: this.sitter.userId,
      name: this.sitter.name,
      color: this.color,
      role: this.role,
      ...(this.presence !== undefined && !this.cursorHidden && { presence: this.presence }),
    }
  }

  say(message: FromRoom): void {
    if (this.canReceive(message)) this.sendText(JSON.stringify(message))
  }

  canReceive({ t }: FromRoom): boolean {
    return !this.judged.prototypeOnly || MESSAGES_FOR_PROTOTYPE_USERS[t]
  }

  /** Sends a text message. If many clients get the same one, pass it as a buffer, so that it is encoded only once. */
  sendText(text: string | Buffer): void {
    this.socket.send(text, { binary: false }, ignoreSendErrors)
  }

  /** Sends a change. `bytes` is the encoded message, which is created once for all clients. */
  sendFrame(frame: Frame, bytes = encodeStoredFrame(frame)): void {
    if (frame.schema_sha1 && frame.schema_sha1 !== this.#told) {
      this.#told = frame.schema_sha1
      this.sendText(schemaMessage(frame.schema_sha1))
    }
    this.at = frame.seq
    this.socket.send(bytes, ignoreSendErrors)
  }

  /** Resolves when everything that was sent has left the process, or when the connection has ended. */
  drained(): Promise<void> {
    return new Promise((done) => this.socket.ping(undefined, undefined, () => done()))
  }

  disconnect(closeCode: number): void {
    this.ended = true
    this.live = false
    this.socket.close(closeCode)
  }

  /** Counts what the client sends. If it is too much, stops reading for a while. */
  countAndThrottle(kind: keyof typeof MESSAGE_LIMITS, amount: number): void {
    const { most, time } = MESSAGE_LIMITS[kind]
    const now = performance.now()
    const before = this.#flow.get(kind)
    const span = before && now - before.since < time ? before : { since: now, sum: 0 }
    this.#flow.set(kind, span)
    span.sum += amount
    if (span.sum < most || this.socket.isPaused) return
    this.socket.pause()
    setTimeout(() => this.socket.resume(), span.since + time - now).unref()
  }
}

/** Ignores errors while sending, because a separate event reports closed connections. */
const ignoreSendErrors = () => {}
