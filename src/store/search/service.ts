import {
  CLIP_DIM,
  type FileMeta,
  isFileKey,
  libraryKeyOfFile,
  type SearchHit,
  type SearchRepository,
  StoreError,
  TEXT_DIM,
  type WorkspaceEvent,
} from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { SerialQueue } from '../serial-queue.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { checkFileKey, checkNodeIds, parseIndexEntry, parseSearchQuery } from './check-input.ts'
import type { IndexEntry } from './entries.ts'
import { decodeIndex, encodeIndex } from './index-file.ts'
import type { IndexFiles } from './index-storage.ts'
import { findBestMatches } from './rank.ts'

export interface SearchHost {
  files: IndexFiles
  getMeta(fileKey: string): FileMeta | null
  allFiles(): Iterable<FileMeta>
  /** Whether the current user may find the contents of a file. */
  isShown(file: FileMeta): boolean
  log: Log
  /** Calls `run` after `ms`. The returned function cancels this. */
  after(ms: number, run: () => void): () => void
}

/**
 * Whether the layers of a file can be found. Branches, files in Trash and files that the user can't open are left out,
 * as in the search of the home page.
 */
export const isSearchable = (ws: WorkspaceModel, file: FileMeta): boolean =>
  !(
    file.branch ||
    ws.isInTrash(file) ||
    !ws.isListed(file) ||
    ws.isAccessDenied(file.fileKey) ||
    (file.space && ws.account === null)
  )

/**
 * Minimum time between saves, in ms. While an editor indexes a file, it sends some layers every few seconds, and each
 * save writes the whole index.
 */
const SAVE_INTERVAL_MS = 10_000

const SUFFIX = '.idx'
const indexFileName = (fileKey: string) => fileKey + SUFFIX
const sizeOfEntry = ({ thumb }: IndexEntry) => (CLIP_DIM + TEXT_DIM) * 2 + thumb.length

/**
 * Keeps a search index for each file of the workspace. Unsaved entries are lost if the process is killed, but an editor
 * sends them again when it next checks the file. Errors are therefore only logged.
 */
export class SearchService {
  readonly #host: SearchHost
  readonly #queue = new SerialQueue()
  /** Loaded indexes: entries by layer id, for each file. */
  readonly #loadedIndexes = new Map<string, Map<string, IndexEntry>>()
  readonly #unwritten = new Set<string>()
  #cancelWrite: (() => void) | null = null
  #loadedAll: Promise<void> | null = null
  #closed = false

  constructor(host: SearchHost) {
    this.#host = host
  }

  createRepository(): SearchRepository {
    return {
      upsert: async (entries) => this.#upsert(entries),
      remove: async (fileKey, nodeIds) =>
        this.#remove(checkFileKey(fileKey), nodeIds && checkNodeIds(nodeIds)),
      versions: async (fileKey) => {
        const index = await this.#read(checkFileKey(fileKey))
        return Object.fromEntries([...(index ?? [])].map(([nodeId, { doc }]) => [nodeId, doc.version]))
      },
      query: async (query) => this.#query(query),
      thumb: async (fileKey, nodeId) => this.#thumb(checkFileKey(fileKey), nodeId),
      stats: async () => {
        const entries = [...this.#loadedIndexes.values()].flatMap((index) => [...index.values()])
        const bytes = entries.reduce((sum, entry) => sum + sizeOfEntry(entry), 0)
        return { files: this.#loadedIndexes.size, docs: entries.length, bytes }
      },
      clear: () => this.#queue.run(() => this.#clear()),
    }
  }

  handleWorkspaceEvent(event: WorkspaceEvent): void {
    if (event.type === 'file.deleted') this.#deleteIndexLater(event.fileKey)
  }

  /** Saves all indexes that have changed. */
  async close(): Promise<void> {
    this.#closed = true
    this.#cancelWrite?.()
    await this.#queue.run(() => this.#saveChangedIndexes())
  }

  async #upsert(entries: unknown): Promise<void> {
    if (!Array.isArray(entries)) throw invalidInputError('entries must be a list')
    const cleaned = entries.map(parseIndexEntry)
    const byFile = new Map<string, IndexEntry[]>()
    for (const entry of cleaned) {
      const { fileKey } = entry.doc
      byFile.set(fileKey, [...(byFile.get(fileKey) ?? []), entry])
    }
    await this.#queue.run(async () => {
      for (const [fileKey, added] of byFile) {
        if (!this.#host.getMeta(fileKey)) throw new StoreError('not-found', `search: no file ${fileKey}`)
        const index = (await this.#load(fileKey)) ?? new Map<string, IndexEntry>()
        for (const entry of added) index.set(entry.doc.nodeId, entry)
        this.#loadedIndexes.set(fileKey, index)
        this.#scheduleSave(fileKey)
      }
    })
  }

  #remove(fileKey: string, nodeIds: string[] | undefined): Promise<void> {
    return this.#queue.run(async () => {
      if (!nodeIds) return this.#deleteIndex(fileKey)
      const index = await this.#load(fileKey)
      if (!index || nodeIds.filter((nodeId) => index.delete(nodeId)).length === 0) return
      if (index.size > 0) this.#scheduleSave(fileKey)
      else await this.#deleteIndex(fileKey)
    })
  }

  async #query(asked: unknown): Promise<SearchHit[]> {
    const query = parseSearchQuery(asked)
    const library = query.libraryKey === undefined ? null : this.#fileOfLibrary(query.libraryKey)
    // the library isn't on this device, so there is nothing to search
    if (library === undefined) return []
    await this.#loadAll()
    const only = query.fileKey ?? library?.fileKey
    const files = new Map<string, FileMeta>()
    const entries: IndexEntry[] = []
    for (const [fileKey, index] of only
      ? [[only, this.#loadedIndexes.get(only)] as const]
      : this.#loadedIndexes) {
      const file = this.#host.getMeta(fileKey)
      if (!file) this.#deleteIndexLater(fileKey)
      else if (index && this.#host.isShown(file)) {
        files.set(fileKey, file)
        for (const entry of index.values()) entries.push(entry)
      }
    }
    const hits = await findBestMatches(entries, query, library?.fileKey)
    return hits.map((hit) => {
      const file = files.get(hit.doc.fileKey)!
      return { ...hit, libraryKey: libraryKeyOfFile(file), doc: { ...hit.doc, fileName: file.name } }
    })
  }

  #fileOfLibrary(key: string): FileMeta | undefined {
    for (const file of this.#host.allFiles())
      if (libraryKeyOfFile(file) === key && this.#host.isShown(file)) return file
    return undefined
  }

  async #thumb(fileKey: string, nodeId: string): Promise<Uint8Array | null> {
    const file = this.#host.getMeta(fileKey)
    if (!file || !this.#host.isShown(file)) return null
    return this.#queue.run(async () => {
      const thumb = (await this.#load(fileKey))?.get(nodeId)?.thumb
      if (!thumb || thumb instanceof Uint8Array) return thumb ?? null
      const bytes = await this.#host.files
        .readPart(indexFileName(fileKey), thumb.at, thumb.length)
        .catch(() => null)
      if (bytes?.length === thumb.length) return bytes
      this.#loadedIndexes.delete(fileKey)
      return null
    })
  }

  #read(fileKey: string) {
    return this.#queue.run(() => this.#load(fileKey))
  }

  /** Returns a file's index, from memory or from disk. Must be called from a task in the queue. */
  async #load(fileKey: string): Promise<Map<string, IndexEntry> | null> {
    const held = this.#loadedIndexes.get(fileKey)
    if (held) return held
    const { files, log } = this.#host
    const name = indexFileName(fileKey)
    let entries: IndexEntry[] | null
    try {
      const size = await files.size(name)
      if (size === null) return null
      entries = await decodeIndex(fileKey, { size, read: (at, length) => files.readPart(name, at, length) })
    } catch (error) {
      log('warn', `search: couldn't read the index of ${fileKey}`, error)
      return null
    }
    if (!entries) {
      log('info', `search: the index of ${fileKey} is from another version; starting it again`)
      await files.remove(name)
      return null
    }
    const index = new Map(entries.map((entry) => [entry.doc.nodeId, entry]))
    this.#loadedIndexes.set(fileKey, index)
    return index
  }

  /** Loads the indexes of all files. They are loaded once, and later calls return the same promise. */
  #loadAll(): Promise<void> {
    const loading = (this.#loadedAll ??= this.#readFolder())
    loading.catch(() => {
      if (this.#loadedAll === loading) this.#loadedAll = null
    })
    return loading
  }

  async #readFolder(): Promise<void> {
    const names = await this.#queue.run(() => this.#host.files.list())
    for (const name of names) {
      const fileKey = name.slice(0, -SUFFIX.length)
      if (!name.endsWith(SUFFIX) || !isFileKey(fileKey)) continue
      // load each index in a separate task, so that a thumbnail can be read in between
      await this.#queue.run(async () => {
        if (this.#host.getMeta(fileKey)) await this.#load(fileKey)
        else await this.#deleteIndex(fileKey)
      })
    }
  }

  #scheduleSave(fileKey: string) {
    this.#unwritten.add(fileKey)
    if (this.#closed) return
    this.#cancelWrite ??= this.#host.after(SAVE_INTERVAL_MS, () => {
      this.#cancelWrite = null
      void this.#queue.run(() => this.#saveChangedIndexes())
    })
  }

  async #saveChangedIndexes(): Promise<void> {
    for (const fileKey of [...this.#unwritten]) {
      this.#unwritten.delete(fileKey)
      await this.#write(fileKey).catch((error) => {
        this.#host.log('warn', `search: couldn't write the index of ${fileKey}`, error)
      })
    }
  }

  async #write(fileKey: string): Promise<void> {
    const index = this.#loadedIndexes.get(fileKey)
    if (!index) return
    const { files } = this.#host
    const entries = [...index.values()]
    const ends = entries.map(({ thumb }) => (thumb instanceof Uint8Array ? 0 : thumb.at + thumb.length))
    const end = ends.reduce((last, each) => Math.max(last, each), 0)
    const old = end > 0 ? await files.read(indexFileName(fileKey)).catch(() => null) : null
    // The saved file was deleted or truncated, and its thumbnails with it. An editor will index the document again.
    if (end > (old?.length ?? 0)) return void this.#loadedIndexes.delete(fileKey)
    const { bytes, places } = await encodeIndex(fileKey, entries, old)
    await files.write(indexFileName(fileKey), bytes)
    for (const [entry, thumb] of places) index.set(entry.doc.nodeId, { ...entry, thumb })
  }

  /** Deletes a file's index. Must be called from a task in the queue. */
  async #deleteIndex(fileKey: string): Promise<void> {
    this.#loadedIndexes.delete(fileKey)
    this.#unwritten.delete(fileKey)
    await this.#host.files.remove(indexFileName(fileKey))
  }

  #deleteIndexLater(fileKey: string) {
    void this.#queue
      .run(() => this.#deleteIndex(fileKey))
      .catch((error) => this.#host.log('warn', `search: couldn't delete the index of ${fileKey}`, error))
  }

  async #clear(): Promise<void> {
    this.#loadedIndexes.clear()
    this.#unwritten.clear()
    this.#loadedAll = null
    const { files } = this.#host
    for (const name of await files.list()) if (name.endsWith(SUFFIX)) await files.remove(name)
  }
}
