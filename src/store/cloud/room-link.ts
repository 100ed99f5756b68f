import { SIZES } from '../../shared/cloud/limits.ts'
import {
  CLOSE,
  decodeServerChange,
  encodeClientChange,
  type FromRoom,
  frameFingerprint,
  HEARTBEAT_REPLY,
  hasFileOpen,
  PROTOCOL_VERSION,
  ROOM_TIMES,
  type RoomPeer,
  type ServerChange,
  type ToRoom,
} from '../../shared/cloud/room.ts'
import { bytesEqual, messageImageHashes } from '../../shared/document/index.ts'
import { decodeMessage, type Message } from '../../shared/schema/index.ts'
import { isStoreError } from '../../shared/store/index.ts'
import { LostLayers } from '../live/lost-layers.ts'
import { ChangeMerger, type MergeEntry, type MissedEntry, type ReadDocumentWithout } from '../live/merge.ts'
import { isOverwrittenByOwnChanges } from '../live/overwritten-changes.ts'
import { splitChange } from '../live/split-change.ts'
import { affectsPositions, type ChangePart, UnacknowledgedChanges } from '../live/unacknowledged-changes.ts'
import { SerialQueue } from '../serial-queue.ts'
import type { LateChange } from '../tree-keeper.ts'
import { ConnectionWatchdog } from './connection-watchdog.ts'
import type { JournalTail, LinkEnd, LinkHost, Socket } from './link-host.ts'
import { closesFile } from './refusals.ts'
import { isTemporaryError, parseJsonObject } from './retry.ts'
import { type ClientState, isSnapshotUploader, SnapshotSchedule } from './snapshot-schedule.ts'

/** The close code with which this client ends a broken connection. */
const BROKEN_CLOSE_CODE = 4000
/** How often the service may reject the same change before the connection ends for good. */
const MAX_REJECTIONS = 3
/** How often to reconnect quickly while the service moves the file to another server. */
const MAX_QUICK_RETRIES = 3
/** How long `waitUntilSent` waits for changes to be sent, in ms. */
const SEND_TIMEOUT = 15_000
/**
 * Number of attempts to save a version of others' work before offline changes replace it. These attempts take about ten
 * minutes. If all fail, the changes are sent without a saved version.
 */
const MAX_SAVEPOINT_TRIES = 20
/** Number of failed connection attempts in a row after which the service counts as unreachable. */
const MAX_FAILED_CONNECTIONS = 2
/** Close codes that only the service itself sends. After one of them, the service counts as reachable. */
const SERVICE_CLOSE_CODES: ReadonlySet<number> = new Set(Object.values(CLOSE))
/**
 * A layer is lost if one user moves it into a parent that another user deletes at the same time. The first user's
 * client then moves the layer to the page. If no change is received for this time, in ms, this client does it instead.
 */
const STRANDED_DELAY = 10_000
/**
 * Time in ms during which pointer movements are collected before pages are notified, multiplied by the number of people
 * in the file.
 */
const PRESENCE_DELAY_PER_PEER = 1
/** Maximum time during which pointer movements are collected, in ms. */
const MAX_PRESENCE_DELAY = 50

/** Maximum time between two connection attempts while the user is working in the file, in ms. */
const MAX_RETRY_DELAY_AT_WORK = 5000

/** Returns the time until the next connection attempt in ms. It doubles with each attempt, up to 30 s. */
export const reconnectDelay = (attempt: number): number => Math.min(30_000, 500 * 2 ** Math.min(attempt, 6))

/** A received change, converted to this client's schema. */
interface DecodedChange {
  frame: Uint8Array
  decoded: Message
}

/** Maximum number of received changes that are merged together. */
const MAX_MERGED_TOGETHER = 200
/** Maximum time during which other people's typing is collected, in ms. */
const MAX_GATHER_MS = 200
/**
 * If at least this many changes that arrive together edit the same text, the text is first read from the document. This
 * makes it possible to merge them in one step, even if this device has no unacknowledged changes.
 */
const LEARN_TEXTS_FROM = 20

/**
 * A received change. `read` contains the decoded change, or null if decoding failed. It is set when it is first needed.
 */
interface ReceivedChange {
  change: ServerChange
  read?: DecodedChange | null
}

/**
 * Corrects the service's message that this client is too old, if in fact the service is older. An older service sends
 * this message to every client with another protocol version.
 */
function correctOutdatedSide(signal: Extract<FromRoom, { t: 'mp-signal' }>): FromRoom {
  const isService = signal.name === 'client-too-old' && (signal.v ?? 1) < PROTOCOL_VERSION
  return isService ? { ...signal, name: 'service-too-old' } : signal
}

/** Synchronises the local copy of a shared file with its room, the file's live session at the service. */
export class RoomLink {
  connection: 'offline' | 'connecting' | 'live' = 'offline'
  readonly peers = new Map<number, RoomPeer>()
  /** Whether the file has the maximum number of editors. The user can then only view it until another one leaves. */
  limited = false
  /** Whether others don't see this user's pointer, because too many are shown already. */
  cursorHidden = false
  /** This client's number in the room, or 0 while it isn't connected. */
  sessionID = 0
  /** Number of the last change that the service's snapshot of the document contains. */
  snapshotSeq = 0
  /** Since when this device has had unacknowledged changes, in ms since the epoch. Null if it has none. */
  unackedSince: number | null = null
  lastAckAt = 0
  /**
   * When offline changes of this device last replaced others' changes, in ms since the epoch. The user is notified of
   * this.
   */
  wroteOverAt: number | null = null
  /**
   * Whether the service refused the file's first content. It is uploaded again only when the user requests it or opens
   * the file.
   */
  refused = false

  /** The changes of this device that the service hasn't acknowledged yet. */
  readonly #unacknowledged = new UnacknowledgedChanges()
  readonly #merger: ChangeMerger
  /** Processes messages from the service one after the other. */
  readonly #inbox = new SerialQueue()
  /**
   * Received changes that are about to be merged. Further changes are added to this list until merging starts. Then it
   * is null.
   */
  #mergeBatch: ReceivedChange[] | null = null
  /** When other people's typing was last merged. */
  #lastTypingMergedAt = Number.NEGATIVE_INFINITY
  /**
   * How late the last timer fired, in ms. A late timer means that the page is busy. Other people's typing is then
   * collected for at least that long before the page is updated again.
   */
  #timerLag = 0
  readonly #watchdog: ConnectionWatchdog
  readonly #snapshotSchedule: SnapshotSchedule
  #socket: Socket | null = null
  #stopped = false
  #loaded = false
  /**
   * The last change from the service that was in the journal when it was first read. The saved record may be older than
   * the journal.
   */
  #journalAtStart: Pick<JournalTail, 'lastReceivedSeq' | 'mark'> = { lastReceivedSeq: 0 }
  /**
   * Journal entries that the store added by itself while the file wasn't connected. After a backup was restored, the
   * service may already have them under other numbers.
   */
  readonly #automaticEntries = new Set<number>()
  /**
   * The session ids that this client has had in the room, one for each connection. They identify this client's changes
   * among the received changes.
   */
  readonly #ownSessionIDs = new Set<number>()
  #attempt = 0
  #failedConnections = 0
  #session = 0
  /** The last entry of the journal that this link knows of. */
  #lastKnownEntry = 0
  #offlineSince: number | null = null
  /**
   * Whether unacknowledged changes of this device will replace changes of others that were received since the
   * connection ended.
   */
  #willOverwriteOthers = false
  /** How many times in a row saving a version of others' work has failed. */
  #failedSavepoints = 0
  /**
   * The last journal entry that may have moved layers and wasn't made by a page on this device. Null if that isn't
   * known.
   */
  #lastMoveEntry: number | null = null
  /** Whether the changes that were unacknowledged at the start were checked against the current layer tree. */
  #hasCheckedTree = false
  // Converts received messages to this client's schema.
  #toOwnSchema = (message: Uint8Array) => message
  /** The changes, or parts of them, that were sent on the current connection. */
  #sent = new WeakSet<ChangePart>()
  #sending = false
  /** The change that the service rejected last, and how many times in a row. */
  #lastRejected = { seq: 0, times: 0 }
  readonly #lostLayers = new LostLayers()
  #cancelRetry = () => {}
  /**
   * When the next connection attempt is due. Null if none is planned, or if the service has set the time, so that the
   * attempt can't be made earlier.
   */
  #nextAttemptAt: number | null = null
  #cancelLostLayersCheck = () => {}
  // Cancels the planned notification of pages about pointer movements.
  #cancelNotification: (() => void) | null = null

  constructor(private readonly host: LinkHost) {
    this.#merger = new ChangeMerger(this.#unacknowledged, host.log)
    const giveUp = (reason: string) => {
      host.log('warn', `the room is silent, reconnecting: ${reason}`)
      this.#closeConnection(BROKEN_CLOSE_CODE, reason, true)
    }
    this.#watchdog = new ConnectionWatchdog(host.time, giveUp, () => this.#inbox.busy)
    this.#snapshotSchedule = new SnapshotSchedule(
      host.time,
      () => this.#clientState(),
      (seq) => this.#inbox.run(() => this.#uploadSnapshot(seq)),
    )
  }

  #clientState(): ClientState | null {
    if (this.connection !== 'live') return null
    const { sessionID, limited, snapshotSeq, pendingCount: pending, host } = this
    const { role, since } = host.record
    return { sessionID, limited, snapshotSeq, pending, role, since, peers: this.peers.values() }
  }

  get pendingCount(): number {
    return this.#unacknowledged.size
  }

  /** Whether the service can't be reached at present, so that waiting for it is pointless. */
  get isServiceUnreachable(): boolean {
    return this.#failedConnections >= MAX_FAILED_CONNECTIONS
  }

  get #canWrite(): boolean {
    return this.host.record.role !== 'viewer' && !this.limited
  }

  /**
   * Whether the user has lost the right to edit while changes were unacknowledged. These are then moved to a separate
   * copy.
   */
  get hasLostEditRights(): boolean {
    return this.host.record.role === 'viewer' && this.connection !== 'live' && this.#unacknowledged.size > 0
  }

  start(): void {
    void this.#connect()
  }

  stop(): void {
    this.#stopped = true
    this.#nextAttemptAt = null
    this.#cancelRetry()
    this.#closeConnection(1000, 'closing')
  }

  /**
   * Reconnects, because what this client can do has changed. The service receives that only at the start of a
   * connection.
   */
  rehello(): void {
    if (!this.#socket) return
    this.#closeConnection(1000, 'hello again')
    void this.#connect()
  }

  /**
   * Called for each change of this device that was just added to the journal, within the file's queue. `isFromPage` is
   * false if the store made the change itself. The change is sent when the file is connected.
   */
  queueLocalChange(seq: number, message: Uint8Array, decodedMessage?: Message, isFromPage = true): void {
    if (!isFromPage) this.#noteMoves(seq, decodedMessage ?? decodeMessage(message))
    if (!isFromPage && this.connection !== 'live') this.#automaticEntries.add(seq)
    const { acked, pendingUpload } = this.host.record
    // While the first content isn't uploaded, changes needn't be queued. They are part of that content, or are read
    // from the journal afterwards.
    if (
      this.#stopped ||
      pendingUpload ||
      seq <= acked ||
      !this.#addUnacknowledged(seq, message, decodedMessage)
    )
      return
    // a page may send one more change before it learns that its user can only view the file now
    if (this.connection === 'live' && this.host.record.role === 'viewer') this.#endLink({ why: 'read-only' })
    else this.#sendChanges()
  }

  #noteMoves(seq: number, message: Message): void {
    if (this.#lastMoveEntry !== null && affectsPositions(message))
      this.#lastMoveEntry = Math.max(this.#lastMoveEntry, seq)
  }

  /**
   * Returns corrections for a change that a page made before it had received the whole journal. `seen` is the last
   * entry that the page had. The corrections concern the positions of layers that others have moved since that entry.
   */
  async correctionsForLateChange(
    { seq, seen, message, decoded = decodeMessage(message) }: Omit<LateChange, 'fileKey'>,
    readMissed: () => Promise<MissedEntry[]>,
    readDocumentWithout: ReadDocumentWithout,
  ): Promise<MergeEntry[]> {
    if (this.#stopped || !this.#canWrite || !affectsPositions(decoded)) return []
    if (this.#lastMoveEntry !== null && seen >= this.#lastMoveEntry) return []
    const missed = await readMissed()
    this.#lastMoveEntry ??= missed.at(-1)?.seq ?? seen
    return missed.length > 0
      ? this.#merger.correctLateChange(seq, missed, readDocumentWithout, this.host.record.since)
      : []
  }

  async #checkTree(): Promise<void> {
    if (!this.#canWrite) return
    await this.host
      .addToJournal((readDocumentWithout) => this.#merger.check(readDocumentWithout))
      .catch((error) => this.host.log('error', "the tree wasn't checked", error))
  }

  /** Sends a message to the service. If the file isn't connected, the message is dropped. */
  sendIfConnected(message: Exclude<ToRoom, { t: 'hello' }>): void {
    if (this.connection === 'live') this.#socket?.send(JSON.stringify(message))
    else if (message.t === 'presence' && this.#isRetryDueIn(MAX_RETRY_DELAY_AT_WORK))
      // a random time, so that not all clients reconnect at the same moment
      this.#connectAfter(MAX_RETRY_DELAY_AT_WORK * (0.5 + Math.random() / 2))
  }

  /** Makes the next connection attempt at once, because the service can be reached again. */
  reconnectNow(): void {
    if (this.#isRetryDueIn(0)) this.#connectAfter(0)
  }

  #isRetryDueIn(ms: number): boolean {
    return this.#nextAttemptAt !== null && this.#nextAttemptAt - this.host.time.now() > ms
  }

  /**
   * Resolves when all current changes were sent, but after 15 s at the latest. If the connection breaks, waits for the
   * next one.
   */
  async waitUntilSent(): Promise<void> {
    const { time } = this.host
    const end = time.now() + SEND_TIMEOUT
    while ((this.#sending || this.connection !== 'live') && !this.#stopped && time.now() < end)
      await new Promise<void>((done) => void this.host.time.after(20, done))
  }

  /**
   * Adds a local change to the unacknowledged ones. Returns false if part of it is too large for the service, which
   * ends the link.
   */
  #addUnacknowledged(seq: number, message: Uint8Array, decoded?: Message): boolean {
    const parts = splitChange(message, SIZES.change)
    if (!parts) {
      this.#endLink({ why: 'too-large' })
      return false
    }
    const { partial } = this.host.record
    const isPartial = partial?.batch === seq && partial.parts === parts.length
    this.#unacknowledged.add(seq, parts, isPartial ? partial.echoed : 0, decoded)
    this.#lastKnownEntry = Math.max(this.#lastKnownEntry, seq)
    this.#updateUnackedSince()
    return true
  }

  async #connect(): Promise<void> {
    const { host } = this
    const address = host.address()
    if (this.#stopped || this.#socket || address === null) return
    this.connection = 'connecting'
    host.changed()
    // use a placeholder until the socket exists, so that no second connection attempt starts
    const ahead: Socket = { send() {}, close() {} }
    this.#socket = ahead
    try {
      if (host.record.pendingUpload) {
        const finish = await host.finishUpload?.()
        if (this.#socket !== ahead) return
        if (finish === 'elsewhere') return this.#endLink({ why: 'too-old' })
        if (finish === 'refused') {
          this.refused = true
          return this.#resetConnection()
        }
        if (finish !== 'done') return this.#handleDisconnection(BROKEN_CLOSE_CODE)
      }
      if (!this.#loaded) {
        const { own, lastReceivedSeq, mark } = await host.readJournalTail(host.record.acked)
        if (host.record.isShort) return this.#endLink({ why: 'too-old' })
        this.#journalAtStart = { lastReceivedSeq, mark }
        const { texts, returned, places } = host.record
        for (const { seq, message } of own) if (!this.#addUnacknowledged(seq, message)) return
        this.#merger.restoreSaved(own.length > 0 ? texts : {}, returned, own.length > 0 ? places : [])
        this.#storeMergeState()
      }
      this.#loaded = true
      const schema = await host.uploadSchema()
      if (this.#socket !== ahead) return
      let socket: Socket | null = null
      const isCurrent = () => socket !== null && this.#socket === socket
      socket = host.connect(address, {
        // first finish merging changes from the last connection, since the hello message says which changes this copy
        // has
        open: () => void this.#inbox.run(() => isCurrent() && this.#sendHello(schema)).catch(() => {}),
        message: (data) => isCurrent() && this.#receive(data, isCurrent),
        close: (code) => void (isCurrent() && this.#handleDisconnection(code)),
      })
      this.#socket = socket
      this.#sent = new WeakSet()
      this.#watchdog.recordReceived('')
    } catch (error) {
      // The journal is damaged, so it's unknown which changes the service lacks. End the connection for good, so that
      // the copy is replaced.
      if (this.#socket === ahead && isStoreError(error) && error.code === 'stale')
        return this.#endLink({ why: 'too-old' })
      host.log('warn', "the room wasn't reached", error)
      if (this.#socket === ahead) this.#handleDisconnection(BROKEN_CLOSE_CODE)
    }
  }

  #sendHello(schema: string | undefined): void {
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
    // Start the heartbeat before the service responds, because the device may fall asleep in between. After each failed
    // attempt, the service gets twice as much time, since a large change may take long on a slow connection.
    this.#watchdog.recordReceived('')
    this.#startHeartbeat(ROOM_TIMES.deadAfter * 2 ** Math.min(this.#attempt, 5))
  }

  #startHeartbeat(longest?: number): void {
    this.#watchdog.startHeartbeat((text) => this.#socket?.send(text), longest)
  }

  #receive(data: string | Uint8Array, isCurrent: () => boolean): void {
    this.#watchdog.recordReceived(data)
    if (data === HEARTBEAT_REPLY) return
    const message =
      typeof data === 'string' ? (parseJsonObject(data) as FromRoom | null) : decodeServerChange(data)
    if (!message) return
    // Handle errors at once. Waiting changes needn't be merged first, since the next connection delivers them again.
    if ('t' in message && message.t === 'error') return this.#handleError(message)
    if ('t' in message && message.t === 'mp-signal') return this.host.onMessage(correctOutdatedSide(message))
    const run = (task: () => Promise<void>) =>
      this.#inbox
        .run(() => {
          if (isCurrent()) return task()
        })
        .catch((error) => {
          this.host.log('error', 'a frame failed', error)
          // the next connection delivers the change again
          if (isCurrent()) this.#closeConnection(BROKEN_CLOSE_CODE, 'frame failed', true)
        })
    if ('t' in message) {
      // Changes that arrive later must be merged after this message, unless it only tells about pointers and
      // selections.
      if (message.t !== 'presence') this.#mergeBatch = null
      return void run(() => this.#handleMessage(message, isCurrent))
    }
    if (this.#mergeBatch) this.#mergeBatch.push({ change: message })
    else {
      const arrived: ReceivedChange[] = [{ change: message }]
      this.#mergeBatch = arrived
      run(() => this.#mergeReceived(arrived, isCurrent))
    }
    if (this.#mergeBatch.length === MAX_MERGED_TOGETHER) this.#mergeBatch = null
  }

  #handleError(refusal: Extract<FromRoom, { t: 'error' }>): void {
    const { code, message, gate } = refusal
    this.host.log('warn', `the room refused: ${code} ${message}`)
    if (closesFile(code)) return this.#endLink({ why: 'closed', code, gate })
    if (code === 'too-old' || code === 'parted') return this.#endLink({ why: code })
    if (code === 'unknown-schema') return this.host.schemaLost?.()
    this.host.onMessage(refusal)
    if (code !== 'bad-frame') return
    const { firstSeq: seq = 0 } = this.#unacknowledged
    this.#lastRejected = { seq, times: this.#lastRejected.seq === seq ? this.#lastRejected.times + 1 : 1 }
    // End the connection for good. Otherwise the service would reject the same change again and again, and no later
    // change would get through.
    if (seq > 0 && this.#lastRejected.times >= MAX_REJECTIONS) this.#endLink({ why: 'too-large' })
  }

  async #handleMessage(message: FromRoom, isCurrent: () => boolean): Promise<void> {
    const { host } = this
    switch (message.t) {
      case 'welcome':
        await this.#handleWelcome(message)
        break
      case 'schema':
        this.#toOwnSchema = await host.schemaConverter(message.sha1)
        return
      case 'ready':
        return this.#handleReady(isCurrent)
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
        // whether a user has the file open is also shown in other places, so notify all pages at once
        if (next && hasFileOpen(next) !== hasFileOpen(peer)) break
        // the service sends a message for each person's pointer: collect them and notify the pages once
        this.#cancelNotification ??= host.time.after(
          Math.min(MAX_PRESENCE_DELAY, this.peers.size * PRESENCE_DELAY_PER_PEER),
          () => {
            this.#cancelNotification = null
            host.changed(true)
          },
        )
        return
      }
      case 'cursor':
        this.cursorHidden = false
        host.onMessage(message)
        break
      default:
        host.onMessage(message)
        return
    }
    host.changed()
  }

  async #handleWelcome(message: Extract<FromRoom, { t: 'welcome' }>): Promise<void> {
    const { host } = this
    const { record } = host
    this.#failedConnections = 0
    const { last } = message
    // The service has another change under this number: it was restored from a backup, or people worked with a copy of
    // it. Its later changes don't fit this copy.
    if (last !== undefined && record.last?.seq === record.since && record.last.mark !== last)
      return this.#endLink({ why: 'parted' })
    if (message.isEmpty && message.role !== 'viewer') return this.#endLink({ why: 'parted' })
    if (last !== undefined) record.last = { seq: record.since, mark: last }
    this.#session = message.sessionID
    this.#ownSessionIDs.add(message.sessionID)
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
    this.#toOwnSchema = message.schema ? await host.schemaConverter(message.schema) : (bytes) => bytes
    host.onMessage(message)
    await host.save(false)
  }

  async #handleReady(isCurrent: () => boolean): Promise<void> {
    const { host } = this
    // the journal contains changes that the service no longer has, because it was restored from a backup
    if (host.record.since < this.#journalAtStart.lastReceivedSeq) return this.#endLink({ why: 'parted' })
    if (host.record.role === 'viewer' && this.#unacknowledged.size > 0)
      return this.#endLink({ why: 'read-only' })
    if (this.#unacknowledged.size > 0 && this.#canWrite) await this.#saveOthersWork()
    // the program may have ended before a change was checked against others' changes to the layer tree
    if (!this.#hasCheckedTree && this.#unacknowledged.parts().some(({ treeChanges }) => treeChanges))
      await this.#checkTree()
    this.#hasCheckedTree = true
    if (!isCurrent()) return
    this.#attempt = 0
    this.#offlineSince = null
    this.#automaticEntries.clear()
    this.connection = 'live'
    this.sessionID = this.#session
    this.#noteSynchronised()
    this.#planLostLayersCheck()
    this.#startHeartbeat()
    host.changed()
    this.#sendChanges()
  }

  /**
   * Saves a version of the file at the service before offline changes are sent, if they replace others' work or the
   * device was offline for long.
   */
  async #saveOthersWork(): Promise<void> {
    const { host } = this
    const isOver = this.#willOverwriteOthers || this.#merger.hasTextConflicts()
    const offline = host.time.now() - (this.#offlineSince ?? Number.NEGATIVE_INFINITY)
    if (isOver || offline >= ROOM_TIMES.savepointEvery)
      try {
        await host.savepoint?.(isOver)
        if (isOver) this.wroteOverAt = Date.now()
      } catch (error) {
        // try again with the next connection, since others' work would otherwise be lost
        if (isOver && isTemporaryError(error) && ++this.#failedSavepoints < MAX_SAVEPOINT_TRIES) throw error
        host.log('warn', 'no savepoint before the changes', error)
      }
    this.#willOverwriteOthers = false
    this.#failedSavepoints = 0
  }

  /** Notes that this copy has all changes that the service has at present. */
  #noteSynchronised(): void {
    this.host.record.seenAt = Date.now()
    void this.host.save(false)
  }

  /**
   * Merges received changes in order. While other people are typing, waits a moment before that, so that more changes
   * can be merged together.
   */
  async #mergeReceived(arrived: ReceivedChange[], isCurrent: () => boolean): Promise<void> {
    const { time, gatherMs = 0 } = this.host
    const end = this.#lastTypingMergedAt + Math.max(gatherMs, this.#timerLag)
    const pause = end - time.now()
    this.#timerLag = 0
    if (pause > 0 && arrived.length < MAX_MERGED_TOGETHER) {
      await new Promise<void>((done) => void time.after(pause, done))
      this.#timerLag = Math.min(MAX_GATHER_MS, time.now() - end)
    }
    if (this.#mergeBatch === arrived) this.#mergeBatch = null
    if (arrived.length >= LEARN_TEXTS_FROM && isCurrent()) await this.#loadOftenEditedTexts(arrived)
    for (let at = 0; at < arrived.length && isCurrent(); ) {
      const typed = await this.#mergeTyping(arrived.slice(at))
      if (typed === 0 && isCurrent()) await this.#mergeNext(arrived[at]!)
      at += typed || 1
    }
  }

  /**
   * Reads the texts that many of the received changes edit from the document, so that these changes can be merged
   * together even if this device has no unacknowledged changes.
   */
  async #loadOftenEditedTexts(arrived: readonly ReceivedChange[]): Promise<void> {
    const { host } = this
    // after a restart the journal already contains the first changes, which the service sends again
    if (arrived[0]!.change.seq <= this.#journalAtStart.lastReceivedSeq) return
    const others = arrived.filter(({ change }) => !this.#ownSessionIDs.has(change.sessionID))
    const frames = others.flatMap((each) => this.#decodeOnce(each)?.decoded ?? [])
    const places = this.#merger.findOftenEditedTexts(frames, LEARN_TEXTS_FROM)
    if (places.length === 0) return
    await host.addToJournal(async (readDocumentWithout) => {
      await this.#merger.loadTexts(places, readDocumentWithout)
      return []
    })
    if (this.#stopped) return
    // Save the texts now. Once they are merged with this device's own changes, the journal no longer contains them as
    // they are in the room.
    this.#storeMergeState()
    await host.save(true)
  }

  /**
   * Merges received changes up to the first change that does more than edit a text. The result is added to the journal
   * as one entry, so the work for each typed character doesn't grow with the number of changes. Returns how many
   * changes were merged.
   */
  async #mergeTyping(arrived: readonly ReceivedChange[]): Promise<number> {
    const { host } = this
    const isTyped = (each: ReceivedChange) => {
      const read = this.#decodeOnce(each)
      return read !== null && this.#merger.canBatchTextChange(read.decoded)
    }
    const isKnown = ({ change }: ReceivedChange) => this.#ownEntryOf(change) !== null
    const [first] = arrived as [ReceivedChange]
    if (first.change.seq <= Math.max(host.record.since, this.#journalAtStart.lastReceivedSeq)) return 0
    if (isKnown(first) || !isTyped(first)) return 0
    const end = arrived.findIndex((each) => !isKnown(each) && !isTyped(each))
    if (end > 0) arrived = arrived.slice(0, end)
    // texts may be filled with images
    const images = arrived.flatMap((each) => (each.read ? [...messageImageHashes(each.read.decoded)] : []))
    if (images.length > 0) await host.fetchImages?.([...new Set(images)])
    const taken: {
      change: ServerChange
      known: number | null
      echo: ReturnType<ChangeMerger['acknowledge']>
    }[] = []
    const head = await host.addToJournal(async () => {
      if (this.#stopped) return []
      for (const each of arrived) {
        const { change } = each
        const known = this.#ownEntryOf(change)
        if (known === null) {
          if (!isTyped(each)) break
          const { decoded } = each.read!
          if (this.connection !== 'live')
            this.#willOverwriteOthers ||= isOverwrittenByOwnChanges(this.#unacknowledged, decoded)
          this.#merger.batchTextChange(decoded, change.seq)
          this.#lostLayers.trackChange(decoded)
        }
        taken.push({
          change,
          known,
          echo: known === null ? null : this.#merger.acknowledge(known, change.seq),
        })
      }
      const entry = this.#merger.takeBatchedChanges()
      const last = taken.findLast(({ known }) => known === null)
      if (!entry || !last) return entry ? [entry] : []
      return [{ ...entry, batchSeq: last.change.seq, label: frameFingerprint(last.change) }]
    })
    if (this.#stopped) return arrived.length
    this.#lastKnownEntry = Math.max(this.#lastKnownEntry, head)
    for (const { read } of arrived.slice(0, taken.length)) if (read) this.#noteMoves(head, read.decoded)
    // update the link's record only now, because it must not be ahead of the journal
    for (const { known, echo } of taken) if (known !== null) this.#handleAcknowledgement(known, echo)
    const last = taken.at(-1)
    if (last) await this.#noteMerged(last.change)
    this.#lastTypingMergedAt = host.time.now()
    return taken.length
  }

  async #mergeNext(arrived: ReceivedChange): Promise<void> {
    const { change } = arrived
    const { seq } = change
    const { record } = this.host
    if (seq <= record.since) return
    const mark = frameFingerprint(change)
    const known = this.#ownEntryOf(change)
    const echo = known === null ? null : this.#merger.acknowledge(known, seq)
    if (known === null) {
      const read = this.#decodeOnce(arrived)
      if (read) this.#lostLayers.trackChange(read.decoded)
      if (seq === this.#journalAtStart.lastReceivedSeq && (this.#journalAtStart.mark ?? mark) !== mark)
        return this.#endLink({ why: 'parted' })
      // the journal contains this change already, and merging it again would double typed letters
      if (read && seq <= this.#journalAtStart.lastReceivedSeq)
        this.#merger.trackJournaledChange(read.decoded, seq)
      else if (read && !(await this.#mergeIntoJournal(seq, mark, read))) return
    }
    // after a restart, correct texts only when all changes that the journal already contained have been received again
    if (
      seq >= this.#journalAtStart.lastReceivedSeq &&
      this.#merger.needsTextCorrection &&
      !(await this.#correctTexts())
    )
      return
    if (known !== null) this.#handleAcknowledgement(known, echo)
    await this.#noteMerged(change)
  }

  /**
   * Corrects texts whose changes were merged together. This must happen before these changes are saved as acknowledged,
   * because after a restart only texts with unacknowledged changes are corrected. Returns false if the link was stopped
   * before the correction was complete.
   */
  async #correctTexts(): Promise<boolean> {
    const head = await this.host.addToJournal(async () => {
      const entry = this.#stopped ? null : this.#merger.takeBatchedChanges()
      return entry ? [entry] : []
    })
    if (this.#stopped) return false
    this.#lastKnownEntry = Math.max(this.#lastKnownEntry, head)
    return true
  }

  async #noteMerged(change: ServerChange): Promise<void> {
    const { record } = this.host
    // Update `since` before `acked`. After a crash, a record with only the new `acked` would make the service deliver
    // the change again, to be merged a second time.
    record.since = change.seq
    record.last = { seq: change.seq, mark: frameFingerprint(change) }
    this.#raiseAcknowledged()
    this.#storeMergeState()
    await this.host.save(false)
    if (this.connection === 'live') this.#snapshotSchedule.scheduleUpload()
    this.#planLostLayersCheck()
  }

  /**
   * Schedules a check for layers in deleted parents, which are then moved to their page. At first, only the client that
   * uploads snapshots does this. If it doesn't know of these layers, because it has just opened the file, the other
   * clients do it later.
   */
  #planLostLayersCheck(isSecond = false): void {
    this.#cancelLostLayersCheck()
    this.#cancelLostLayersCheck = this.host.time.after(STRANDED_DELAY, () => {
      const standing = this.#clientState()
      const stranded = standing && this.#canWrite ? this.#lostLayers.layers() : []
      if (stranded.length === 0) return
      if (!isSecond && !isSnapshotUploader(standing!)) return this.#planLostLayersCheck(true)
      void this.#inbox
        .run(() =>
          this.host.addToJournal((readDocumentWithout) =>
            this.#merger.createRescueEntries(stranded, readDocumentWithout),
          ),
        )
        .catch((error) => this.host.log('error', "lost layers weren't put on their page", error))
    })
  }

  /**
   * Merges a received change into the journal. Returns false if this link was stopped before the change was merged. The
   * next link then receives the change again.
   */
  async #mergeIntoJournal(
    batchSeq: number,
    label: string,
    { frame, decoded }: DecodedChange,
  ): Promise<boolean> {
    const { host } = this
    await host.fetchImages?.([...messageImageHashes(decoded)])
    let isIn = false
    while (!isIn) {
      const head = await host.addToJournal(async (readDocumentWithout) => {
        if (this.connection !== 'live')
          this.#willOverwriteOthers ||= isOverwrittenByOwnChanges(this.#unacknowledged, decoded)
        isIn = !this.#stopped && !(await this.#merger.loadConflictingTexts(decoded, readDocumentWithout))
        if (!isIn) return []
        const entries = await this.#merger.mergeChange(
          frame,
          readDocumentWithout,
          this.#canWrite,
          decoded,
          batchSeq,
        )
        // Save the change's number with the last of its entries. If that entry is in the journal, all others are, too.
        const last = entries.at(-1)
        return last ? [...entries.slice(0, -1), { ...last, batchSeq, label }] : []
      })
      if (this.#stopped) return false
      this.#lastKnownEntry = Math.max(this.#lastKnownEntry, head)
      if (!isIn) {
        this.#storeMergeState()
        await host.save(true)
      }
    }
    this.#noteMoves(this.#lastKnownEntry, decoded)
    return true
  }

  #storeMergeState(): void {
    const { record } = this.host
    const { textsToSave, restoredLayersToSave, positionsToSave } = this.#merger
    record.texts = textsToSave
    if (restoredLayersToSave.length > 0) record.returned = restoredLayersToSave
    if (positionsToSave.length > 0) record.places = positionsToSave
    else delete record.places
  }

  /**
   * Returns the journal entry that a received change acknowledges, or null for a change of another user. The entry
   * wasn't always sent over this connection:
   * - A device that was restored from a backup still has changes to send that the original device has already sent,
   *   perhaps under other numbers.
   * - After a crash, a change may be at the service but not on disk. The journal has then given its number to another
   *   change.
   */
  #ownEntryOf({ sessionID, batch, message }: ServerChange): number | null {
    // If the original device has sent the same change before, the change is already acknowledged. This second copy is
    // then merged like another user's change, because all clients receive it twice.
    if (this.#ownSessionIDs.has(sessionID))
      return this.#unacknowledged.partsOf(batch).length > 0 ? batch : null
    const { firstSeq } = this.#unacknowledged
    // the service receives changes in order, so only the first unacknowledged one can match
    if (firstSeq === undefined || (batch !== firstSeq && !this.#automaticEntries.has(firstSeq))) return null
    // an update may have converted the journal since the change was sent, so compare both in the current format
    const frame = this.#decode(message)?.frame ?? message
    return bytesEqual(this.#unacknowledged.partsOf(firstSeq)[0]!.message, frame) ? firstSeq : null
  }

  async #uploadSnapshot(seq: number): Promise<boolean> {
    const { host } = this
    const isAsInRoom = () => host.record.since === seq && this.#unacknowledged.size === 0
    try {
      if (!isAsInRoom() || !(await host.sendSnapshot?.(seq, isAsInRoom))) return false
    } catch (error) {
      host.log('warn', "the room's snapshot wasn't renewed", error)
      return false
    }
    this.snapshotSeq = seq
    return true
  }

  #decodeOnce(arrived: ReceivedChange): DecodedChange | null {
    if (arrived.read === undefined) arrived.read = this.#decode(arrived.change.message)
    return arrived.read
  }

  /**
   * Converts and decodes a received change. Returns null if that fails. No client can read such a change then, so it
   * has no effect anywhere.
   */
  #decode(message: Uint8Array): DecodedChange | null {
    try {
      const frame = this.#toOwnSchema(message.slice())
      return { frame, decoded: decodeMessage(frame) }
    } catch (error) {
      this.host.log('error', "a colleague's change can't be read", error)
      return null
    }
  }

  /** Handles that the service has acknowledged a change of this device, or one part of it. */
  #handleAcknowledgement(batch: number, echo: ReturnType<ChangeMerger['acknowledge']>): void {
    const { record } = this.host
    if (!echo) return
    if (echo.part.positions) this.#lostLayers.trackChange(echo.part.positions)
    this.#watchdog.recordAcknowledged(batch, echo.part.message.length, echo.echoed === echo.parts)
    this.#lastRejected = { seq: 0, times: 0 }
    if (echo.echoed < echo.parts) record.partial = { batch, parts: echo.parts, echoed: echo.echoed }
    else {
      delete record.partial
      record.acked = Math.max(record.acked, batch)
      this.#updateUnackedSince()
    }
  }

  /**
   * Raises `acked` to the last journal entry before the first unacknowledged change. The service has everything up to
   * there, so the journal may be shortened to that point.
   */
  #raiseAcknowledged(): void {
    const { record } = this.host
    // after a restart, the service sends some changes again, and their entries must still be found in the journal
    if (record.since < this.#journalAtStart.lastReceivedSeq) return
    const { firstSeq } = this.#unacknowledged
    record.acked = Math.max(record.acked, firstSeq === undefined ? this.#lastKnownEntry : firstSeq - 1)
  }

  /** Sends all changes that weren't sent on this connection yet, in order. */
  #sendChanges(): void {
    if (this.#sending || this.connection !== 'live' || !this.#canWrite) return
    const socket = this.#socket!
    this.#sending = true
    this.#sendAll(socket).catch((error) => {
      this.#sending = false
      this.host.log('error', "a frame wasn't sent", error)
      if (this.#socket === socket) this.#closeConnection(BROKEN_CLOSE_CODE, 'send failed', true)
      else this.#sendChanges()
    })
  }

  async #sendAll(socket: Socket): Promise<void> {
    for (;;) {
      const parts = this.#unacknowledged.parts().filter((part) => !this.#sent.has(part))
      if (parts.length === 0) {
        this.#sending = false
        return
      }
      for (const part of parts) {
        await this.host.sendImages?.(part.images)
        if (this.#socket !== socket) {
          this.#sending = false
          // a new connection may be ready by now
          return this.#sendChanges()
        }
        socket.send(encodeClientChange({ batch: part.seq, message: part.message }))
        this.#sent.add(part)
        this.#watchdog.recordSent(part.seq, part.message.length, socket)
      }
    }
  }

  /** Closes the connection without waiting for the service. With `again`, connects again later. */
  #closeConnection(code: number, reason: string, again = false): void {
    const socket = this.#socket
    if (again) this.#handleDisconnection(code)
    else this.#resetConnection()
    try {
      socket?.close(code, reason)
    } catch {
      // the socket is closed already
    }
  }

  #resetConnection(): void {
    this.#mergeBatch = null
    this.#watchdog.stop()
    this.#snapshotSchedule.stop()
    this.#cancelLostLayersCheck()
    this.#cancelNotification?.()
    this.#cancelNotification = null
    if (this.connection === 'live') {
      this.#offlineSince = this.host.time.now()
      this.#noteSynchronised()
    }
    this.#socket = null
    this.connection = 'offline'
    this.sessionID = 0
    this.peers.clear()
    this.host.changed()
  }

  #handleDisconnection(code: number): void {
    this.#resetConnection()
    this.#failedConnections = SERVICE_CLOSE_CODES.has(code) ? 0 : this.#failedConnections + 1
    if (code === CLOSE.unshared) this.#endLink({ why: 'unshared' })
    else if (code === CLOSE.tooOld) this.#endLink({ why: 'too-old' })
    else if (code === CLOSE.replaced || code === CLOSE.full) this.#planReconnect(ROOM_TIMES.fullRetry)
    else if (code === CLOSE.moving && this.#attempt < MAX_QUICK_RETRIES)
      this.#planReconnect(ROOM_TIMES.movingRetry)
    else if (code === CLOSE.access || (code !== CLOSE.moving && this.#attempt > 0))
      void this.#checkAccessThenRetry(code)
    else this.#planReconnect()
  }

  async #checkAccessThenRetry(code: number): Promise<void> {
    const isFirst = this.#attempt === 0
    const isTaken = await this.host.checkAccess().catch(() => false)
    if (!isTaken) this.#planReconnect(code === CLOSE.access && isFirst ? 0 : undefined)
  }

  #planReconnect(delay?: number): void {
    if (this.#stopped || this.#socket) return
    this.#attempt++
    this.#connectAfter(delay ?? reconnectDelay(this.#attempt))
    // the service has set this time, so nothing may shorten it
    if (delay !== undefined) this.#nextAttemptAt = null
  }

  #connectAfter(ms: number): void {
    this.#cancelRetry()
    this.#nextAttemptAt = this.host.time.now() + ms
    this.#cancelRetry = this.host.time.after(ms, () => {
      this.#nextAttemptAt = null
      void this.#connect()
    })
  }

  #endLink(end: LinkEnd): void {
    if (this.#stopped) return
    this.stop()
    this.host.onEnd(end)
  }

  #updateUnackedSince(): void {
    const isWaiting = this.#unacknowledged.size > 0
    if (isWaiting === (this.unackedSince !== null)) return
    // pages compute from this how long changes have been unacknowledged, so it must come from the system clock
    const now = Date.now()
    if (!isWaiting) this.lastAckAt = now
    this.unackedSince = isWaiting ? now : null
    this.host.changed()
  }
}
