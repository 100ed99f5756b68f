import { SIZES } from '../../shared/cloud/limits.ts'
import {
  type ChangeDown,
  CLOSE,
  decodeChangeDown,
  encodeChangeUp,
  type FromRoom,
  frameMark,
  HEARTBEAT_REPLY,
  isLooking,
  PROTOCOL_VERSION,
  ROOM_TIMES,
  type RoomPeer,
  type ToRoom,
} from '../../shared/cloud/room.ts'
import { bytesEqual, messageImageHashes } from '../../shared/document/index.ts'
import { decodeMessage, type Message } from '../../shared/schema/index.ts'
import { isStoreError } from '../../shared/store/index.ts'
import { type Entry, Merge, type Missed, type ReadRoom } from '../live/merge.ts'
import { splitChange } from '../live/split.ts'
import { Stranded } from '../live/stranded.ts'
import { isPlacing, type Part, Waiting } from '../live/waiting.ts'
import { writesOver } from '../live/written-over.ts'
import { SerialQueue } from '../queue.ts'
import type { LateChange } from '../tree-keeper.ts'
import { Compaction, isCompactor, type Standing } from './compaction.ts'
import type { Kept, LinkEnd, LinkHost, Socket } from './link-host.ts'
import { Patience } from './patience.ts'
import { closesFile } from './refusals.ts'
import { asObject, isTransient } from './retry.ts'

const DROPPED = 4000
const BAD_FRAMES = 3
const MOVING_TRIES = 3
/** ms in which changes go out, or somebody who waits for that goes on. */
const SENT_PATIENCE = 15_000
/** So often in a row, some ten minutes, changes wait for others' version to be kept: one that never can be mustn't hold them back. */
const KEEPING_TRIES = 20
/** So many tries in a row without an answer say that the room is out of reach. */
const UNANSWERED = 2
const ANSWERS: ReadonlySet<number> = new Set(Object.values(CLOSE))
/** ms without a frame after which others see to layers that somebody left in what is gone. */
const STRANDED_PATIENCE = 10_000
/** ms in which what people do is gathered, for each of them: every message costs as much as all. */
const EACH_MS = 1
const LONGEST_MS = 50

/** Longest ms between two tries while somebody is at work in the file. */
const AT_WORK = 5000

export const backoff = (attempt: number): number => Math.min(30_000, 500 * 2 ** Math.min(attempt, 6))

interface Readable {
  frame: Uint8Array
  decoded: Message
}

/** Maximum number of frames that are merged in one go. */
const MOST_AT_ONCE = 200
/** Maximum ms in which typed text is collected. */
const LONGEST_GATHER = 200
/** From this many frames on, a page that only reads along learns the text to merge them in one go. */
const MANY_AT_ONCE = 20

/** A frame of the room, and its message once it was decoded; null for one that can't be. */
interface Arrived {
  change: ChangeDown
  read?: Readable | null
}

/** A room that speaks another protocol takes every client for the older one. */
function outdated(signal: Extract<FromRoom, { t: 'mp-signal' }>): FromRoom {
  const isService = signal.name === 'client-too-old' && (signal.v ?? 1) < PROTOCOL_VERSION
  return isService ? { ...signal, name: 'service-too-old' } : signal
}

/** Keeps one copy of a shared file in step with its room. */
export class RoomLink {
  connection: 'offline' | 'connecting' | 'live' = 'offline'
  readonly peers = new Map<number, RoomPeer>()
  /** The room has as many editors as it takes: this one reads until a place is free. */
  limited = false
  cursorHidden = false
  /** This copy's number in the room, 0 while it isn't live. */
  sessionID = 0
  snapshotSeq = 0
  unackedSince: number | null = null
  lastAckAt = 0
  /** When changes from a time without a connection last went over what others had done, in ms since the epoch. */
  wroteOverAt: number | null = null
  /** The file's first content was: nothing is tried before somebody asks for it. */
  refused = false

  readonly #waiting = new Waiting()
  readonly #merge: Merge
  readonly #inbox = new SerialQueue()
  /** Frames for which a task waits in the inbox. Further ones join them; null once it has started. */
  #arrived: Arrived[] | null = null
  /** When typed text last arrived from others. */
  #typedAt = Number.NEGATIVE_INFINITY
  /** ms by which the last timer was late: a busy page collects for longer, as each update costs it as much. */
  #lag = 0
  readonly #patience: Patience
  readonly #compaction: Compaction
  #socket: Socket | null = null
  #stopped = false
  #loaded = false
  /** The last frame of which something was in the journal then: the record may lag behind that. */
  #heard: Pick<Kept, 'heard' | 'mark'> = { heard: 0 }
  /** What followed here from frames that were missed: the room may have that already. */
  readonly #followed = new Set<number>()
  /** This copy's numbers in the room since then. */
  readonly #sessions = new Set<number>()
  #attempt = 0
  #unanswered = 0
  #session = 0
  /** The last entry of the journal that this link knows of. */
  #head = 0
  #offlineSince: number | null = null
  /** What came since says that changes which wait will go over something. */
  #writesOver = false
  /** How often in a row that couldn't be kept. */
  #unkept = 0
  /** The last entry of the journal, of those that no page made here, which concerns where layers lie; null for any. */
  #placedAt: number | null = null
  /** What waited at the start was compared with the room's tree. */
  #checked = false
  #read = (message: Uint8Array) => message
  /** What went out on this socket. */
  #sent = new WeakSet<Part>()
  #sending = false
  #refused = { seq: 0, times: 0 }
  readonly #stranded = new Stranded()
  #cancelRetry = () => {}
  /** When the room is tried next, where nothing but the network or the service keeps it away. */
  #nextTry: number | null = null
  #cancelLook = () => {}
  #telling: (() => void) | null = null

  constructor(private readonly host: LinkHost) {
    this.#merge = new Merge(this.#waiting, host.log)
    const giveUp = (reason: string) => {
      host.log('warn', `the room is silent, reconnecting: ${reason}`)
      this.#drop(DROPPED, reason, true)
    }
    this.#patience = new Patience(host.time, giveUp, () => this.#inbox.busy)
    this.#compaction = new Compaction(
      host.time,
      () => this.#standing(),
      (seq) => this.#inbox.run(() => this.#compact(seq)),
    )
  }

  #standing(): Standing | null {
    if (this.connection !== 'live') return null
    const { sessionID, limited, snapshotSeq, pendingCount: pending, host } = this
    const { role, since } = host.record
    return { sessionID, limited, snapshotSeq, pending, role, since, peers: this.peers.values() }
  }

  get pendingCount(): number {
    return this.#waiting.size
  }

  /** Whoever waits for the room needn't wait for its next try. */
  get isOutOfReach(): boolean {
    return this.#unanswered >= UNANSWERED
  }

  get #canWrite(): boolean {
    return this.host.record.role !== 'viewer' && !this.limited
  }

  /** Its person lost the right to edit while work of theirs was on its way: the copy leaves the room with that. */
  get isLeaving(): boolean {
    return this.host.record.role === 'viewer' && this.connection !== 'live' && this.#waiting.size > 0
  }

  start(): void {
    void this.#connect()
  }

  stop(): void {
    this.#stopped = true
    this.#nextTry = null
    this.#cancelRetry()
    this.#drop(1000, 'closing')
  }

  /** Comes back with what this program can do by now. */
  rehello(): void {
    if (!this.#socket) return
    this.#drop(1000, 'hello again')
    void this.#connect()
  }

  /** A change of this copy that entered the journal just now, in the file's line: a page's, or the store's own. */
  local(seq: number, message: Uint8Array, decoded?: Message, isOfPage = true): void {
    if (!isOfPage) this.#notePlaced(seq, decoded ?? decodeMessage(message))
    if (!isOfPage && this.connection !== 'live') this.#followed.add(seq)
    const { acked, pendingUpload } = this.host.record
    // the content that is still to arrive has it, or the journal is read once it did
    if (this.#stopped || pendingUpload || seq <= acked || !this.#adopt(seq, message, decoded)) return
    // a page's last stroke, from before it heard that its person only reads now
    if (this.connection === 'live' && this.host.record.role === 'viewer') this.#end({ why: 'read-only' })
    else this.#flush()
  }

  #notePlaced(seq: number, message: Message): void {
    if (this.#placedAt !== null && isPlacing(message)) this.#placedAt = Math.max(this.#placedAt, seq)
  }

  /** What has to follow a change, in the same line, whose page had seen the journal only up to an earlier entry. */
  async late(
    { seq, seen, message, decoded = decodeMessage(message) }: Omit<LateChange, 'fileKey'>,
    readMissed: () => Promise<Missed[]>,
    readRoom: ReadRoom,
  ): Promise<Entry[]> {
    if (this.#stopped || !this.#canWrite || !isPlacing(decoded)) return []
    if (this.#placedAt !== null && seen >= this.#placedAt) return []
    const missed = await readMissed()
    this.#placedAt ??= missed.at(-1)?.seq ?? seen
    return missed.length > 0 ? this.#merge.late(seq, missed, readRoom, this.host.record.since) : []
  }

  async #checkTree(): Promise<void> {
    if (!this.#canWrite) return
    await this.host
      .journal((readRoom) => this.#merge.check(readRoom))
      .catch((error) => this.host.log('error', "the tree wasn't checked", error))
  }

  /** Silently nothing while the room isn't there. */
  say(message: Exclude<ToRoom, { t: 'hello' }>): void {
    if (this.connection === 'live') this.#socket?.send(JSON.stringify(message))
    else if (message.t === 'presence' && this.#waitsOver(AT_WORK))
      // not everybody in the same moment
      this.#tryIn(AT_WORK * (0.5 + Math.random() / 2))
  }

  /** The service was heard: the next try needn't wait. */
  hurry(): void {
    if (this.#waitsOver(0)) this.#tryIn(0)
  }

  #waitsOver(ms: number): boolean {
    return this.#nextTry !== null && this.#nextTry - this.host.time.now() > ms
  }

  /** Resolves when all changes that wait now went out, on the next connection if this one is over, or can't. */
  async sent(): Promise<void> {
    const { time } = this.host
    const end = time.now() + SENT_PATIENCE
    while ((this.#sending || this.connection !== 'live') && !this.#stopped && time.now() < end)
      await new Promise<void>((done) => void this.host.time.after(20, done))
  }

  /** Takes a change among the waiting ones. False when no frame can take it. */
  #adopt(seq: number, message: Uint8Array, decoded?: Message): boolean {
    const parts = splitChange(message, SIZES.change)
    if (!parts) {
      this.#end({ why: 'too-large' })
      return false
    }
    const { partial } = this.host.record
    const isPartial = partial?.batch === seq && partial.parts === parts.length
    this.#waiting.add(seq, parts, isPartial ? partial.echoed : 0, decoded)
    this.#head = Math.max(this.#head, seq)
    this.#notePending()
    return true
  }

  async #connect(): Promise<void> {
    const { host } = this
    const address = host.address()
    if (this.#stopped || this.#socket || address === null) return
    this.connection = 'connecting'
    host.changed()
    // stands for the socket until there is one
    const ahead: Socket = { send() {}, close() {} }
    this.#socket = ahead
    try {
      if (host.record.pendingUpload) {
        const finish = await host.finishUpload?.()
        if (this.#socket !== ahead) return
        if (finish === 'elsewhere') return this.#end({ why: 'too-old' })
        if (finish === 'refused') {
          this.refused = true
          return this.#forget()
        }
        if (finish !== 'done') return this.#lost(DROPPED)
      }
      if (!this.#loaded) {
        const { own, heard, mark } = await host.kept(host.record.acked)
        if (host.record.isShort) return this.#end({ why: 'too-old' })
        this.#heard = { heard, mark }
        const { texts, returned, places } = host.record
        for (const { seq, message } of own) if (!this.#adopt(seq, message)) return
        this.#merge.begin(own.length > 0 ? texts : {}, returned, own.length > 0 ? places : [])
        this.#keepTexts()
      }
      this.#loaded = true
      const schema = await host.schema()
      if (this.#socket !== ahead) return
      let socket: Socket | null = null
      const isCurrent = () => socket !== null && this.#socket === socket
      socket = host.connect(address, {
        // a frame of the last connection may still be on its way into the journal
        open: () => void this.#inbox.run(() => isCurrent() && this.#hello(schema)).catch(() => {}),
        message: (data) => isCurrent() && this.#hear(data, isCurrent),
        close: (code) => void (isCurrent() && this.#lost(code)),
      })
      this.#socket = socket
      this.#sent = new WeakSet()
      this.#patience.heard('')
    } catch (error) {
      // damage took changes that may never have been sent: this copy can't tell any more what the room lacks
      if (this.#socket === ahead && isStoreError(error) && error.code === 'stale')
        return this.#end({ why: 'too-old' })
      host.log('warn', "the room wasn't reached", error)
      if (this.#socket === ahead) this.#lost(DROPPED)
    }
  }

  #hello(schema: string | undefined): void {
    const { record, client } = this.host
    const hello: ToRoom = {
      t: 'hello',
      v: PROTOCOL_VERSION,
      since: record.since,
      client,
      copy: record.copy,
      beat: ROOM_TIMES.heartbeat,
      ...(schema && { schema }),
      ...this.host.renders?.(),
    }
    this.#socket?.send(JSON.stringify(hello))
    // a computer may go to sleep before the room is ready; a slow line gets longer for a large change each time
    this.#patience.heard('')
    this.#beat(ROOM_TIMES.deadAfter * 2 ** Math.min(this.#attempt, 5))
  }

  #beat(longest?: number): void {
    this.#patience.beat((text) => this.#socket?.send(text), longest)
  }

  #hear(data: string | Uint8Array, isCurrent: () => boolean): void {
    this.#patience.heard(data)
    if (data === HEARTBEAT_REPLY) return
    const message = typeof data === 'string' ? (asObject(data) as FromRoom | null) : decodeChangeDown(data)
    if (!message) return
    // what comes right before a close must not wait for frames: those come again
    if ('t' in message && message.t === 'error') return this.#refuse(message)
    if ('t' in message && message.t === 'mp-signal') return this.host.hear(outdated(message))
    const run = (task: () => Promise<void>) =>
      this.#inbox
        .run(() => {
          if (isCurrent()) return task()
        })
        .catch((error) => {
          this.host.log('error', 'a frame failed', error)
          // it comes again with the next connection
          if (isCurrent()) this.#drop(DROPPED, 'frame failed', true)
        })
    if ('t' in message) {
      // later frames must stay behind this message, unless it only tells of pointers and selections
      if (message.t !== 'presence') this.#arrived = null
      return void run(() => this.#obey(message, isCurrent))
    }
    if (this.#arrived) this.#arrived.push({ change: message })
    else {
      const arrived: Arrived[] = [{ change: message }]
      this.#arrived = arrived
      run(() => this.#takeAll(arrived, isCurrent))
    }
    if (this.#arrived.length === MOST_AT_ONCE) this.#arrived = null
  }

  #refuse(refusal: Extract<FromRoom, { t: 'error' }>): void {
    const { code, message, gate } = refusal
    this.host.log('warn', `the room refused: ${code} ${message}`)
    if (closesFile(code)) return this.#end({ why: 'closed', code, gate })
    if (code === 'too-old' || code === 'parted') return this.#end({ why: code })
    if (code === 'unknown-schema') return this.host.schemaLost?.()
    this.host.hear(refusal)
    if (code !== 'bad-frame') return
    const { first: seq = 0 } = this.#waiting
    this.#refused = { seq, times: this.#refused.seq === seq ? this.#refused.times + 1 : 1 }
    // the same change would be refused for ever, and keep back all behind it
    if (seq > 0 && this.#refused.times >= BAD_FRAMES) this.#end({ why: 'too-large' })
  }

  async #obey(message: FromRoom, isCurrent: () => boolean): Promise<void> {
    const { host } = this
    switch (message.t) {
      case 'welcome':
        await this.#welcome(message)
        break
      case 'schema':
        this.#read = await host.reader(message.sha1)
        return
      case 'ready':
        return this.#ready(isCurrent)
      case 'peer-joined':
        if (message.peer.client !== host.client) this.peers.set(message.peer.sessionID, message.peer)
        break
      case 'peer-left':
        this.peers.delete(message.sessionID)
        break
      case 'presence': {
        const peer = this.peers.get(message.sessionID)
        const next = peer && { ...peer, presence: message.data }
        if (next) this.peers.set(message.sessionID, next)
        // who has the file open also shows elsewhere
        if (next && isLooking(next) !== isLooking(peer)) break
        // the room tells of everybody at once, each in a message
        this.#telling ??= host.time.after(Math.min(LONGEST_MS, this.peers.size * EACH_MS), () => {
          this.#telling = null
          host.changed(true)
        })
        return
      }
      case 'cursor':
        this.cursorHidden = false
        host.hear(message)
        break
      default:
        host.hear(message)
        return
    }
    host.changed()
  }

  async #welcome(message: Extract<FromRoom, { t: 'welcome' }>): Promise<void> {
    const { host } = this
    const { record } = host
    this.#unanswered = 0
    const { last } = message
    // the service was restored from a backup, or people worked with a copy of it: nothing from here fits what followed there
    if (last !== undefined && record.last?.seq === record.since && record.last.mark !== last)
      return this.#end({ why: 'parted' })
    if (message.isEmpty && message.role !== 'viewer') return this.#end({ why: 'parted' })
    if (last !== undefined) record.last = { seq: record.since, mark: last }
    this.#session = message.sessionID
    this.#sessions.add(message.sessionID)
    this.limited = message.limited === 'editors'
    this.cursorHidden = message.cursorHidden === true
    record.prototypeOnly = message.prototypeOnly === true
    record.canExport = message.canExport
    delete record.closed
    delete record.locked
    if (!this.limited) record.role = message.role
    else if (record.role === 'viewer') record.role = 'editor'
    this.peers.clear()
    for (const peer of message.peers) if (peer.client !== host.client) this.peers.set(peer.sessionID, peer)
    this.snapshotSeq = message.snapshotSeq ?? 0
    this.#read = message.schema ? await host.reader(message.schema) : (bytes) => bytes
    host.hear(message)
    await host.save(false)
  }

  async #ready(isCurrent: () => boolean): Promise<void> {
    const { host } = this
    // the record lagged behind the journal, and the service was restored from a backup
    if (host.record.since < this.#heard.heard) return this.#end({ why: 'parted' })
    if (host.record.role === 'viewer' && this.#waiting.size > 0) return this.#end({ why: 'read-only' })
    if (this.#waiting.size > 0 && this.#canWrite) await this.#keepOthers()
    // the program may have ended between a change and its check
    if (!this.#checked && this.#waiting.parts().some(({ tree }) => tree)) await this.#checkTree()
    this.#checked = true
    if (!isCurrent()) return
    this.#attempt = 0
    this.#offlineSince = null
    this.#followed.clear()
    this.connection = 'live'
    this.sessionID = this.#session
    this.#noteSeen()
    this.#lookLater()
    this.#beat()
    host.changed()
    this.#flush()
  }

  /** What others did stays among the file's versions before changes from a time without a connection go over it. */
  async #keepOthers(): Promise<void> {
    const { host } = this
    const isOver = this.#writesOver || this.#merge.clashes()
    const offline = host.time.now() - (this.#offlineSince ?? Number.NEGATIVE_INFINITY)
    if (isOver || offline >= ROOM_TIMES.savepointEvery)
      try {
        await host.savepoint?.(isOver)
        if (isOver) this.wroteOverAt = Date.now()
      } catch (error) {
        // the next connection tries again: theirs would be nowhere
        if (isOver && isTransient(error) && ++this.#unkept < KEEPING_TRIES) throw error
        host.log('warn', 'no savepoint before the changes', error)
      }
    this.#writesOver = false
    this.#unkept = 0
  }

  /** Up to now this copy has all that the room has. */
  #noteSeen(): void {
    this.host.record.seenAt = Date.now()
    void this.host.save(false)
  }

  /** Merges frames in their order. While several people type, it first waits a moment for more of them. */
  async #takeAll(arrived: Arrived[], isCurrent: () => boolean): Promise<void> {
    const { time, gatherMs = 0 } = this.host
    const end = this.#typedAt + Math.max(gatherMs, this.#lag)
    const pause = end - time.now()
    this.#lag = 0
    if (pause > 0 && arrived.length < MOST_AT_ONCE) {
      await new Promise<void>((done) => void time.after(pause, done))
      this.#lag = Math.min(LONGEST_GATHER, time.now() - end)
    }
    if (this.#arrived === arrived) this.#arrived = null
    for (let at = 0; at < arrived.length && isCurrent(); ) {
      const typed = await this.#takeTyped(arrived.slice(at))
      if (typed === 0 && isCurrent()) await this.#take(arrived[at]!)
      at += typed || 1
    }
    if (isCurrent() && this.#merge.isUnsettled) await this.#takeTyped([])
  }

  /**
   * Merges frames up to the first that does more than write in a text. Their result goes into the journal as one change, so
   * the work for each character doesn't depend on how many arrive or wait. Returns the number of merged frames.
   */
  async #takeTyped(arrived: readonly Arrived[]): Promise<number> {
    const { host } = this
    const [first] = arrived
    const isTyped = (each: Arrived) => {
      const read = this.#readOnce(each)
      return read !== null && this.#merge.canGather(read.decoded)
    }
    const isNext = ({ change }: Arrived) =>
      change.seq > Math.max(host.record.since, this.#heard.heard) && this.#knownAs(change) === null
    if (first && !isNext(first)) return 0
    if (first && arrived.length >= MANY_AT_ONCE && !isTyped(first) && first.read) {
      const { decoded } = first.read
      await host.journal(async (readRoom) => {
        await this.#merge.learnTyped(decoded, readRoom)
        return []
      })
    }
    if (first && !isTyped(first)) return 0
    const taken: { change: ChangeDown; known: number | null; echo: ReturnType<Merge['echo']> }[] = []
    const head = await host.journal(async () => {
      if (this.#stopped) return []
      for (const each of arrived) {
        const { change } = each
        const known = this.#knownAs(change)
        if (known === null) {
          if (!isTyped(each)) break
          const { decoded } = each.read!
          if (this.connection !== 'live') this.#writesOver ||= writesOver(this.#waiting, decoded)
          this.#merge.gather(decoded, change.seq)
          this.#stranded.note(decoded)
        }
        taken.push({ change, known, echo: known === null ? null : this.#merge.echo(known, change.seq) })
      }
      const entries = this.#merge.gathered()
      const [end, last] = [entries.at(-1), taken.findLast(({ known }) => known === null)]
      if (!end || !last) return entries
      return [...entries.slice(0, -1), { ...end, batchSeq: last.change.seq, label: frameMark(last.change) }]
    })
    if (this.#stopped) return arrived.length
    this.#head = Math.max(this.#head, head)
    // the record must not know more than the journal
    for (const { known, echo } of taken) if (known !== null) this.#noteEcho(known, echo)
    const last = taken.at(-1)
    if (last) await this.#noteTaken(last.change)
    this.#typedAt = host.time.now()
    return taken.length
  }

  async #take(arrived: Arrived): Promise<void> {
    const { change } = arrived
    const { seq } = change
    const { record } = this.host
    if (seq <= record.since) return
    const mark = frameMark(change)
    const known = this.#knownAs(change)
    if (known !== null) this.#noteEcho(known, this.#merge.echo(known, seq))
    else {
      const read = this.#readOnce(arrived)
      if (read) this.#stranded.note(read.decoded)
      if (seq === this.#heard.heard && (this.#heard.mark ?? mark) !== mark)
        return this.#end({ why: 'parted' })
      // letters that come twice would stand there twice
      if (read && seq <= this.#heard.heard) this.#merge.pass(read.decoded, seq)
      else if (read && !(await this.#enter(seq, mark, read))) return
    }
    await this.#noteTaken(change)
  }

  async #noteTaken(change: ChangeDown): Promise<void> {
    const { record } = this.host
    // first: a record that has a frame's entry behind it, but not the frame, would take that in again
    record.since = change.seq
    record.last = { seq: change.seq, mark: frameMark(change) }
    this.#advance()
    this.#keepTexts()
    await this.host.save(false)
    if (this.connection === 'live') this.#compaction.consider()
    this.#lookLater()
  }

  /** One copy of all sees to what is stranded, and the others only where it doesn't know of it: it may be a fresh one. */
  #lookLater(isSecond = false): void {
    this.#cancelLook()
    this.#cancelLook = this.host.time.after(STRANDED_PATIENCE, () => {
      const standing = this.#standing()
      const stranded = standing && this.#canWrite ? this.#stranded.layers() : []
      if (stranded.length === 0) return
      if (!isSecond && !isCompactor(standing!)) return this.#lookLater(true)
      void this.#inbox
        .run(() => this.host.journal((readRoom) => this.#merge.bringBack(stranded, readRoom)))
        .catch((error) => this.host.log('error', "lost layers weren't put on their page", error))
    })
  }

  /** Puts a frame into the journal. False when this link ended meanwhile: the next one gets the frame again. */
  async #enter(batchSeq: number, label: string, { frame, decoded }: Readable): Promise<boolean> {
    const { host } = this
    await host.fetchImages?.([...messageImageHashes(decoded)])
    let isIn = false
    while (!isIn) {
      const head = await host.journal(async (readRoom) => {
        if (this.connection !== 'live') this.#writesOver ||= writesOver(this.#waiting, decoded)
        isIn = !this.#stopped && !(await this.#merge.learn(decoded, readRoom))
        if (!isIn) return []
        const entries = await this.#merge.take(frame, readRoom, this.#canWrite, decoded, batchSeq)
        // the journal has all that came of a frame once it has the last of it
        const last = entries.at(-1)
        return last ? [...entries.slice(0, -1), { ...last, batchSeq, label }] : []
      })
      if (this.#stopped) return false
      this.#head = Math.max(this.#head, head)
      if (!isIn) {
        this.#keepTexts()
        await host.save(true)
      }
    }
    this.#notePlaced(this.#head, decoded)
    return true
  }

  #keepTexts(): void {
    const { record } = this.host
    const { texts, returned, places } = this.#merge
    record.texts = texts
    if (returned.length > 0) record.returned = returned
    if (places.length > 0) record.places = places
    else delete record.places
  }

  /**
   * The change that waits here and comes back with a frame, whoever sent it: a folder that comes back from a backup waits
   * with what its original sent since, and with what followed from that, under other numbers. And a page or computer may go while a change is on its way to the room and not yet on disk:
   * then only the room has it, and the journal gave its number to another change.
   */
  #knownAs({ sessionID, batch, message }: ChangeDown): number | null {
    // where both sent it at once, the room has it twice, and so has everybody
    if (this.#sessions.has(sessionID)) return this.#waiting.partsOf(batch).length > 0 ? batch : null
    const { first } = this.#waiting
    // the others wait behind it, here and in the room
    if (first === undefined || (batch !== first && !this.#followed.has(first))) return null
    // an update may have brought the journal into another form since it went out: both are compared in this build's
    const frame = this.#readable(message)?.frame ?? message
    return bytesEqual(this.#waiting.partsOf(first)[0]!.message, frame) ? first : null
  }

  async #compact(seq: number): Promise<boolean> {
    const { host } = this
    const isAsInRoom = () => host.record.since === seq && this.#waiting.size === 0
    try {
      if (!isAsInRoom() || !(await host.sendSnapshot?.(seq, isAsInRoom))) return false
    } catch (error) {
      host.log('warn', "the room's snapshot wasn't renewed", error)
      return false
    }
    this.snapshotSeq = seq
    return true
  }

  #readOnce(arrived: Arrived): Readable | null {
    if (arrived.read === undefined) arrived.read = this.#readable(arrived.change.message)
    return arrived.read
  }

  /** Nobody can read what isn't a message: it is nothing in every copy. */
  #readable(message: Uint8Array): Readable | null {
    try {
      const frame = this.#read(message.slice())
      return { frame, decoded: decodeMessage(frame) }
    } catch (error) {
      this.host.log('error', "a colleague's change can't be read", error)
      return null
    }
  }

  /** A change of this copy came back from the room. */
  #noteEcho(batch: number, echo: ReturnType<Merge['echo']>): void {
    const { record } = this.host
    if (!echo) return
    if (echo.part.places) this.#stranded.note(echo.part.places)
    this.#patience.echoed(batch, echo.part.message.length, echo.echoed === echo.parts)
    this.#refused = { seq: 0, times: 0 }
    if (echo.echoed < echo.parts) record.partial = { batch, parts: echo.parts, echoed: echo.echoed }
    else {
      delete record.partial
      record.acked = Math.max(record.acked, batch)
      this.#notePending()
    }
  }

  /**
   * All entries before the first that waits are the room's, or in it. So the journal can be folded up to there: what a
   * copy still has to send is never among them.
   */
  #advance(): void {
    const { record } = this.host
    // the entries of frames that still come again have to be found at another start
    if (record.since < this.#heard.heard) return
    const { first } = this.#waiting
    record.acked = Math.max(record.acked, first === undefined ? this.#head : first - 1)
  }

  /** Sends what waits and hasn't gone out on this socket, one after the other. */
  #flush(): void {
    if (this.#sending || this.connection !== 'live' || !this.#canWrite) return
    const socket = this.#socket!
    this.#sending = true
    this.#sendAll(socket).catch((error) => {
      this.#sending = false
      this.host.log('error', "a frame wasn't sent", error)
      if (this.#socket === socket) this.#drop(DROPPED, 'send failed', true)
      else this.#flush()
    })
  }

  async #sendAll(socket: Socket): Promise<void> {
    for (;;) {
      const parts = this.#waiting.parts().filter((part) => !this.#sent.has(part))
      if (parts.length === 0) {
        this.#sending = false
        return
      }
      for (const part of parts) {
        await this.host.sendImages?.(part.images)
        if (this.#socket !== socket) {
          this.#sending = false
          // another connection may be live by now
          return this.#flush()
        }
        socket.send(encodeChangeUp({ batch: part.seq, message: part.message }))
        this.#sent.add(part)
        this.#patience.sent(part.seq, part.message.length, socket)
      }
    }
  }

  /** Leaves the socket without waiting for it to close. */
  #drop(code: number, reason: string, again = false): void {
    const socket = this.#socket
    if (again) this.#lost(code)
    else this.#forget()
    try {
      socket?.close(code, reason)
    } catch {
      // it is gone already
    }
  }

  #forget(): void {
    this.#arrived = null
    this.#patience.stop()
    this.#compaction.stop()
    this.#cancelLook()
    this.#telling?.()
    this.#telling = null
    if (this.connection === 'live') {
      this.#offlineSince = this.host.time.now()
      this.#noteSeen()
    }
    this.#socket = null
    this.connection = 'offline'
    this.sessionID = 0
    this.peers.clear()
    this.host.changed()
  }

  #lost(code: number): void {
    this.#forget()
    this.#unanswered = ANSWERS.has(code) ? 0 : this.#unanswered + 1
    if (code === CLOSE.unshared) this.#end({ why: 'unshared' })
    else if (code === CLOSE.tooOld) this.#end({ why: 'too-old' })
    else if (code === CLOSE.replaced || code === CLOSE.full) this.#retry(ROOM_TIMES.fullRetry)
    else if (code === CLOSE.moving && this.#attempt < MOVING_TRIES) this.#retry(ROOM_TIMES.movingRetry)
    else if (code === CLOSE.access || (code !== CLOSE.moving && this.#attempt > 0)) void this.#askAccess(code)
    else this.#retry()
  }

  async #askAccess(code: number): Promise<void> {
    const isFirst = this.#attempt === 0
    const isTaken = await this.host.checkAccess().catch(() => false)
    if (!isTaken) this.#retry(code === CLOSE.access && isFirst ? 0 : undefined)
  }

  #retry(delay?: number): void {
    if (this.#stopped || this.#socket) return
    this.#attempt++
    this.#tryIn(delay ?? backoff(this.#attempt))
    // the room itself said when
    if (delay !== undefined) this.#nextTry = null
  }

  #tryIn(ms: number): void {
    this.#cancelRetry()
    this.#nextTry = this.host.time.now() + ms
    this.#cancelRetry = this.host.time.after(ms, () => {
      this.#nextTry = null
      void this.#connect()
    })
  }

  #end(end: LinkEnd): void {
    if (this.#stopped) return
    this.stop()
    this.host.ended(end)
  }

  #notePending(): void {
    const isWaiting = this.#waiting.size > 0
    if (isWaiting === (this.unackedSince !== null)) return
    // pages, which have clocks of their own, reckon from it how long changes have waited
    const now = Date.now()
    if (!isWaiting) this.lastAckAt = now
    this.unackedSince = isWaiting ? now : null
    this.host.changed()
  }
}
