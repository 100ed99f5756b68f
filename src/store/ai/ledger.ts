/*
 * Checks the usage of AI features, adds it up by calendar month and pages through it from newest
 * to oldest. The two parse functions turn input from outside into checked values before the ledger
 * is called. The ledger keeps no month in memory: it reads the files it needs on each call, and
 * `add` writes the whole month back. Calls of `add` must therefore run one after another, or a
 * later write would drop the entry of an earlier one.
 */
import { AI_ACTION_LIST, type AiAction, type AiBalance, type AiUsageEntry } from '../../shared/ai/actions.ts'
import { isObject } from '../../shared/json.ts'
import type { AiHistoryQuery, StoredAiUsage } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { type AiFiles, readOrSetAsideAiRecord } from './files.ts'

/**
 * Only the list of entries is cut to this length. The sums of a month still include the entries
 * that were dropped.
 */
export const MAX_ENTRIES = 5000
const MAX_AMOUNT = 1e12
const MONTH = /^\d{4}-(?:0[1-9]|1[0-2])$/
/**
 * Doesn't match files that were set aside, such as "2027-02.json.damaged-…", so the history skips
 * them.
 */
const MONTH_FILE = /^(\d{4}-(?:0[1-9]|1[0-2]))\.json$/

interface Month {
  v: 1
  month: string
  used: number
  runs: number
  byAction: Partial<Record<AiAction, number>>
  entries: StoredAiUsage[]
}

/**
 * The epsilon lifts values that binary fractions store slightly too low: 1.005 gives 1.01, whereas
 * 1.005 * 100 alone is 100.49999999999999 and would give 1.
 */
export const roundToCents = (value: number): number => Math.round((value + Number.EPSILON) * 100) / 100
const finiteOrZero = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0)

/** Returns the month of a time in the form "2027-01", in the device's time zone. */
export function monthOf(time: number): string {
  const date = new Date(time)
  // The zero before a single-digit month makes the order of the text the same as the order of
  // time, which `#months` needs for sorting.
  return `${date.getFullYear()}-${String(date.getMonth() + 1).padStart(2, '0')}`
}

const truncatedText = (value: unknown, maxLength: number): string | null =>
  typeof value === 'string' && value ? value.slice(0, maxLength) : null

export function parseUsageEntry(rawEntry: unknown): AiUsageEntry {
  if (!isObject(rawEntry)) throw invalidInputError('ai.record: expected an entry')
  const { action, local, ok } = rawEntry
  if (!AI_ACTION_LIST.includes(action as AiAction))
    throw invalidInputError(`ai.record: unknown action ${action}`)
  const providerId = truncatedText(rawEntry.providerId, 120)
  if (!providerId) throw invalidInputError('ai.record: providerId is required')
  const measure = (field: 'input' | 'output' | 'images' | 'credits') => {
    const value = Number(rawEntry[field] ?? 0)
    // The condition is negated as a whole so that NaN, for which the comparisons are false, is
    // refused too.
    if (!(value >= 0 && value <= MAX_AMOUNT))
      throw invalidInputError(`ai.record: ${field} must be a number ≥ 0`)
    return value
  }
  const model = truncatedText(rawEntry.model, 200)
  return {
    action: action as AiAction,
    providerId,
    ...(model && { model }),
    input: Math.round(measure('input')),
    output: Math.round(measure('output')),
    images: Math.round(measure('images')),
    credits: roundToCents(measure('credits')),
    fileKey: truncatedText(rawEntry.fileKey, 64),
    orgId: truncatedText(rawEntry.orgId, 64),
    local: local === true,
    ok: ok !== false,
  }
}

/**
 * Records each use of an AI feature, in one file per month. The file is read again before each change, because another
 * page may have changed it.
 */
export class AiUsageLedger {
  constructor(
    private readonly files: AiFiles,
    private readonly log: Log,
  ) {}

  async add(entry: StoredAiUsage): Promise<void> {
    const month = await this.#read(monthOf(entry.at))
    month.used = roundToCents(month.used + entry.credits)
    month.runs++
    if (entry.credits > 0)
      month.byAction[entry.action] = roundToCents((month.byAction[entry.action] ?? 0) + entry.credits)
    month.entries = [...month.entries, entry].slice(-MAX_ENTRIES)
    await this.files.write(`usage/${month.month}.json`, JSON.stringify(month))
  }

  async balance(allowance: unknown, now: number): Promise<AiBalance> {
    const { month, used, byAction } = await this.#read(monthOf(now))
    const allowed = Math.max(0, Math.round(finiteOrZero(allowance)))
    const date = new Date(now)
    return {
      month,
      used,
      allowance: allowed,
      remaining: Math.max(0, roundToCents(allowed - used)),
      byAction,
      resetsAt: new Date(date.getFullYear(), date.getMonth() + 1, 1).getTime(),
    }
  }

  async history(query: AiHistoryQuery, now: number) {
    // A missing, invalid or zero limit becomes 50. Others are held between 1 and 500.
    const limit = Math.min(500, Math.max(1, Math.floor(finiteOrZero(Number(query.limit)) || 50)))
    const months = query.month ? [query.month] : await this.#months(now)
    // A cursor is a month and the number of its newest entries to skip, such as "2027-01:1".
    const [from, index] = query.cursor?.split(':') ?? [months[0]!, '0']
    const entries: StoredAiUsage[] = []
    const first = months.indexOf(from!)
    if (first < 0) return { entries, cursor: null }
    let skip = Number(index)
    for (const [at, month] of months.entries()) {
      if (at < first) continue
      const all = (await this.#read(month)).entries.reverse()
      // With a limit of 2 and one entry found in February, `end` in January is 0 + 2 - 1 = 1. If
      // January has two entries, the cursor becomes "2027-01:1".
      const end = skip + limit - entries.length
      entries.push(...all.slice(skip, end))
      if (entries.length === limit) {
        const next = months[at + 1]
        return { entries, cursor: end < all.length ? `${month}:${end}` : next ? `${next}:0` : null }
      }
      skip = 0
    }
    return { entries, cursor: null }
  }

  async #months(now: number): Promise<string[]> {
    const names = await this.files.list('usage')
    const found = names.flatMap((name) => MONTH_FILE.exec(name)?.[1] ?? [])
    // The current month is added even if it has no file yet, so the list is never empty and a
    // history without a cursor has a month to start at.
    return [...new Set([monthOf(now), ...found])].sort().reverse()
  }

  async #read(month: string): Promise<Month> {
    const kept = (await readOrSetAsideAiRecord(this.files, `usage/${month}.json`, this.log)) ?? {}
    if (!Array.isArray(kept.entries)) return { v: 1, month, used: 0, runs: 0, byAction: {}, entries: [] }
    return {
      ...kept,
      v: 1,
      month,
      used: finiteOrZero(kept.used),
      runs: finiteOrZero(kept.runs),
      byAction: isObject(kept.byAction) ? { ...kept.byAction } : {},
      entries: kept.entries.filter((entry) => isObject(entry) && typeof entry.id === 'string') as never,
    }
  }
}

export function parseHistoryQuery(value: unknown): AiHistoryQuery {
  const query = (isObject(value) ? value : {}) as AiHistoryQuery
  // The month becomes part of a file name in `#read`, so nothing but digits and a hyphen may pass.
  if (query.month != null && !MONTH.test(query.month)) throw invalidInputError('ai.history: month is YYYY-MM')
  if (query.cursor != null && !/^\d{4}-(?:0[1-9]|1[0-2]):\d{1,9}$/.test(query.cursor))
    throw invalidInputError('ai.history: bad cursor')
  return query
}
