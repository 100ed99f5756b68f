import { COUNTS } from '../../src/shared/cloud/limits.ts'
import { CLOSE, type FromRoom, frameMark } from '../../src/shared/cloud/room.ts'
import { downFrame, type Frame } from './frames.ts'
import { Presence } from './presence.ts'
import type { Session } from './session.ts'

/** A change that was read and waits for the next commit. */
export interface Change {
  /** Counts what the room read. */
  n: number
  from: Session
  batch: number
  message: Uint8Array
}

/** So many changes back a room knows what it read. */
const REMEMBERED = 1000

/** Told apart on light and dark pages; a room gives each session the one that is used least. */
const COLORS = [
  '#e5484d',
  '#0c8ce9',
  '#14a44d',
  '#8e4ec6',
  '#f76b15',
  '#0d9488',
  '#d6409f',
  '#3e63dd',
  '#b58105',
  '#2b9a66',
  '#a15c3e',
  '#6e56cf',
].slice(0, COUNTS.peerColors)

/** One file's line of changes and the people at it, as long as this process owns them. */
export class Room {
  /** Those who were welcomed. */
  readonly sessions = new Set<Session>()
  /** By the local copy they belong to: a newer session of a copy replaces its older one. */
  readonly copies = new Map<string, Session>()
  readonly presence = new Presence(this)
  waiting: Change[] = []
  /** On their way to the database. */
  storing: Change[] = []
  /** Hellos under way. */
  joining = 0
  /** Another room object, or another process, owns the file now. */
  closed = false
  /** When somebody was last there, by a clock that only runs on. */
  usedAt = performance.now()
  /** When the file was last marked as changed. */
  touchedAt = Number.NEGATIVE_INFINITY
  #read = 0
  /** Those changes, the oldest first, by what they hold. */
  readonly #remembered = new Map<string, Pick<Change, 'n'> & { session: number }>()
  #settling: { upTo: number; done: () => void }[] = []

  constructor(
    readonly key: string,
    readonly epoch: number,
    /** The last frame stored. */
    public head: number,
    /** Numbers of sessions that nobody had. */
    public ids: { next: number; end: number },
  ) {}

  get isIdle(): boolean {
    return this.sessions.size + this.joining + this.waiting.length + this.storing.length === 0
  }

  /** From now on a session that was sent all that is stored gets each frame as it is stored. */
  goLive(session: Session): void {
    session.live = true
    session.upTo = this.#firstUnsettled - 1
  }

  /**
   * Computers with copies of one folder may wait with the same changes, and send them at the same moment. Each takes what
   * the other sent for its own that comes back, so the room takes it once.
   */
  take(from: Session, batch: number, message: Uint8Array): void {
    const mark = `${from.hello.schema} ${frameMark({ sessionID: 0, batch, message })}`
    const before = this.#remembered.get(mark)
    if (before && before.session !== from.id && before.n > from.upTo) {
      from.upTo = before.n
      return
    }
    const n = ++this.#read
    from.upTo = n
    this.#remembered.delete(mark)
    this.#remembered.set(mark, { n, session: from.id })
    if (this.#remembered.size > REMEMBERED) this.#remembered.delete(this.#remembered.keys().next().value!)
    this.waiting.push({ n, from, batch, message })
  }

  get #firstUnsettled(): number {
    return (this.storing[0] ?? this.waiting[0])?.n ?? this.#read + 1
  }

  /** Resolves when every change read until now is stored or refused. */
  settled(): Promise<void> {
    return new Promise((done) => {
      this.#settling.push({ upTo: this.#read, done })
      this.settle()
    })
  }

  settle(): void {
    const first = this.#firstUnsettled
    const done = this.#settling.filter(({ upTo }) => upTo < first)
    this.#settling = this.#settling.filter(({ upTo }) => upTo >= first)
    for (const each of done) each.done()
  }

  /** Frames that are on the disk, in their order. To their own senders this is the acknowledgement. */
  tellStored(frames: readonly Frame[]): void {
    for (const frame of frames) {
      const bytes = downFrame(frame)
      this.head = frame.seq
      for (const session of this.sessions) if (session.live) session.sendFrame(frame, bytes)
    }
  }

  say(message: FromRoom, to: (session: Session) => boolean = () => true): void {
    const text = Buffer.from(JSON.stringify(message))
    for (const session of this.sessions) if (session.mayHear(message) && to(session)) session.sendText(text)
  }

  /** Everything that is decided when somebody comes in. */
  seat(session: Session, id: number): void {
    const others = [...this.sessions]
    const uses = (color: string) => others.filter((other) => other.color === color).length
    const least = Math.min(...COLORS.map(uses))
    session.id = id
    session.joinedAt = performance.now()
    session.color = COLORS.find((color) => uses(color) === least) ?? COLORS[0]
    Object.assign(session, this.#roomFor(session))
    this.say({ t: 'peer-joined', peer: session.peer })
    this.sessions.add(session)
  }

  /** Whoever only keeps a copy in step takes nobody's place. */
  #roomFor(session: Session): Pick<Session, 'limited' | 'cursorHidden'> {
    const others = [...this.sessions].filter((other) => other !== session && other.looks)
    return {
      // the owner is never one too many
      limited:
        session.judged.role === 'editor' &&
        others.filter(({ role }) => role !== 'viewer').length >= COUNTS.editors,
      cursorHidden: others.filter((other) => !other.cursorHidden).length >= COUNTS.cursors,
    }
  }

  /** Whether what a session was told when it came in still holds. */
  isSeated(session: Session): boolean {
    const { limited, cursorHidden } = this.#roomFor(session)
    return limited === session.limited && cursorHidden === session.cursorHidden
  }

  leave(session: Session): void {
    const { copy } = session.hello
    if (copy && this.copies.get(copy) === session) this.copies.delete(copy)
    if (!this.sessions.delete(session)) return
    this.say({ t: 'peer-left', sessionID: session.id })
    this.presence.forget(session)
    this.makeWay(session)
  }

  /** Somebody who looked is gone, or closed the file. */
  makeWay({ role }: Session): void {
    this.presence.showNext()
    if (role === 'viewer') return
    // sets keep the order of coming: who waited longest comes back as an editor
    const next = [...this.sessions].find((other) => other.limited && !other.ended)
    if (next && !this.#roomFor(next).limited) this.end(next, CLOSE.moving)
  }

  end(session: Session, code: number): void {
    session.end(code)
    this.leave(session)
  }

  /** For those who may no longer write: what they sent goes with them unless it is stored. */
  refuse(session: Session, code: number): void {
    session.refused = true
    this.waiting = this.waiting.filter(({ from }) => from !== session)
    this.end(session, code)
    this.settle()
  }
}
