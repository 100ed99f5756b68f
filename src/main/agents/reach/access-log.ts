/*
 * Keeps the newest accesses in memory and in a file of JSON lines, which is read at first use.
 * Reading, appending and clearing go through one queue, so each step sees the array and file that
 * the previous one left. Most appends add a single line; the file is rewritten only when it has
 * grown well past the limit.
 */
import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { AccessLogEntry } from '../../../shared/agents/reach/access.ts'
import { REACH_LIMITS } from '../../../shared/agents/reach/limits.ts'
import { isReachCapability } from '../../../shared/agents/reach/settings.ts'
import { isObject } from '../../../shared/json.ts'
import { writeFileAtomically } from '../../fonts/file-access.ts'

export type AccessEntry = AccessLogEntry

const MOST_DETAIL = 300
/**
 * If the limit were 1000, the file could grow to 1250 lines, and the next append would cut it back
 * to 1000.
 */
const MOST_LINES = REACH_LIMITS.log * 1.25

/**
 * Log of all accesses to data outside the open file, with one entry per line. Errors while writing it are ignored, so
 * that a full disk doesn't stop tool calls.
 */
export class AccessLog {
  readonly #path: string
  #entries: AccessEntry[] | null = null
  /** Number of lines in the file, including unreadable ones. */
  #lines = 0
  #queue: Promise<unknown> = Promise.resolve()

  constructor(path: string) {
    this.#path = path
  }

  async append({ detail, ...entry }: AccessEntry): Promise<void> {
    const added = this.#runInTurn(async (entries) => {
      const kept = { ...entry, ...(detail && { detail: detail.slice(0, MOST_DETAIL) }) }
      entries.push(kept)
      // Removes the oldest entries. Below the limit the count is negative, and `splice` then
      // removes nothing.
      entries.splice(0, entries.length - REACH_LIMITS.log)
      // The rewrite already contains the new entry, so it must not be appended as well.
      if (++this.#lines > MOST_LINES) return this.#write(entries)
      await mkdir(dirname(this.#path), { recursive: true })
      await appendFile(this.#path, toLine(kept), { mode: 0o600 })
    })
    await added.catch((error) => console.warn('[agents] the access log:', error.message))
  }

  newestFirst(): Promise<AccessEntry[]> {
    return this.#runInTurn(async (entries) => entries.toReversed())
  }

  clear(): Promise<void> {
    return this.#runInTurn(async (entries) => {
      // The file comes first: if writing fails, the entries in memory still match it.
      await this.#write([])
      entries.length = 0
    })
  }

  async #write(entries: readonly AccessEntry[]): Promise<void> {
    await writeFileAtomically(this.#path, entries.map(toLine).join(''))
    // Set only after a successful write, so the next append tries a failed rewrite again.
    this.#lines = entries.length
  }

  #runInTurn<T>(work: (entries: AccessEntry[]) => Promise<T>): Promise<T> {
    const run = this.#queue.then(async () => work((this.#entries ??= await this.#read())))
    // The queue swallows the error so that later work still runs, while the caller gets it through
    // `run`.
    this.#queue = run.catch(() => {})
    return run
  }

  async #read(): Promise<AccessEntry[]> {
    const text = await readFile(this.#path, 'utf8').catch(() => '')
    const lines = text.split('\n').filter((line) => line.trim())
    this.#lines = lines.length
    return lines.flatMap(parseLine).slice(-REACH_LIMITS.log)
  }
}

const toLine = (entry: AccessEntry) => `${JSON.stringify(entry)}\n`

/**
 * Returns a list so that `flatMap` drops damaged lines, such as one that was only half written.
 */
function parseLine(line: string): AccessEntry[] {
  try {
    const entry: unknown = JSON.parse(line)
    const isEntry =
      isObject(entry) &&
      typeof entry.at === 'number' &&
      isReachCapability(entry.capability) &&
      typeof entry.tool === 'string'
    return isEntry ? [entry as unknown as AccessEntry] : []
  } catch {
    return []
  }
}
