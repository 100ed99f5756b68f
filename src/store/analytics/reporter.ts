import { formatUtcDay } from '../../shared/library-usage/calendar.ts'
import { createUsageSnapshot } from '../../shared/library-usage/count-usage.ts'
import type { UsageSnapshot } from '../../shared/library-usage/usage.ts'
import type { NodeChange } from '../../shared/schema/index.ts'
import { countsLibraryUsage, type FileMeta } from '../../shared/store/records.ts'
import type { TimeSource } from '../cloud/link-host.ts'
import type { Log } from '../log.ts'
import type { SharedRecord } from './queue.ts'

/** How long a file must be unchanged before its use of libraries is reported, in ms. */
const IDLE_MS = 5 * 60_000

export interface ReporterHost {
  signedIn(): boolean
  /** Sends a report to the service. `key` is the file's key at the service. */
  send(key: string, snapshot: UsageSnapshot): Promise<void>
  getMeta(fileKey: string): FileMeta | null
  headSeq(fileKey: string): Promise<number>
  nodes(fileKey: string): Promise<Iterable<NodeChange>>
  record: SharedRecord
  time: Pick<TimeSource, 'after'>
  /** Returns the current time, in ms since 1970. */
  now(): number
  log: Log
}

interface LastReport {
  day: string
  headSeq: number
  hash: string
}

type State = Record<string, LastReport>

function reportedFiles(record: unknown): State {
  const { v, files } = (record ?? {}) as { v?: unknown; files?: State | null }
  return v === 1 && typeof files === 'object' && files !== null ? files : {}
}

/**
 * Reports to the service which library components, styles and variables a file uses. Does so at most once a day, and
 * only for organisations' files.
 */
export class UsageReporter {
  readonly #idle = new Map<string, () => void>()
  readonly #running = new Map<string, Promise<void>>()
  #closed = false

  constructor(private readonly host: ReporterHost) {}

  #reportKeyOf(fileKey: string) {
    const meta = this.host.getMeta(fileKey)
    return meta?.space && countsLibraryUsage(meta) ? meta.space.key : null
  }

  reportWhenIdle(fileKey: string): void {
    if (this.#closed || !this.#reportKeyOf(fileKey)) return
    this.#idle.get(fileKey)?.()
    const end = this.host.time.after(IDLE_MS, () => void this.reportNow(fileKey))
    this.#idle.set(fileKey, end)
  }

  async reportNow(fileKey: string): Promise<void> {
    this.#idle.get(fileKey)?.()
    this.#idle.delete(fileKey)
    if (!this.#closed) await this.startOrJoinReport(fileKey)
  }

  /** Reports a file's use of libraries. Errors are logged, so the returned promise never rejects. */
  startOrJoinReport(fileKey: string): Promise<void> {
    const running =
      this.#running.get(fileKey) ??
      this.#report(fileKey)
        .catch((error) => this.host.log('warn', `analytics: ${fileKey}'s usage snapshot`, error))
        .finally(() => this.#running.delete(fileKey))
    this.#running.set(fileKey, running)
    return running
  }

  async #report(fileKey: string): Promise<void> {
    const { host } = this
    const key = this.#reportKeyOf(fileKey)
    if (!key || !host.signedIn()) return
    const last = reportedFiles(await host.record.read())[fileKey]
    const day = formatUtcDay(host.now())
    if (last?.day === day) return
    const headSeq = await host.headSeq(fileKey)
    if (last?.headSeq === headSeq) return
    const snapshot = createUsageSnapshot(await host.nodes(fileKey))
    if (last?.hash !== snapshot.hash) await host.send(key, snapshot)
    await host.record.change((record) => {
      const there = Object.entries(reportedFiles(record)).filter(([each]) => host.getMeta(each))
      return {
        v: 1,
        files: { ...Object.fromEntries(there), [fileKey]: { day, headSeq, hash: snapshot.hash } },
      }
    })
  }

  close(): void {
    this.#closed = true
    for (const end of this.#idle.values()) end()
    this.#idle.clear()
  }
}
