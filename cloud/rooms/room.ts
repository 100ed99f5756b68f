import { COUNTS } from '../../src/shared/cloud/limits.ts'
import { CLOSE, type FromRoom, frameFingerprint } from '../../src/shared/cloud/room.ts'
import { Presence } from './presence.ts'
import type { Session } from './room-session.ts'
import { encodeStoredFrame, type Frame } from './stored-changes.ts'

/** A received change that isn't stored yet */
export interface PendingChange {
  /** Position of the change in the order in which the room has received all changes */
  n: number
  from: Session
  batch: number
  message: Uint8Array
}

/** How many received changes a room remembers, to recognise changes that are sent twice */
const MAX_REMEMBERED_CHANGES = 1000

/** Colours for users, which can be told apart on light and dark pages. A new user gets the least used colour. */
const USER_COLORS = [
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

/**
 * The live session of a file: its connected clients, and the changes that are being stored. Only the process that owns
 * the file has one.
 */
export class Room {
  /** Clients that were admitted */
  readonly sessions = new Set<Session>()
  /**
   * Connections by the local copy to which they belong. Each copy has one: a newer connection replaces the older one.
   */
  readonly copies = new Map<string, Session>()
  readonly presence = new Presence(this)
  /** Received changes that wait for the next transaction */
  waiting: PendingChange[] = []
  /** Changes that are being stored in the database */
  storing: PendingChange[] = []
  /** Number of clients that are being admitted */
  joiningCount = 0
  /** Whether another process, or another `Room` object, owns the file now */
  closed = false
  /** When the room was last in use, as `performance.now()` */
  usedAt = performance.now()
  /** When the file was last marked as changed, as `performance.now()` */
  touchedAt = Number.NEGATIVE_INFINITY
  #read = 0
  /** The last received changes by a hash of their content, the oldest first. They are used to recognise duplicates. */
  readonly #remembered = new Map<string, Pick<PendingChange, 'n'> & { session: number }>()
  #settling: { upTo: number; done: () => void }[] = []

  constructor(
    readonly key: string,
    readonly epoch: number,
    /** Number of the last stored change */
    public head: number,
    /** Session numbers that are reserved for this room and not used yet */
    public ids: { next: number; end: number },
  ) {}

  get isIdle(): boolean {
    return this.sessions.size + this.joiningCount + this.waiting.length + this.storing.length === 0
  }

  /**
   * From now on, sends each change to a client as soon as it is stored. The client must have received all earlier ones.
   */
  startLiveUpdates(session: Session): void {
    session.live = true
    session.upTo = this.#firstUnsettled - 1
  }

  /**
   * Accepts a change of a client. If another client has just sent the same one, it is stored only once. This happens
   * when two devices have copies of the same folder, with the same unsent changes. Both recognise the stored change as
   * their own.
   */
  enqueueChange(sender: Session, batch: number, message: Uint8Array): void {
    const mark = `${sender.hello.schema} ${frameFingerprint({ sessionID: 0, batch, message })}`
    const before = this.#remembered.get(mark)
    if (before && before.session !== sender.id && before.n > sender.upTo) {
      sender.upTo = before.n
      return
    }
    const n = ++this.#read
    sender.upTo = n
    this.#remembered.delete(mark)
    this.#remembered.set(mark, { n, session: sender.id })
    if (this.#remembered.size > MAX_REMEMBERED_CHANGES)
      this.#remembered.delete(this.#remembered.keys().next().value!)
    this.waiting.push({ n, from: sender, batch, message })
  }

  get #firstUnsettled(): number {
    return (this.storing[0] ?? this.waiting[0])?.n ?? this.#read + 1
  }

  /** Resolves when all changes that were received until now are stored or refused. */
  waitUntilStored(): Promise<void> {
    return new Promise((done) => {
      this.#settling.push({ upTo: this.#read, done })
      this.resolveStorageWaits()
    })
  }

  resolveStorageWaits(): void {
    const first = this.#firstUnsettled
    const done = this.#settling.filter(({ upTo }) => upTo < first)
    this.#settling = this.#settling.filter(({ upTo }) => upTo >= first)
    for (const each of done) each.done()
  }

  /**
   * Sends stored changes to all clients, in order. For the clients that have made them, this is the acknowledgement.
   */
  sendStoredChanges(frames: readonly Frame[]): void {
    for (const frame of frames) {
      const bytes = encodeStoredFrame(frame)
      this.head = frame.seq
      for (const session of this.sessions) if (session.live) session.sendFrame(frame, bytes)
    }
  }

  broadcast(message: FromRoom, isReceiver: (session: Session) => boolean = () => true): void {
    const text = Buffer.from(JSON.stringify(message))
    for (const session of this.sessions)
      if (session.canReceive(message) && isReceiver(session)) session.sendText(text)
  }

  /**
   * Adds an admitted client to the room, and notifies the others. The client gets a number and a colour, and limits if
   * the file has too many editors or cursors.
   */
  addSession(session: Session, sessionId: number): void {
    const others = [...this.sessions]
    const uses = (color: string) => others.filter((other) => other.color === color).length
    const least = Math.min(...USER_COLORS.map(uses))
    session.id = sessionId
    session.joinedAt = performance.now()
    session.color = USER_COLORS.find((color) => uses(color) === least) ?? USER_COLORS[0]
    Object.assign(session, this.#limitsFor(session))
    this.broadcast({ t: 'peer-joined', peer: session.peerInfo })
    this.sessions.add(session)
  }

  /**
   * Determines whether this user can't edit because the file has too many editors, and whether their cursor is hidden
   * because the file has too many cursors. Clients that only synchronise their copy in the background don't count.
   */
  #limitsFor(session: Session): Pick<Session, 'limited' | 'cursorHidden'> {
    const others = [...this.sessions].filter((other) => other !== session && other.hasFileOpen)
    return {
      // The limit doesn't apply to the file's owner.
      limited:
        session.judged.role === 'editor' &&
        others.filter(({ role }) => role !== 'viewer').length >= COUNTS.editors,
      cursorHidden: others.filter((other) => !other.cursorHidden).length >= COUNTS.cursors,
    }
  }

  /** Whether the limits that a client was told when it connected still apply. */
  areLimitsCurrent(session: Session): boolean {
    const { limited, cursorHidden } = this.#limitsFor(session)
    return limited === session.limited && cursorHidden === session.cursorHidden
  }

  removeSession(session: Session): void {
    const { copy } = session.hello
    if (copy && this.copies.get(copy) === session) this.copies.delete(copy)
    if (!this.sessions.delete(session)) return
    this.broadcast({ t: 'peer-left', sessionID: session.id })
    this.presence.removeUser(session)
    this.promoteWaitingClients(session)
  }

  /** Lets a waiting user edit or show their cursor, after another user has closed the file. */
  promoteWaitingClients({ role }: Session): void {
    this.presence.showNextHiddenCursor()
    if (role === 'viewer') return
    // `sessions` is in the order in which the clients were added, so this finds the client that has waited longest. It
    // is disconnected, and may edit after it has connected again.
    const next = [...this.sessions].find((other) => other.limited && !other.ended)
    if (next && !this.#limitsFor(next).limited) this.disconnect(next, CLOSE.moving)
  }

  disconnect(session: Session, closeCode: number): void {
    session.disconnect(closeCode)
    this.removeSession(session)
  }

  /** Disconnects a client that may no longer write. Its changes that aren't stored yet are discarded. */
  disconnectUnauthorized(session: Session, closeCode: number): void {
    session.refused = true
    this.waiting = this.waiting.filter(({ from }) => from !== session)
    this.disconnect(session, closeCode)
    this.resolveStorageWaits()
  }
}
