import type { WebSocket } from 'ws'
import { COUNTS } from '../../src/shared/cloud/limits.ts'
import type { FromRoom, RoomPeer } from '../../src/shared/cloud/room.ts'
import type { Hello } from './door.ts'
import { downFrame, type Frame, schemaText } from './frames.ts'
import type { Judgement, Sitter } from './judge.ts'
import type { Room } from './room.ts'

const MB = 1024 * 1024
const SECOND = 1000

/** What a socket may send in a time, in ms. Whoever is faster isn't read until it is over, and loses nothing. */
const FLOW = {
  bytes: { most: 20 * MB, time: 10 * SECOND },
  presence: { most: COUNTS.presencePerSecond, time: SECOND },
  signal: { most: COUNTS.signalsPerSecond, time: SECOND },
}

/** What people hear who may only play the file's prototype: nothing of who else is there, or of what they do. */
const FOR_PLAYERS: Readonly<Record<FromRoom['t'], boolean>> = {
  welcome: true,
  schema: true,
  ready: true,
  image: true,
  label: true,
  // to one person, by name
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

/** One socket in a room, from its hello on. */
export class Session {
  id = 0
  /** What it was told it is, unless it is one editor too many. */
  limited = false
  cursorHidden = false
  color = ''
  joinedAt = 0
  presence: unknown
  /** The last frame it was sent. */
  at = 0
  /** Gets each frame as it is stored. Before, it catches up. */
  live = false
  /** The room's last change that it can't send any more without knowing of it: it had heard that one, or sent it itself. */
  upTo = 0
  /** Takes and gets nothing more. */
  ended = false
  /** Lost the right to what it sent before. */
  refused = false
  /** When something was heard from it, by a clock that only runs on. */
  heardAt = performance.now()
  /** Since when too much is on its way to it. */
  slowSince: number | null = null
  /** The schema of the frames it was sent last; at first it expects its own. */
  #told: string | null
  readonly #flow = new Map<keyof typeof FLOW, { since: number; sum: number }>()

  constructor(
    readonly socket: WebSocket,
    readonly room: Room,
    readonly sitter: Sitter,
    readonly hello: Hello,
    public judged: Judgement,
  ) {
    this.#told = hello.schema ?? null
  }

  get role() {
    return this.limited ? 'viewer' : this.judged.role
  }

  /** Computers also keep their copies in step while nobody has the file open. */
  get looks(): boolean {
    return this.presence != null
  }

  get peer(): RoomPeer {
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
    if (this.mayHear(message)) this.sendText(JSON.stringify(message))
  }

  mayHear({ t }: FromRoom): boolean {
    return !this.judged.prototypeOnly || FOR_PLAYERS[t]
  }

  /** A buffer holds a text that many get. */
  sendText(text: string | Buffer): void {
    this.socket.send(text, { binary: false }, ignore)
  }

  /** `bytes` is the frame as it is sent, made once for all. */
  sendFrame(frame: Frame, bytes = downFrame(frame)): void {
    if (frame.schema_sha1 && frame.schema_sha1 !== this.#told) {
      this.#told = frame.schema_sha1
      this.sendText(schemaText(frame.schema_sha1))
    }
    this.at = frame.seq
    this.socket.send(bytes, ignore)
  }

  /** Resolves when all that was sent has left, or can't any more. */
  drained(): Promise<void> {
    return new Promise((done) => this.socket.ping(undefined, undefined, () => done()))
  }

  end(code: number): void {
    this.ended = true
    this.live = false
    this.socket.close(code)
  }

  /** Counts what came in, and stops reading for a while where it is too much. */
  count(kind: keyof typeof FLOW, amount: number): void {
    const { most, time } = FLOW[kind]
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

/** A socket that closes meanwhile says so by its own event. */
const ignore = () => {}
