import { isObject } from '../../shared/json.ts'
import { DAY, formatUtcDay } from '../../shared/library-usage/calendar.ts'
import type { SendResult } from '../analytics/queue.ts'
import type { Log } from '../log.ts'
import { type AiFiles, readOrSetAsideAiRecord } from './files.ts'
import { roundToCents } from './ledger.ts'

const FILE = 'reports.json'
const MAX_ROWS = 200
const KEPT_DAYS = 35
const REPORT_DELAY_MS = 60_000
const CLOSE_TIMEOUT_MS = 2000

/** Credits that a member of an organisation used on one day, in one type of file. */
export interface ReportRow {
  orgId: string
  /** Day in UTC, such as "2027-01-31". */
  day: string
  editorType: string
  /** Credits that were spent on this day so far. */
  credits: number
}
interface KeptRow extends ReportRow {
  uid: string
  /** The value of `credits` that the service has last accepted. */
  sent: number
}

export interface ReportsServer {
  /** Returns the id of the signed-in user, or null. */
  userId(): string | null
  send(rows: ReportRow[]): Promise<SendResult>
}

export interface ReportsHost {
  files: AiFiles
  log: Log
  now(): number
  /** Calls `run` after `ms` milliseconds. Returns a function that cancels this. */
  after(ms: number, run: () => void): () => void
  /** Runs a task when all earlier reads and writes of AI records have finished. */
  runInQueue<T>(task: () => Promise<T>): Promise<T>
}

/**
 * Reports to organisations how many AI credits their members have used. Unsent reports are saved while the device is
 * offline. They are only sent under the account that used the credits.
 */
export class AiReports {
  /** The cloud service, once the store is connected to it. */
  server: ReportsServer | null = null
  #rows: KeptRow[] | null = null
  #endWait = () => {}
  #sending: Promise<void> | null = null
  #closed = false

  constructor(private readonly host: ReportsHost) {}

  /** Adds credits to the user's sum for the day. Must be called inside `runInQueue`. */
  async addCredits({ credits, ...place }: ReportRow): Promise<void> {
    const uid = this.server?.userId()
    if (!uid) return
    const rows = await this.#load()
    const known = rows.find(
      (row) =>
        row.uid === uid &&
        row.orgId === place.orgId &&
        row.day === place.day &&
        row.editorType === place.editorType,
    )
    if (known) known.credits = roundToCents(known.credits + credits)
    else rows.push({ ...place, uid, credits: roundToCents(credits), sent: 0 })
    await this.#save()
    this.scheduleReport()
  }

  /** Schedules a report one minute after the last use, so that many uses in a row cause only one request. */
  scheduleReport(): void {
    this.#endWait()
    // a report that is being sent may lack the latest credits, so another one follows it
    const flush = () => void Promise.resolve(this.#sending).then(() => this.flush())
    if (!this.#closed) this.#endWait = this.host.after(REPORT_DELAY_MS, flush)
  }

  /** Sends all unsent credit sums now. If they are already being sent, returns the same promise. */
  flush(): Promise<void> {
    this.#sending ??= this.#send()
      .catch((error) => this.host.log('warn', 'ai: sending usage failed', error))
      .finally(() => {
        this.#sending = null
      })
    return this.#sending
  }

  async pending(): Promise<ReportRow[]> {
    const uid = this.server?.userId()
    return (await this.#load()).filter((row) => row.uid === uid && row.credits !== row.sent).map(toReportRow)
  }

  /**
   * Sends the unsent credit sums to the service. Only reading and saving them happens inside `runInQueue`, the requests
   * themselves don't. Otherwise reading skills, which uses the same queue, would have to wait for the network.
   */
  async #send(): Promise<void> {
    const { host, server } = this
    const uid = server?.userId()
    const due = await host.runInQueue(() => this.#takeUnsentRows(uid))
    for (let at = 0; at < due.length; at += MAX_ROWS) {
      const rows = due.slice(at, at + MAX_ROWS)
      const said = rows.map(toReportRow)
      const taken = await server!.send(said)
      if (taken === 'later') this.scheduleReport()
      if (taken === 'later' || server!.userId() !== uid) return
      if (taken !== 'taken')
        host.log('warn', `ai: the server refused ${rows.length} usage rows (${taken.refused})`)
      await host.runInQueue(() => {
        for (const [i, row] of rows.entries()) row.sent = said[i]!.credits
        return this.#save()
      })
    }
  }

  /**
   * Returns the unsent credit sums of the signed-in user. Sums of other accounts are kept until those accounts sign in
   * again, but all sums older than 35 days are deleted.
   */
  async #takeUnsentRows(uid: string | null | undefined): Promise<KeptRow[]> {
    const all = await this.#load()
    const first = formatUtcDay(this.host.now() - KEPT_DAYS * DAY)
    this.#rows = all.filter(({ day }) => day >= first)
    if (this.#rows.length < all.length) await this.#save()
    return uid ? this.#rows.filter((row) => row.uid === uid && row.credits !== row.sent) : []
  }

  async #load(): Promise<KeptRow[]> {
    if (this.#rows) return this.#rows
    const { files, log } = this.host
    const kept = await readOrSetAsideAiRecord(files, FILE, log)
    this.#rows = Array.isArray(kept?.rows) ? kept.rows.filter(isRow) : []
    return this.#rows
  }

  #save(): Promise<void> {
    const { files, log } = this.host
    return files
      .write(FILE, JSON.stringify({ v: 1, rows: this.#rows }))
      .catch((error) => log('warn', "ai: couldn't save the usage reports", error))
  }

  async close(timeoutMs = CLOSE_TIMEOUT_MS): Promise<void> {
    if (this.#closed) return
    this.#closed = true
    this.#endWait()
    if (!this.#rows || !this.server?.userId()) return
    let end = () => {}
    const late = new Promise<void>((done) => {
      end = this.host.after(timeoutMs, done)
    })
    await Promise.race([this.flush(), late])
    end()
  }
}

const toReportRow = ({ orgId, day, editorType, credits }: KeptRow): ReportRow => ({
  orgId,
  day,
  editorType,
  credits,
})

const isRow = (row: unknown): row is KeptRow =>
  isObject(row) &&
  [row.uid, row.orgId, row.day, row.editorType].every((text) => typeof text === 'string') &&
  [row.credits, row.sent].every(Number.isFinite)
