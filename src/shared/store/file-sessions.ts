import { Emitter } from './emitter.ts'
import { isStoreError, StoreError } from './errors.ts'
import type {
  Acknowledgement,
  ChangeBatch,
  FileChange,
  OpenedFile,
  OpenOptions,
  SnapshotAhead,
} from './files.ts'
import { type PackedJournal, unpackJournal } from './journal.ts'
import type { FilesRepository } from './repositories.ts'

/** The methods of the store client that `FileSessions` uses. */
interface StoreCalls {
  /** Sends a request. While the connection is being restored, the request waits. */
  call(method: string, ...args: unknown[]): Promise<unknown>
  /** Sends a request at once, also while the connection is being restored. */
  send(method: string, args: unknown[]): Promise<unknown>
  /** Calls `go` when the connection is ready for requests, or `fail` if it is closed. */
  whenOpen(go: () => void, fail: (error: StoreError) => void): void
  report(error: unknown): void
  inflateRaw: ((bytes: Uint8Array) => Promise<Uint8Array>) | undefined
}

/** A batch of changes that the store hasn't acknowledged yet. */
interface UnacknowledgedBatch {
  batch: ChangeBatch
  /** Whether the batch was sent and no response has arrived yet. */
  sent: boolean
  resolve: (answer: Acknowledgement) => void
  reject: (error: unknown) => void
}

interface EditSession {
  sessionID: number
  lastAcked: number
  /** The number of the last batch that wasn't rejected. The next batch names it as its predecessor. */
  lastKept: number
  unacked: Map<number, UnacknowledgedBatch>
  /** Whether the session still has to be restored after a restart of the store. Until then, no changes are sent. */
  away: boolean
  retry: ReturnType<typeof setTimeout> | undefined
  retries: number
  /**
   * The error with which the store rejects changes at the moment, for example because the disk is full. Null if it
   * accepts them.
   */
  held: StoreError | null
}

interface Subscription {
  last: number
  /** Changes that arrive while older ones are still being requested. They are delivered after the older ones. */
  early?: FileChange[]
  listeners: Map<(change: FileChange) => void, (() => void) | undefined>
}

type SpecialMethod =
  'open' | 'close' | 'append' | 'subscribe' | 'unsubscribe' | 'reattach' | 'watchHeld' | 'sendHeld'

/** The errors after which a batch is sent again later, because their cause is temporary. */
const TEMPORARY_ERRORS = new Set(['offline', 'shutting-down', 'disk-full', 'io', 'stale'])
const FIRST_RETRY_DELAY_MS = 500
const MAX_RETRY_DELAY_MS = 10_000
const RESUBSCRIBE_DELAY_MS = 2000
/** How often a batch is sent again if the store reports that an earlier batch is missing. */
const MAX_STALE_RETRIES = 6

/** The edit sessions and file subscriptions of one client. They continue when the store process is restarted. */
export class FileSessions {
  #calls: StoreCalls
  #sessions = new Map<string, EditSession>()
  #subscriptions = new Map<string, Subscription>()
  /** The snapshots of files that are being opened. They can arrive before the response to the request. */
  #openings = new Map<number, { snapshot?: Promise<Uint8Array> }>()
  #lastOpening = 0
  #rejections = new Emitter<{ fileKey: string; reason: StoreError | null }>()

  readonly api: Omit<FilesRepository, 'subscribe' | 'unsubscribe' | 'reattach'> & {
    /**
     * Calls `listener` with every change after `fromSeq`, each once and in order. If the store no longer has some of
     * these changes, `onGap` is called: the document has to be loaded again.
     */
    subscribe(
      fileKey: string,
      fromSeq: number,
      listener: (change: FileChange) => void,
      onGap?: () => void,
    ): () => void
    /**
     * Calls `listener` whenever the store temporarily rejects a file's changes, for example because the disk is full.
     * Calls it with null when changes are accepted again.
     */
    watchHeld(fileKey: string, listener: (reason: StoreError | null) => void): () => void
    /** Sends the rejected changes again at once instead of waiting for the next attempt. */
    sendHeld(fileKey: string): void
  }

  constructor(calls: StoreCalls) {
    this.#calls = calls
    const own: Pick<FileSessions['api'], Exclude<SpecialMethod, 'unsubscribe' | 'reattach'>> = {
      open: (fileKey, options) => this.#openFile(fileKey, options),
      close: (fileKey, sessionID) => this.#closeFile(fileKey, sessionID),
      append: (fileKey, batch) => this.#append(fileKey, batch),
      subscribe: (fileKey, fromSeq, listener, onGap) => this.#subscribe(fileKey, fromSeq, listener, onGap),
      watchHeld: (fileKey, listener) =>
        this.#rejections.on((event) => event.fileKey === fileKey && listener(event.reason)),
      sendHeld: (fileKey) => {
        const session = this.#sessions.get(fileKey)
        // there is no connection, so nothing can be sent: the listeners are notified again instead
        if (session?.held?.code === 'offline') this.#notifyRejection(fileKey, session, session.held)
        else if (session?.retry !== undefined) this.#resendBatchesWhenOpen(fileKey, session)
      },
    }
    this.api = own as FileSessions['api']
  }

  /**
   * Restores all sessions after the store was restarted: first their unacknowledged changes are sent again, then the
   * subscriptions are renewed.
   */
  async restoreSessionsAndSubscriptions(isConnectionCurrent: () => boolean): Promise<void> {
    for (const [fileKey, session] of [...this.#sessions]) {
      session.away = true
      await this.#takeBack(fileKey, session, isConnectionCurrent)
      if (!isConnectionCurrent()) return
    }
    for (const [fileKey, subscription] of [...this.#subscriptions]) {
      await this.#startSubscription(fileKey, subscription, (m, a) => this.#calls.send(m, a))
      if (!isConnectionCurrent()) return
    }
  }

  async #takeBack(fileKey: string, session: EditSession, isCurrent = () => true): Promise<void> {
    clearTimeout(session.retry)
    session.retry = undefined
    try {
      await this.#calls.send('files.reattach', [fileKey, session.sessionID, session.lastAcked])
    } catch (error) {
      // if the connection was lost again, the error doesn't mean that the session is invalid
      if (!isCurrent() || this.#sessions.get(fileKey) !== session) return
      const code = errorCodeOf(error)
      // a temporary disk error must not discard the changes that aren't saved yet
      if (TEMPORARY_ERRORS.has(code)) return this.#retryLater(fileKey, session, code, error)
      this.#discardSession(fileKey, error)
      return this.#calls.report(error)
    }
    if (!isCurrent()) return
    session.away = false
    this.#notifyRejection(fileKey, session, null)
    this.#resendBatches(fileKey, session)
  }

  deliverChange(change: FileChange): void {
    const subscription = this.#subscriptions.get(change.fileKey)
    if (!subscription || change.seq <= subscription.last) return
    if (subscription.early) return void subscription.early.push(change)
    const gap = change.seq > subscription.last + 1
    subscription.last = change.seq
    if (gap) this.#notifyGap(change.fileKey, subscription)
    for (const listener of [...subscription.listeners.keys()]) {
      try {
        listener(change)
      } catch (error) {
        this.#calls.report(error)
      }
    }
  }

  receiveSnapshot({ ahead, bytes }: SnapshotAhead): void {
    const opening = this.#openings.get(ahead)
    if (!opening) return
    opening.snapshot = this.#calls.inflateRaw?.(bytes)
    // If opening the file fails, nothing awaits the snapshot. Without this handler, an error while unpacking it would
    // then count as unhandled.
    opening.snapshot?.catch(() => {})
  }

  /**
   * Notifies the listeners of every file with unsaved changes that the store can't be reached. The changes are kept.
   */
  notifySaveFailed(error: StoreError): void {
    for (const [fileKey, session] of this.#sessions) {
      if (session.unacked.size > 0) this.#notifyRejection(fileKey, session, error)
    }
  }

  #notifyRejection(fileKey: string, session: EditSession, reason: StoreError | null) {
    if (reason) this.#calls.report(reason)
    else if (!session.held) return
    session.held = reason
    this.#rejections.emit({ fileKey, reason })
  }

  close(error: StoreError): void {
    for (const fileKey of [...this.#sessions.keys()]) this.#discardSession(fileKey, error)
    this.#subscriptions.clear()
  }

  async #openFile(fileKey: string, options?: OpenOptions): Promise<OpenedFile> {
    const ahead = ++this.#lastOpening
    const opening: { snapshot?: Promise<Uint8Array> } = {}
    this.#openings.set(ahead, opening)
    const asked = this.#calls.inflateRaw ? { mode: 'view', ...options, ahead } : options
    const answer = (await this.#calls
      .call('files.open', fileKey, asked)
      .finally(() => this.#openings.delete(ahead))) as Omit<OpenedFile, 'journal'> & {
      journal: PackedJournal
    }
    const opened: OpenedFile = { ...answer, journal: unpackJournal(answer.journal) }
    if (opened.mode === 'edit' && opened.sessionID) {
      this.#sessions.set(fileKey, {
        sessionID: opened.sessionID,
        lastAcked: 0,
        lastKept: 0,
        unacked: new Map(),
        away: false,
        retry: undefined,
        retries: 0,
        held: null,
      })
    }
    if (!opening.snapshot || opened.snapshot.length > 0) return opened
    try {
      opened.snapshot = await opening.snapshot
    } catch (error) {
      // the caller never learns of this session, so it has to be closed here
      if (opened.sessionID) await this.#closeFile(fileKey, opened.sessionID).catch(() => {})
      throw new StoreError('corrupt', `The document can't be unpacked: ${(error as Error).message}`)
    }
    return opened
  }

  async #closeFile(fileKey: string, sessionID: number): Promise<void> {
    const close = () => this.#calls.call('files.close', fileKey, sessionID)
    try {
      // if the store was restarted during the request, it has restored the session, which must be closed again
      await close().catch((error) => (isStoreError(error) && error.code === 'offline' ? close() : null))
    } finally {
      if (this.#sessions.get(fileKey)?.sessionID === sessionID) {
        this.#discardSession(
          fileKey,
          new StoreError('read-only', "This file isn't open for editing in this session"),
        )
      }
    }
  }

  #append(fileKey: string, batch: ChangeBatch): Promise<Acknowledgement> {
    const session = this.#sessions.get(fileKey)
    if (session?.sessionID !== batch.sessionID) {
      return this.#calls.call('files.append', fileKey, batch) as Promise<Acknowledgement>
    }
    return new Promise((resolve, reject) => {
      const numbered = { ...batch, after: session.lastKept }
      session.lastKept = batch.batchSeq
      const held: UnacknowledgedBatch = { batch: numbered, sent: false, resolve, reject }
      session.unacked.set(batch.batchSeq, held)
      // while the store can't be reached or rejects changes, the batch waits and is sent later with the others
      if (session.retry === undefined) {
        this.#calls.whenOpen(
          () => {
            if (
              !session.away &&
              session.retry === undefined &&
              session.unacked.get(batch.batchSeq) === held
            ) {
              this.#sendBatch(fileKey, session, held)
            }
          },
          () => {},
        )
      }
    })
  }

  #sendBatch(fileKey: string, session: EditSession, held: UnacknowledgedBatch) {
    if (held.sent) return
    held.sent = true
    const { batchSeq } = held.batch
    this.#calls.send('files.append', [fileKey, held.batch]).then(
      (answer) => {
        session.retries = 0
        this.#notifyRejection(fileKey, session, null)
        session.lastAcked = Math.max(session.lastAcked, batchSeq)
        if (session.unacked.get(batchSeq) === held) session.unacked.delete(batchSeq)
        held.resolve(answer as Acknowledgement)
      },
      (error) => {
        held.sent = false
        if (session.unacked.get(batchSeq) !== held) return
        const code = errorCodeOf(error)
        // A batch is "stale" if an earlier one is missing in the store. If the earlier one is still waiting here, both
        // are sent again in order.
        const outOfOrder = code === 'stale' && !session.unacked.has(held.batch.after ?? 0)
        const hopeless = outOfOrder && session.retries > MAX_STALE_RETRIES
        if (TEMPORARY_ERRORS.has(code) && !hopeless) return this.#retryLater(fileKey, session, code, error)
        this.#notifyRejection(fileKey, session, null)
        this.#removeRejectedBatch(session, held)
        held.reject(error)
      },
    )
  }

  /**
   * Removes a rejected batch. The next batch referred to it as its predecessor, and now refers to the one before it.
   */
  #removeRejectedBatch(session: EditSession, held: UnacknowledgedBatch) {
    const { batchSeq, after } = held.batch
    session.unacked.delete(batchSeq)
    if (session.lastKept === batchSeq) session.lastKept = after ?? batchSeq - 1
    for (const other of session.unacked.values())
      if (other.batch.after === batchSeq) other.batch.after = after
  }

  #retryLater(fileKey: string, session: EditSession, code: string, error: unknown) {
    // without a connection, the batches are sent again as soon as it is restored
    if (code === 'offline' || code === 'shutting-down') return
    if (code !== 'stale') this.#notifyRejection(fileKey, session, error as StoreError)
    // a response about a later batch may already have scheduled the next attempt
    if (session.retry !== undefined) return
    const wait = Math.min(FIRST_RETRY_DELAY_MS * 2 ** session.retries, MAX_RETRY_DELAY_MS)
    const now = code === 'stale' && session.retries === 0
    session.retries++
    session.retry = setTimeout(() => this.#resendBatchesWhenOpen(fileKey, session), now ? 0 : wait)
  }

  #resendBatchesWhenOpen(fileKey: string, session: EditSession) {
    this.#calls.whenOpen(
      () => this.#resendBatches(fileKey, session),
      () => {},
    )
  }

  #resendBatches(fileKey: string, session: EditSession) {
    clearTimeout(session.retry)
    session.retry = undefined
    if (this.#sessions.get(fileKey) !== session) return
    if (session.away) return void this.#takeBack(fileKey, session)
    const held = [...session.unacked.values()].sort((a, b) => a.batch.batchSeq - b.batch.batchSeq)
    for (const each of held) this.#sendBatch(fileKey, session, each)
  }

  #discardSession(fileKey: string, error: unknown) {
    const session = this.#sessions.get(fileKey)
    if (!session) return
    this.#sessions.delete(fileKey)
    clearTimeout(session.retry)
    this.#notifyRejection(fileKey, session, null)
    for (const held of session.unacked.values()) held.reject(error)
    session.unacked.clear()
  }

  #subscribe(
    fileKey: string,
    fromSeq: number,
    listener: (change: FileChange) => void,
    onGap?: () => void,
  ): () => void {
    const existing = this.#subscriptions.get(fileKey)
    const subscription: Subscription = existing ?? { last: fromSeq, listeners: new Map() }
    // wrap the listener in a new function for each subscription, since the same listener may be added twice
    const own = (change: FileChange) => listener(change)
    subscription.listeners.set(own, onGap)
    if (!existing) {
      this.#subscriptions.set(fileKey, subscription)
      this.#startSubscription(fileKey, subscription, (m, a) => this.#calls.call(m, ...a))
    }
    return () => {
      if (!subscription.listeners.delete(own) || subscription.listeners.size > 0) return
      if (this.#subscriptions.get(fileKey) !== subscription) return
      this.#subscriptions.delete(fileKey)
      this.#calls.call('files.unsubscribe', fileKey).catch(() => {})
    }
  }

  async #startSubscription(
    fileKey: string,
    subscription: Subscription,
    call: (method: string, args: unknown[]) => Promise<unknown>,
  ): Promise<void> {
    const early: FileChange[] = []
    subscription.early = early
    const stopHolding = () => {
      if (subscription.early === early) delete subscription.early
    }
    try {
      const backlog = (await call('files.subscribe', [fileKey, subscription.last])) as FileChange[]
      // from now on, changes are delivered at once, unless a newer call of this method is still collecting them
      stopHolding()
      for (const change of [...backlog, ...early]) this.deliverChange(change)
    } catch (error) {
      stopHolding()
      const head = isStoreError(error) && error.code === 'stale' ? headSeqIn(error.detail) : null
      const isCurrent = () => this.#subscriptions.get(fileKey) === subscription
      if (!isCurrent()) return
      if (head === null) {
        this.#calls.report(error)
        // If there is no connection, the subscription is renewed when the connection is restored. After a temporary
        // disk error it has to be renewed here, or this page would never receive changes again.
        if (errorCodeOf(error) !== 'io') return
        const again = () => {
          if (isCurrent()) this.#startSubscription(fileKey, subscription, (m, a) => this.#calls.call(m, ...a))
        }
        setTimeout(again, RESUBSCRIBE_DELAY_MS)
        return
      }
      subscription.last = head
      this.#notifyGap(fileKey, subscription)
      await this.#startSubscription(fileKey, subscription, call)
    }
  }

  #notifyGap(fileKey: string, subscription: Subscription) {
    for (const onGap of [...subscription.listeners.values()]) {
      if (onGap) onGap()
      else this.#calls.report(new StoreError('stale', 'The file changed meanwhile', { fileKey }))
    }
  }
}

const errorCodeOf = (error: unknown) => (isStoreError(error) ? error.code : 'invalid')

function headSeqIn(detail: unknown): number | null {
  const head = (detail as { headSeq?: unknown } | null | undefined)?.headSeq
  return typeof head === 'number' ? head : null
}
