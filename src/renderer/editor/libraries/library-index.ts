import type { LibraryVersion } from '../../../shared/store/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { perFile } from '../per-file.ts'
import type { LibraryAccess } from '../source/contract.ts'
import { Listeners } from '../source/listeners.ts'
import { assets } from '../variables/variable-index.ts'
import { type LibraryPayloads, readPayloads } from './payloads.ts'

/** Replaced at every change, never changed. */
export interface LibraryState {
  /** The file can use libraries. */
  on: boolean
  /** Until they were read for the first time. */
  loading: boolean
  /** Keys of the libraries added to the file. */
  enabled: readonly string[]
  /** Latest versions of those, and of every library that the file holds a copy from. */
  manifests: ReadonlyMap<string, LibraryVersion>
  names: ReadonlyMap<string, string>
}

const OFF: LibraryState = { on: false, loading: false, enabled: [], manifests: new Map(), names: new Map() }
/** Opening a file comes first. */
const AFTER_OPEN_MS = 3000

type FileParts = Pick<EditorController, 'engine' | 'source'>

/** What an open file knows about its libraries. */
export class LibraryIndex {
  #state = OFF
  readonly #access: LibraryAccess | undefined
  readonly #listeners = new Listeners()
  readonly #offs: (() => void)[] = []
  #running: Promise<void> | null = null
  #again = false
  readonly #previews = new Map<string, Promise<LibraryPayloads>>()
  /** What `previewPayloads` has answered already. */
  readonly previews = new Map<string, LibraryPayloads>()

  constructor(private readonly ed: FileParts) {
    const access = ed.source.libraries
    if (!access) return
    this.#access = access
    this.#state = { ...OFF, on: true, loading: true, enabled: access.enabled() }
    const timer = setTimeout(() => void this.#readAhead(), AFTER_OPEN_MS)
    this.#offs.push(
      access.onChange((news) => {
        if (news.type === 'enabled') return void this.#readAhead()
        this.#previews.delete(news.libraryFileKey)
        void this.refresh()
      }),
      () => clearTimeout(timer),
    )
  }

  readonly get = (): LibraryState => this.#state
  readonly subscribe = (listener: () => void): (() => void) => {
    if (this.#state.loading) void this.refresh()
    return this.#listeners.add(listener)
  }

  /** A large library takes a while: the first picker needn't wait for it. */
  async #readAhead() {
    await this.refresh()
    for (const library of this.#state.enabled) await this.previewPayloads(library)
  }

  /** Whoever asks while libraries are read waits until they were read once more. */
  refresh(): Promise<void> {
    if (!this.#access) return Promise.resolve()
    this.#again = true
    this.#running ??= this.#run(this.#access)
    return this.#running
  }

  async #run(access: LibraryAccess) {
    try {
      while (this.#again) {
        this.#again = false
        await this.#read(access)
      }
    } finally {
      this.#running = null
    }
  }

  async #read(access: LibraryAccess) {
    const { ed } = this
    if (ed.engine.destroyed) return
    const enabled = access.enabled()
    const { collections, variables, styles } = assets(ed).library
    const copied = [...collections, ...variables, ...styles].map(({ node }) => node.sourceLibraryKey!)
    const manifests = new Map<string, LibraryVersion>()
    const names = new Map(this.#state.names)
    for (const library of new Set([...enabled, ...copied])) {
      // one that is gone keeps the name it had
      const [name, manifest] = await Promise.all([
        access.fileName(library).catch(() => null),
        access.version(library).catch(() => null),
      ])
      if (name) names.set(library, name)
      if (manifest) manifests.set(library, manifest)
    }
    this.#state = { on: true, loading: false, enabled, manifests, names }
    this.#listeners.emit()
  }

  /** A library's latest version; null when it can't be read. */
  async manifest(library: string): Promise<LibraryVersion | null> {
    return (
      this.#state.manifests.get(library) ?? (await this.#access?.version(library).catch(() => null)) ?? null
    )
  }

  /**
   * The styles, variables and collections of a library's latest version, read once until it publishes again. What
   * can't be read is asked for anew the next time.
   */
  previewPayloads(library: string): Promise<LibraryPayloads> {
    const known = this.#previews.get(library)
    if (known) return known
    // a newer version may have been published meanwhile
    const isLatest = () => this.#previews.get(library) === reading
    const reading: Promise<LibraryPayloads> = this.#readPreviews(library).then(
      (payloads) => {
        if (isLatest()) this.previews.set(library, payloads)
        return payloads
      },
      () => {
        if (isLatest()) this.#previews.delete(library)
        return new Map()
      },
    )
    this.#previews.set(library, reading)
    return reading
  }

  async #readPreviews(library: string): Promise<LibraryPayloads> {
    const access = this.#access
    const manifest = access && (await access.version(library))
    const wants = manifest?.assets.filter(({ kind }) => kind === 'STYLE' || kind.startsWith('VARIABLE')) ?? []
    return access && wants.length > 0 ? readPayloads(await access.payloads(library, wants)) : new Map()
  }

  dispose(): void {
    for (const off of this.#offs.splice(0)) off()
    this.#previews.clear()
    this.previews.clear()
  }
}

export const librariesOf = perFile((ed: FileParts) => new LibraryIndex(ed))
