import { createHash } from 'node:crypto'
import { readdir, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { StorageCall } from '../../shared/plugins/plugin-calls.ts'
import { writeFileAtomically } from '../fonts/file-access.ts'
import { readJsonFile } from './plugin-files.ts'

const QUOTA_BYTES = 5 * 1024 * 1024
const QUOTA_TEXT = 'clientStorage: the plugin has used up its 5 MB of storage'
const MAX_KEY = 10_000
const MAX_DEPTH = 100

interface Stored {
  json: unknown
  size: number
}
type Data = ReadonlyMap<string, Stored>

/**
 * Matches "$bytes", the key that marks binary data in the JSON file. If a plugin's own object has such a key, one more
 * "$" is added to tell them apart.
 */
const BYTES_KEY = /^\$+bytes$/

/** Converts a value to the form in which it is stored as JSON, and calculates its size for the quota. */
export function encodeValue(value: unknown, depth = 0): Stored {
  if (depth > MAX_DEPTH) throw new Error('clientStorage: the value is nested too deeply')
  if (typeof value === 'string') return { json: value, size: value.length }
  if (value === null || typeof value === 'boolean' || typeof value === 'number') {
    const json = typeof value === 'number' && !Number.isFinite(value) ? null : value
    return { json, size: String(json).length }
  }
  if (value instanceof Uint8Array)
    return { json: { $bytes: Buffer.from(value).toString('base64') }, size: value.length }
  if (typeof value !== 'object') throw new Error(`clientStorage: a ${typeof value} can't be stored`)
  if (Array.isArray(value)) {
    const items = value.map((each) => encodeValue(each ?? null, depth + 1))
    const inside = items.reduce((sum, { size }) => sum + size, 0)
    return { json: items.map(({ json }) => json), size: 2 + inside + Math.max(0, items.length - 1) }
  }
  let size = 2
  const members = Object.entries(value).flatMap(([key, each]): [string, unknown][] => {
    if (each === undefined) return []
    const stored = encodeValue(each, depth + 1)
    size += JSON.stringify(key).length + stored.size + 2
    return [[BYTES_KEY.test(key) ? `$${key}` : key, stored.json]]
  })
  return { json: Object.fromEntries(members), size }
}

export function decodeValue(stored: unknown): unknown {
  if (typeof stored !== 'object' || stored === null) return stored
  if (Array.isArray(stored)) return stored.map(decodeValue)
  const members = Object.entries(stored)
  const [[key, value] = []] = members
  if (members.length === 1 && key === '$bytes' && typeof value === 'string')
    return new Uint8Array(Buffer.from(value, 'base64'))
  return Object.fromEntries(
    members.map(([name, each]) => [BYTES_KEY.test(name) ? name.slice(1) : name, decodeValue(each)]),
  )
}

const sizeOf = (data: Data, except?: string) =>
  [...data].reduce((sum, [key, { size }]) => sum + (key === except ? 0 : key.length + size), 0)

/**
 * Data that plugins store on this device, in one file for each plugin. A call resolves only when its change has been
 * written to disk.
 */
export class ClientStorage {
  readonly #folder: string
  readonly #quota: number
  #data = new Map<string, Data>()
  #queues = new Map<string, Promise<unknown>>()

  constructor(folder: string, quota = QUOTA_BYTES) {
    this.#folder = folder
    this.#quota = quota
  }

  async call({ pluginId, op, key, value }: Partial<StorageCall>): Promise<unknown> {
    if (typeof pluginId !== 'string' || !pluginId || pluginId.length > 200)
      throw new Error('clientStorage: no plugin')
    const run = () => this.#run(pluginId, op, key, value)
    const before = this.#queues.get(pluginId) ?? Promise.resolve()
    const answer = before.then(run, run)
    this.#queues.set(pluginId, answer)
    return answer
  }

  async #run(pluginId: string, op: unknown, key: unknown, value: unknown): Promise<unknown> {
    const data = await this.#load(pluginId)
    if (op === 'keys') return [...data.keys()]
    if (op !== 'get' && op !== 'set' && op !== 'delete')
      throw new Error('clientStorage: get, set, delete or keys')
    if (typeof key !== 'string' || key.length > MAX_KEY)
      throw new Error('clientStorage: the key must be a string')
    if (op === 'get') return decodeValue(data.get(key)?.json)
    const next = new Map(data)
    if (op === 'delete') {
      if (!next.delete(key)) return undefined
    } else {
      if (value === undefined) throw new Error("clientStorage: the value can't be undefined")
      const stored = encodeValue(value)
      if (key.length + stored.size + sizeOf(data, key) > this.#quota) throw new Error(QUOTA_TEXT)
      next.set(key, stored)
    }
    await this.#persist(pluginId, next)
    this.#data.set(pluginId, next)
    return undefined
  }

  /**
   * Returns the path of a plugin's file. Its name is a hash, because IDs may contain characters that aren't allowed in
   * file names.
   */
  #path(pluginId: string) {
    return join(this.#folder, `${createHash('sha256').update(pluginId).digest('hex')}.json`)
  }

  async #load(pluginId: string): Promise<Data> {
    const known = this.#data.get(pluginId)
    if (known) return known
    const path = this.#path(pluginId)
    await this.#deleteUnfinishedWrites(path)
    const found = await readJsonFile(path)
    const value = found && 'value' in found ? found.value : undefined
    const sound = typeof value === 'object' && value !== null && !Array.isArray(value)
    // Rename the damaged file, so that the next write doesn't replace it and it can still be repaired.
    if (found && !sound) await rename(path, `${path}.broken`)
    const entries = sound ? Object.entries(value) : []
    const data = new Map(
      entries.map(([key, json]) => [key, { json, size: encodeValue(decodeValue(json)).size }]),
    )
    this.#data.set(pluginId, data)
    return data
  }

  /** Deletes the temporary files of writes that were interrupted when the application ended. */
  async #deleteUnfinishedWrites(path: string) {
    const files = await readdir(this.#folder).catch(() => [])
    const begun = files.filter((file) => file.startsWith(basename(path)) && file.endsWith('.tmp'))
    for (const file of begun) await rm(join(this.#folder, file), { force: true })
  }

  async #persist(pluginId: string, data: Data): Promise<void> {
    const path = this.#path(pluginId)
    if (data.size === 0) return rm(path, { force: true })
    const entries = [...data].map(([key, { json }]) => [key, json])
    await writeFileAtomically(path, JSON.stringify(Object.fromEntries(entries)))
  }
}
