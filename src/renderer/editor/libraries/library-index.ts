import { E_BUSY, type EngineEvent, OK } from '../../../../engine/index.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import type { AssetVersion, LibraryDiff, LibraryRecord, LibraryVersion } from '../../../shared/store/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { perFileService } from '../file-services.ts'
import { whenIdle } from '../session/scheduling.ts'
import type { AvailableLibrary, LibraryAccess, PublishingOrg } from '../source/document-source.ts'
import { Listeners } from '../source/listeners.ts'
import {
  isComponentKind,
  type LibraryAssetCopy,
  listInstances,
  listLibraryAssetCopies,
  listOwnAssets,
} from './library-copies.ts'
import { correctPublishedVersions, type OwnLibrary } from './published-marks.ts'
import { decodeAssetNodes, type LibraryAssetNodes } from './read-payloads.ts'
import { type LibraryUpdate, listUpdates, withoutRemovals } from './updates.ts'

/** The state of the libraries that an open file uses. Each change creates a new object. */
export interface LibraryState {
  /** Whether the file can use libraries at all. */
  on: boolean
  /** Whether the libraries are still being read for the first time. */
  loading: boolean
  /** Whether the file is in Drafts. Such files can't be published. */
  inDrafts: boolean
  /** The keys of the libraries that are added to the file. */
  enabled: readonly string[]
  /** The record of this file as a library. Null if it was never published. */
  own: LibraryRecord | null
  /** The organisation to which the file belongs. */
  org: PublishingOrg | null
  /** The libraries that can be added to the file. */
  available: readonly AvailableLibrary[]
  /** The latest versions of all added libraries, and of those from which the file has copies. */
  manifests: ReadonlyMap<string, LibraryVersion>
  /** For each library, what has changed there since the file copied its assets. */
  diffs: ReadonlyMap<string, LibraryDiff>
  names: ReadonlyMap<string, string>
}

const NO_LIBRARIES: LibraryState = {
  on: false,
  loading: false,
  inDrafts: false,
  enabled: [],
  own: null,
  org: null,
  available: [],
  manifests: new Map(),
  diffs: new Map(),
  names: new Map(),
}
/**
 * How long to wait after a file was opened before reading its libraries, in ms. Opening the file would otherwise take
 * longer.
 */
const READ_DELAY_MS = 3000
/** Changes to the document are checked when the page is idle, but at the latest after this time. In ms. */
const IDLE_MS = 500
/**
 * How many times to try again to mark assets as published, and how many ms to wait in between. This fails while the
 * document is busy.
 */
const BUSY_RETRY = { tries: 40, ms: 250 }
const UPDATES_TOAST_MS = 8000

type FileParts = Pick<EditorController, 'engine' | 'source' | 'ui' | 'store'>

/** Keeps track of the libraries that an open file uses, and of the file itself as a library. */
class LibraryIndex {
  #state = NO_LIBRARIES
  readonly #access: LibraryAccess | undefined
  readonly #listeners = new Listeners()
  readonly #offs: (() => void)[] = []
  #running: Promise<void> | null = null
  #again = false
  readonly #previews = new Map<string, Promise<LibraryAssetNodes>>()
  /** The results of `loadPreviewNodes` that are already available. */
  readonly previews = new Map<string, LibraryAssetNodes>()

  /** Increases with each change to the document that may affect libraries. */
  #documentVersion = 0
  #copies: { version: number; list: LibraryAssetCopy[] } | null = null
  #unpublished: { version: number; state: LibraryState; answer: boolean } | null = null
  #seenCopies = ''
  #cancelLook: (() => void) | null = null
  #announced = false
  /**
   * Whether the file has received all changes that colleagues made before it was opened. Null until this is checked for
   * the first time.
   */
  #isUpToDate: boolean | null = null
  #announcementFrame = 0

  /**
   * The latest version of this file's library that was published from this page. Responses with an older version are
   * outdated.
   */
  #lastPublishedVersion = 0
  #ownLibrary: OwnLibrary | null = null
  #reconciledVersion = -1
  #retry: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly ed: FileParts) {
    const access = ed.source.libraries
    if (!access) return
    this.#access = access
    this.#state = {
      ...NO_LIBRARIES,
      on: true,
      loading: true,
      enabled: access.enabled(),
      inDrafts: access.inDrafts(),
    }
    const timer = setTimeout(() => void this.#readInAdvance(), READ_DELAY_MS)
    this.#offs.push(
      access.onChange((news) => {
        if (news.type === 'enabled') return void this.#readInAdvance()
        if (news.type === 'published' || news.type === 'status') this.#previews.delete(news.libraryFileKey)
        if (news.type === 'missed') this.#previews.clear()
        void this.refresh()
      }),
      ed.engine.on('DOCUMENT_CHANGED', (event) => this.#follow(event)),
      ed.engine.on('PEER_CHANGED', (event) => this.#follow(event)),
      () => clearTimeout(timer),
      () => clearTimeout(this.#retry),
      () => this.#cancelLook?.(),
      () => cancelAnimationFrame(this.#announcementFrame),
    )
  }

  readonly get = (): LibraryState => this.#state
  readonly subscribe = (listener: () => void): (() => void) => {
    if (this.#state.loading) void this.refresh()
    return this.#listeners.add(listener)
  }

  #set(state: LibraryState) {
    this.#state = state
    this.#listeners.emit()
  }

  // ---------------------------------------------------------------- following changes to the document

  #follow(event: EngineEvent<'DOCUMENT_CHANGED' | 'PEER_CHANGED'>) {
    if (event.plain) return
    this.#documentVersion++
    // Undo, redo and restoring a version also restore outdated marks that say which assets are published. Make sure
    // that they are corrected again.
    const back = event.kind === 'UNDO' || event.kind === 'REDO' || event.label === 'Restore version'
    if (back && this.#ownLibrary?.manifest) this.#reconciledVersion = -1
    this.#cancelLook ??= whenIdle(() => {
      this.#cancelLook = null
      this.#look()
    }, IDLE_MS)
  }

  #look() {
    if (this.ed.engine.destroyed || this.#state.loading) return
    if (this.#reconciledVersion < 0) void this.reconcile()
    if (this.#seenCopies !== this.#copiesText()) void this.refresh()
    else this.#listeners.emit()
  }

  #copiesText = () =>
    this.copies()
      .map(({ library, key, version }) => `${library}/${key}@${version}`)
      .join()

  /** Returns the file's copies of library assets. */
  copies(): LibraryAssetCopy[] {
    const { engine } = this.ed
    if (!this.#state.on || engine.destroyed) return []
    if (this.#copies?.version !== this.#documentVersion)
      this.#copies = { version: this.#documentVersion, list: listLibraryAssetCopies(engine) }
    return this.#copies.list
  }

  // ---------------------------------------------------------------- reading libraries

  /**
   * Reads the libraries and their contents in advance. Otherwise, the user would have to wait when opening a picker for
   * the first time.
   */
  async #readInAdvance() {
    await this.refresh()
    for (const library of this.#state.enabled) await this.loadPreviewNodes(library)
  }

  /**
   * Reads the libraries again. If they are already being read, they are read again after that. The promise resolves
   * when everything has been read.
   */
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
        await this.#read(access).catch((error) => {
          console.error("editor: libraries can't be read", error)
          if (this.#state.loading) this.#set({ ...this.#state, loading: false })
        })
      }
    } finally {
      this.#running = null
      // Wait for an animation frame before showing the message. A hidden page has no frames, so the message only
      // appears when the user returns.
      cancelAnimationFrame(this.#announcementFrame)
      this.#announcementFrame = requestAnimationFrame(() => this.#announceUpdates())
    }
  }

  async #read(access: LibraryAccess) {
    const { ed } = this
    if (ed.engine.destroyed) return
    const [own, available, org] = await Promise.all([
      this.readOwnLibrary(),
      access.available().catch(() => []),
      access.org(),
    ])
    if (ed.engine.destroyed) return
    if (own && (own.manifest?.version ?? 0) !== this.#reconciledVersion) this.#reconcileWith(own)
    const enabled = access.enabled()
    // Read the copies again. Some updates change only plain values, which doesn't increase `#documentVersion`.
    this.#copies = null
    const copies = this.copies()
    this.#seenCopies = this.#copiesText()
    const manifests = new Map<string, LibraryVersion>()
    const diffs = new Map<string, LibraryDiff>()
    const names = new Map(this.#state.names)
    for (const { fileKey, name } of available) names.set(fileKey, name)
    for (const library of new Set([...enabled, ...copies.map((copy) => copy.library)])) {
      if (library === access.libraryKey) continue
      const have: AssetVersion[] = copies.flatMap((copy) =>
        copy.library === library ? [{ key: copy.key, versionHash: copy.version }] : [],
      )
      // If a library no longer exists, it keeps its last known name.
      const [name, manifest, diff] = await Promise.all([
        names.has(library) ? null : access.fileName(library).catch(() => null),
        access.version(library).catch(() => null),
        have.length > 0 ? access.diff(library, have).catch(() => null) : null,
      ])
      if (name) names.set(library, name)
      if (manifest) manifests.set(library, manifest)
      if (diff) diffs.set(library, diff)
    }
    const record = own ? own.record : this.#state.own
    this.#set({
      on: true,
      loading: false,
      inDrafts: access.inDrafts(),
      enabled,
      own: record?.status === 'deleted' ? null : record,
      org,
      available,
      manifests,
      diffs,
      names,
    })
  }

  /** Returns a library's latest version, or null if it can't be read. */
  async manifest(libraryKey: string): Promise<LibraryVersion | null> {
    return (
      this.#state.manifests.get(libraryKey) ??
      (await this.#access?.version(libraryKey).catch(() => null)) ??
      null
    )
  }

  nameOf(library: string): string {
    return this.#state.names.get(library) ?? t('Missing library')
  }

  /**
   * Returns the styles, variables and collections in a library's latest version. The result is cached until the library
   * is published again. After an error, the next call tries again.
   */
  loadPreviewNodes(libraryKey: string): Promise<LibraryAssetNodes> {
    const known = this.#previews.get(libraryKey)
    if (known) return known
    // If a newer version was published in the meantime, ignore this result.
    const isLatest = () => this.#previews.get(libraryKey) === reading
    const reading: Promise<LibraryAssetNodes> = this.#readPreviews(libraryKey).then(
      (payloads) => {
        if (isLatest()) this.previews.set(libraryKey, payloads)
        return payloads
      },
      () => {
        if (isLatest()) this.#previews.delete(libraryKey)
        return new Map()
      },
    )
    this.#previews.set(libraryKey, reading)
    return reading
  }

  async #readPreviews(library: string): Promise<LibraryAssetNodes> {
    const access = this.#access
    const manifest = access && (await access.version(library))
    const wants = manifest?.assets.filter(({ kind }) => kind === 'STYLE' || kind.startsWith('VARIABLE')) ?? []
    return access && wants.length > 0 ? decodeAssetNodes(await access.payloads(library, wants)) : new Map()
  }

  // ---------------------------------------------------------------- the file itself as a library

  /** Reads the file's own record and latest version as a library. Returns null if they can't be read. */
  async readOwnLibrary(): Promise<OwnLibrary | null> {
    const access = this.#access
    if (!access) return null
    try {
      const record = await access.record(access.libraryKey)
      const live = record && record.status !== 'deleted' && record.latestVersion > 0
      const manifest = live ? await access.version(access.libraryKey) : null
      const own = { record, manifest }
      if ((this.#ownLibrary?.manifest?.version ?? 0) <= (manifest?.version ?? 0)) this.#ownLibrary = own
      return own
    } catch {
      return null
    }
  }

  async reconcile(): Promise<void> {
    const own = await this.readOwnLibrary()
    if (own && !this.ed.engine.destroyed) this.#reconcileWith(own)
  }

  #reconcileWith(own: OwnLibrary, tries = BUSY_RETRY.tries) {
    const { engine } = this.ed
    const access = this.#access
    const version = own.manifest?.version ?? 0
    if (!access || engine.destroyed || version < this.#lastPublishedVersion) return
    clearTimeout(this.#retry)
    const status = correctPublishedVersions(engine, access.libraryKey, own)
    // After any other error, the next refresh tries again. For example, a user who can only view the file now may be
    // allowed to edit it later.
    if (status === OK) this.#reconciledVersion = version
    else if (status === E_BUSY && tries > 0)
      this.#retry = setTimeout(() => this.#reconcileWith(own, tries - 1), BUSY_RETRY.ms)
  }

  setPublishedVersion(version: number): void {
    this.#lastPublishedVersion = Math.max(this.#lastPublishedVersion, version)
  }

  /**
   * Whether a published file has changes that aren't published yet. Edited components aren't detected, only new and
   * deleted ones.
   */
  hasUnpublishedChanges(): boolean {
    const { engine } = this.ed
    const state = this.#state
    if (!state.on || !state.own || state.own.latestVersion < 1 || state.inDrafts || engine.destroyed)
      return false
    const known = this.#unpublished
    if (known?.version === this.#documentVersion && known.state === state) return known.answer
    const answer = listOwnAssets(engine, { hashMains: false }).some((asset) => {
      if (asset.componentSetId) return false
      if (asset.softDeleted || asset.hiddenFromPublishing) return asset.publishedVersion !== ''
      return (
        asset.publishedVersion === '' ||
        (asset.versionHash !== undefined && asset.versionHash !== asset.publishedVersion)
      )
    })
    this.#unpublished = { version: this.#documentVersion, state, answer }
    return answer
  }

  // ---------------------------------------------------------------- updates from libraries

  availableUpdates(): LibraryUpdate[] {
    const { diffs, manifests, names } = this.#state
    const copies = this.copies()
    return [...diffs].flatMap(([library, diff]) =>
      listUpdates(library, names.get(library) ?? t('Library'), diff, manifests.get(library), copies),
    )
  }

  /** Returns the updates for components that are used on the current page, and for all styles and variables. */
  updatesOnCurrentPage(): LibraryUpdate[] {
    const { engine, store } = this.ed
    const updates = this.availableUpdates()
    if (!store.page || engine.destroyed || updates.length === 0) return updates
    const used = new Set(listInstances(engine, [store.page], { nested: true }).map(({ main }) => main))
    return updates.filter(({ copies }) =>
      copies.some(
        (copy) => !isComponentKind(copy.kind) || componentIdsOf(this.ed, copy).some((id) => used.has(id)),
      ),
    )
  }

  #announceUpdates() {
    if (this.#announced || this.ed.engine.destroyed) return
    const n = withoutRemovals(this.availableUpdates()).length
    if (n === 0) return
    // Colleagues may already have applied these updates, so wait for their changes first.
    if (!this.#isUpToDate) return void this.#waitUntilUpToDate()
    this.#announced = true
    showToast({
      message: tp(n, '{n} library update available', '{n} library updates available'),
      duration: UPDATES_TOAST_MS,
      action: { label: t('Review'), onAction: () => this.ed.ui.set({ librariesDialog: { tab: 'updates' } }) },
    })
  }

  async #waitUntilUpToDate() {
    if (this.#isUpToDate !== null) return
    this.#isUpToDate = false
    await this.#access?.inStep()
    this.#isUpToDate = true
    await this.refresh()
  }

  dispose(): void {
    for (const off of this.#offs.splice(0)) off()
    this.#previews.clear()
    this.previews.clear()
  }
}

/**
 * Returns the ids that instances of a copied component refer to: the component itself or, for a component set, its
 * variants.
 */
export function componentIdsOf(
  { engine }: Pick<EditorController, 'engine'>,
  copy: LibraryAssetCopy,
): string[] {
  if (copy.kind !== 'COMPONENT_SET') return [copy.id]
  return engine.readNode(copy.id, { fields: [], childIds: true })?.childIds ?? []
}

export const librariesOf = perFileService((ed: FileParts) => new LibraryIndex(ed))
