import { formatUtcDay } from '../../shared/library-usage/calendar.ts'
import {
  firstUsageDay,
  isAssetType,
  isUsageAction,
  type LibraryUsageEvent,
  MAX_ROW_COUNT,
  USAGE_BATCH_ROWS,
  type UsageRow,
  usageRowKey,
} from '../../shared/library-usage/usage.ts'
import { countsLibraryUsage, type FileMeta, isLocalLibraryKey } from '../../shared/store/records.ts'
import type { TimeSource } from '../cloud/link-host.ts'
import type { Log } from '../log.ts'

const SAVE_DELAY_MS = 1000
const SEND_INTERVAL_MS = 60_000
/** How long the application waits for the last usage counts to be sent when it closes, in ms. */
const CLOSE_TIMEOUT_MS = 2000

/** The service's response to usage rows: accepted, to be sent again later, or refused for good. */
export type SendResult = 'taken' | 'later' | { refused: string }

/** A small saved record that several browser pages may share. */
export interface SharedRecord {
  read(): Promise<unknown>
  /** Replaces the record with the result of `change`. No other page can change it in the meantime. */
  change(change: (record: unknown) => unknown): Promise<void>
}

export interface QueueHost {
  /** Returns the id of the signed-in user, or null. */
  userId(): string | null
  send(rows: readonly UsageRow[], id: string): Promise<SendResult>
  newId(): string
  getMeta(fileKey: string): FileMeta | null
  record: SharedRecord
  time: Pick<TimeSource, 'after'>
  /** Returns the current time, in ms since 1970. */
  now(): number
  log: Log
}

interface Batch {
  id: string
  rows: UsageRow[]
}

/** The usage rows of one account that wait to be sent, as saved on disk. */
interface SavedQueue {
  v: 1
  uid: string | null
  rows: UsageRow[]
  /**
   * Rows that were sent, but not acknowledged. They are sent again unchanged with the same id, so that the service
   * counts them only once.
   */
  sending: Batch | null
}

/**
 * Counts how files use the libraries of organisations, and sends the counts to the service. Unsent counts are saved, so
 * none are lost offline.
 */
export class LibraryUsageQueue {
  /** Counts that aren't saved yet. */
  #unsavedRows = new Map<string, UsageRow>()
  #unsavedRowsUserId: string | null = null
  #endSave: (() => void) | null = null
  #endSend: (() => void) | null = null
  #sending: Promise<void> | null = null
  #closed = false

  constructor(private readonly host: QueueHost) {}

  startPeriodicSending(): void {
    if (this.#closed) return
    this.#endSend = this.host.time.after(
      SEND_INTERVAL_MS,
      () => void this.flush().finally(() => this.startPeriodicSending()),
    )
  }

  record(events: unknown): void {
    const { host } = this
    const uid = host.userId()
    if (uid === null || !Array.isArray(events)) return
    // counts of another account must not be sent under this one
    if (uid !== this.#unsavedRowsUserId) this.#unsavedRows.clear()
    this.#unsavedRowsUserId = uid
    const rows = events.flatMap((event) => this.#rowOf(event) ?? [])
    if (rows.length === 0) return
    addUsageCounts(this.#unsavedRows, rows)
    if (!this.#closed)
      this.#endSave ??= host.time.after(SAVE_DELAY_MS, () => {
        this.#endSave = null
        void this.#save()
      })
  }

  /**
   * Checks an event from a page and converts it to a row. Returns null if the event is invalid or the organisation
   * doesn't count it.
   */
  #rowOf(event: Partial<LibraryUsageEvent> | null): UsageRow | null {
    if (typeof event !== 'object' || event === null) return null
    const { fileKey, libraryKey, assetKey, assetType, action, at } = event
    const count = Math.floor(Number(event.count))
    const isNamed = [fileKey, libraryKey, assetKey].every((key) => typeof key === 'string' && key !== '')
    if (!isNamed || isLocalLibraryKey(libraryKey) || !(count >= 1)) return null
    if (!isAssetType(assetType) || !isUsageAction(action)) return null
    const meta = this.host.getMeta(fileKey!)
    if (!meta?.space || !countsLibraryUsage(meta)) return null
    const now = this.host.now()
    const day = formatUtcDay(isValidTime(at) ? at : now)
    if (day < firstUsageDay(now)) return null
    return {
      day,
      file: meta.space.key,
      library: libraryKey!,
      asset: assetKey!,
      type: assetType,
      action,
      count: Math.min(count, MAX_ROW_COUNT),
    }
  }

  /** Updates the saved queue: first adds the counts since the last save, then applies `change`. */
  async #changeSavedQueue(change: (kept: SavedQueue) => void): Promise<void> {
    const { host } = this
    const uid = host.userId() ?? this.#unsavedRowsUserId
    let adding = new Map<string, UsageRow>()
    const changing = host.record.change((record) => {
      const kept = parseSavedQueue(record)
      if (uid !== null && kept.uid !== uid) {
        const lost = kept.rows.length + (kept.sending?.rows.length ?? 0)
        if (lost > 0) host.log('info', `analytics: dropped ${lost} rows queued by another account`)
        Object.assign(kept, { uid, rows: [], sending: null })
      }
      if (uid === this.#unsavedRowsUserId) {
        adding = this.#unsavedRows
        this.#unsavedRows = new Map()
      }
      kept.rows = mergeUsageCounts(kept.rows, adding.values())
      change(kept)
      return kept
    })
    await changing.catch((error) => {
      // saving failed, so keep these counts and save them together with the next ones
      if (uid === this.#unsavedRowsUserId) addUsageCounts(this.#unsavedRows, adding.values())
      throw error
    })
  }

  #save = (): Promise<void> =>
    this.#changeSavedQueue(() => {}).catch((error) =>
      this.host.log('warn', "analytics: couldn't save the queue", error),
    )

  /** Sends all waiting usage counts. If they are already being sent, returns the same promise. */
  flush(): Promise<void> {
    this.#sending ??= this.#send()
      .catch((error) => this.host.log('warn', 'analytics: sending failed', error))
      .finally(() => {
        this.#sending = null
      })
    return this.#sending
  }

  async #send(): Promise<void> {
    const { host } = this
    for (;;) {
      const uid = host.userId()
      if (uid === null) return
      const batch = await this.#take()
      if (!batch) return
      const taken = await host.send(batch.rows, batch.id)
      // stop if the service wants the rows later, or if the account has changed since the request
      if (taken === 'later' || host.userId() !== uid) return
      if (taken !== 'taken')
        host.log('warn', `analytics: the server refused ${batch.rows.length} rows (${taken.refused})`)
      await this.#changeSavedQueue((kept) => {
        if (kept.sending?.id === batch.id) kept.sending = null
      })
    }
  }

  /** Returns the next rows to send, or null. Rows that were sent without an acknowledgement come first. */
  async #take(): Promise<Batch | null> {
    let batch: Batch | null = null
    const first = firstUsageDay(this.host.now())
    await this.#changeSavedQueue((kept) => {
      kept.rows = kept.rows.filter(({ day }) => day >= first)
      const rows = kept.sending ? [] : kept.rows.splice(0, USAGE_BATCH_ROWS)
      if (rows.length > 0) kept.sending = { id: this.host.newId(), rows }
      batch = kept.sending
    })
    return batch
  }

  async close(timeoutMs = CLOSE_TIMEOUT_MS): Promise<void> {
    if (this.#closed) return
    this.#closed = true
    this.#endSave?.()
    this.#endSend?.()
    if (this.#unsavedRows.size > 0) await this.#save()
    if (this.host.userId() === null) return
    let endWait = () => {}
    const late = new Promise<void>((done) => {
      endWait = this.host.time.after(timeoutMs, done)
    })
    await Promise.race([this.flush(), late])
    endWait()
  }
}

/** Whether a value is a time in ms that JavaScript's dates can represent. */
const isValidTime = (at: unknown): at is number => typeof at === 'number' && Math.abs(at) <= 8.64e15

function addUsageCounts(rows: Map<string, UsageRow>, added: Iterable<UsageRow>) {
  for (const row of added) {
    const key = usageRowKey(row)
    const count = Math.min((rows.get(key)?.count ?? 0) + row.count, MAX_ROW_COUNT)
    rows.set(key, { ...row, count })
  }
}

function mergeUsageCounts(rows: readonly UsageRow[], added: Iterable<UsageRow>): UsageRow[] {
  const all = new Map(rows.map((row) => [usageRowKey(row), row]))
  addUsageCounts(all, added)
  return [...all.values()]
}

function parseSavedQueue(record: unknown): SavedQueue {
  const { v, uid, rows, sending } = (record ?? {}) as Partial<SavedQueue>
  if (v !== 1 || !Array.isArray(rows)) return { v: 1, uid: null, rows: [], sending: null }
  const isSent = typeof sending?.id === 'string' && Array.isArray(sending.rows)
  return {
    v: 1,
    uid: typeof uid === 'string' ? uid : null,
    rows: rows.filter(isRow),
    sending: isSent ? { id: sending.id, rows: sending.rows.filter(isRow) } : null,
  }
}

const isRow = (row: Partial<UsageRow> | null): row is UsageRow =>
  typeof row === 'object' &&
  row !== null &&
  [row.day, row.file, row.library, row.asset].every((text) => typeof text === 'string') &&
  isAssetType(row.type) &&
  isUsageAction(row.action) &&
  Number.isInteger(row.count) &&
  row.count! >= 1
