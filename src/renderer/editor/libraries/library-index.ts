import { E_BUSY, type EngineEvent, OK } from '../../../../engine/index.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import type { AssetVersion, LibraryDiff, LibraryRecord, LibraryVersion } from '../../../shared/store/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { perFile } from '../per-file.ts'
import { whenIdle } from '../session/idle.ts'
import type { AvailableLibrary, LibraryAccess, OrgContext } from '../source/contract.ts'
import { Listeners } from '../source/listeners.ts'
import { copiesIn, instancesOn, isMainKind, type LibraryCopy, ownAssets } from './held.ts'
import { type LibraryPayloads, readPayloads } from './payloads.ts'
import { type OwnLibrary, reconcileMarks } from './reconcile.ts'
import { acceptable, type LibraryUpdate, updatesFrom } from './updates.ts'

/** Replaced at every change, never changed. */
export interface LibraryState {
  /** The file can use libraries. */
  on: boolean
  /** Until they were read for the first time. */
  loading: boolean
  /** Files in Drafts can't be published. */
  inDrafts: boolean
  /** Keys of the libraries added to the file. */
  enabled: readonly string[]
  /** The file itself as a library; null when it isn't one. */
  own: LibraryRecord | null
  /** The organisation that the file lies in. */
  org: OrgContext | null
  /** What the file may add. */
  available: readonly AvailableLibrary[]
  /** Latest versions of the added ones, and of every library that the file holds a copy from. */
  manifests: ReadonlyMap<string, LibraryVersion>
  /** What those have for the file's copies. */
  diffs: ReadonlyMap<string, LibraryDiff>
  names: ReadonlyMap<string, string>
}

const OFF: LibraryState = {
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
/** Opening a file comes first. */
const AFTER_OPEN_MS = 3000
/** A change is looked at when the hands rest. */
const IDLE_MS = 500
/** Marks wait for an open step this often, so many ms apart. */
const BOOKKEEPING_WAIT = { tries: 40, ms: 250 }
const UPDATES_TOAST_MS = 8000

type FileParts = Pick<EditorController, 'engine' | 'source' | 'ui' | 'store'>

/** What an open file knows about its libraries, and about itself as one. */
class LibraryIndex {
  #state = OFF
  readonly #access: LibraryAccess | undefined
  readonly #listeners = new Listeners()
  readonly #offs: (() => void)[] = []
  #running: Promise<void> | null = null
  #again = false
  readonly #previews = new Map<string, Promise<LibraryPayloads>>()
  /** What `previewPayloads` has answered already. */
  readonly previews = new Map<string, LibraryPayloads>()

  /** Of the document, as far as libraries go. */
  #version = 0
  #copies: { version: number; list: LibraryCopy[] } | null = null
  #unpublished: { version: number; state: LibraryState; answer: boolean } | null = null
  #seenCopies = ''
  #cancelLook: (() => void) | null = null
  #announced = false
  /** Whether the file has what others did before it was opened; null until that matters. */
  #isInStep: boolean | null = null
  #toTell = 0

  /** The highest version that was published from here: an answer from before it is old. */
  #published = 0
  #own: OwnLibrary | null = null
  #reconciled = -1
  #retry: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly ed: FileParts) {
    const access = ed.source.libraries
    if (!access) return
    this.#access = access
    this.#state = {
      ...OFF,
      on: true,
      loading: true,
      enabled: access.enabled(),
      inDrafts: access.inDrafts(),
    }
    const timer = setTimeout(() => void this.#readAhead(), AFTER_OPEN_MS)
    this.#offs.push(
      access.onChange((news) => {
        if (news.type === 'enabled') return void this.#readAhead()
        if (news.type === 'published' || news.type === 'status') this.#previews.delete(news.libraryFileKey)
        if (news.type === 'missed') this.#previews.clear()
        void this.refresh()
      }),
      ed.engine.on('DOCUMENT_CHANGED', (event) => this.#follow(event)),
      ed.engine.on('PEER_CHANGED', (event) => this.#follow(event)),
      () => clearTimeout(timer),
      () => clearTimeout(this.#retry),
      () => this.#cancelLook?.(),
      () => cancelAnimationFrame(this.#toTell),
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

  // ---------------------------------------------------------------- the document

  #follow(event: EngineEvent<'DOCUMENT_CHANGED' | 'PEER_CHANGED'>) {
    if (event.plain) return
    this.#version++
    // these bring back other times, and what assets said of their publishing then
    const back = event.kind === 'UNDO' || event.kind === 'REDO' || event.label === 'Restore version'
    if (back && this.#own?.manifest) this.#reconciled = -1
    this.#cancelLook ??= whenIdle(() => {
      this.#cancelLook = null
      this.#look()
    }, IDLE_MS)
  }

  #look() {
    if (this.ed.engine.destroyed || this.#state.loading) return
    if (this.#reconciled < 0) void this.reconcile()
    if (this.#seenCopies !== this.#copiesText()) void this.refresh()
    else this.#listeners.emit()
  }

  #copiesText = () =>
    this.copies()
      .map(({ library, key, version }) => `${library}/${key}@${version}`)
      .join()

  /** The file's copies of libraries' assets. */
  copies(): LibraryCopy[] {
    const { engine } = this.ed
    if (!this.#state.on || engine.destroyed) return []
    if (this.#copies?.version !== this.#version)
      this.#copies = { version: this.#version, list: copiesIn(engine) }
    return this.#copies.list
  }

  // ---------------------------------------------------------------- reading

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
        await this.#read(access).catch((error) => {
          console.error("editor: libraries can't be read", error)
          if (this.#state.loading) this.#set({ ...this.#state, loading: false })
        })
      }
    } finally {
      this.#running = null
      // behind another tab nobody would see it: that draws no frames
      cancelAnimationFrame(this.#toTell)
      this.#toTell = requestAnimationFrame(() => this.#announceUpdates())
    }
  }

  async #read(access: LibraryAccess) {
    const { ed } = this
    if (ed.engine.destroyed) return
    const [own, available, org] = await Promise.all([
      this.readOwn(),
      access.available().catch(() => []),
      access.org(),
    ])
    if (ed.engine.destroyed) return
    if (own && (own.manifest?.version ?? 0) !== this.#reconciled) this.#reconcileWith(own)
    const enabled = access.enabled()
    // an update that brought numbers alone isn't heard of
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
      // one that is gone keeps the name it had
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

  /** A library's latest version; null when it can't be read. */
  async manifest(library: string): Promise<LibraryVersion | null> {
    return (
      this.#state.manifests.get(library) ?? (await this.#access?.version(library).catch(() => null)) ?? null
    )
  }

  nameOf(library: string): string {
    return this.#state.names.get(library) ?? t('Missing library')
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

  // ---------------------------------------------------------------- the file as a library

  /** Null when it can't be read: nothing is known then. */
  async readOwn(): Promise<OwnLibrary | null> {
    const access = this.#access
    if (!access) return null
    try {
      const record = await access.record(access.libraryKey)
      const live = record && record.status !== 'deleted' && record.latestVersion > 0
      const manifest = live ? await access.version(access.libraryKey) : null
      const own = { record, manifest }
      if ((this.#own?.manifest?.version ?? 0) <= (manifest?.version ?? 0)) this.#own = own
      return own
    } catch {
      return null
    }
  }

  async reconcile(): Promise<void> {
    const own = await this.readOwn()
    if (own && !this.ed.engine.destroyed) this.#reconcileWith(own)
  }

  #reconcileWith(own: OwnLibrary, tries = BOOKKEEPING_WAIT.tries) {
    const { engine } = this.ed
    const access = this.#access
    const version = own.manifest?.version ?? 0
    if (!access || engine.destroyed || version < this.#published) return
    clearTimeout(this.#retry)
    const status = reconcileMarks(engine, access.libraryKey, own)
    // whoever only looks may edit later
    if (status === OK) this.#reconciled = version
    else if (status === E_BUSY && tries > 0)
      this.#retry = setTimeout(() => this.#reconcileWith(own, tries - 1), BOOKKEEPING_WAIT.ms)
  }

  notePublished(version: number): void {
    this.#published = Math.max(this.#published, version)
  }

  /** Whether the published file has changes that no version has. Components count when they are new or gone. */
  unpublishedChanges(): boolean {
    const { engine } = this.ed
    const state = this.#state
    if (!state.on || !state.own || state.own.latestVersion < 1 || state.inDrafts || engine.destroyed)
      return false
    const known = this.#unpublished
    if (known?.version === this.#version && known.state === state) return known.answer
    const answer = ownAssets(engine, { hashMains: false }).some((asset) => {
      if (asset.componentSetId) return false
      if (asset.softDeleted || asset.hiddenFromPublishing) return asset.publishedVersion !== ''
      return (
        asset.publishedVersion === '' ||
        (asset.versionHash !== undefined && asset.versionHash !== asset.publishedVersion)
      )
    })
    this.#unpublished = { version: this.#version, state, answer }
    return answer
  }

  // ---------------------------------------------------------------- updates

  updates(): LibraryUpdate[] {
    const { diffs, manifests, names } = this.#state
    const copies = this.copies()
    return [...diffs].flatMap(([library, diff]) =>
      updatesFrom(library, names.get(library) ?? t('Library'), diff, manifests.get(library), copies),
    )
  }

  /** Those of the components on the current page, and of all styles and variables. */
  updatesHere(): LibraryUpdate[] {
    const { engine, store } = this.ed
    const updates = this.updates()
    if (!store.page || engine.destroyed || updates.length === 0) return updates
    const used = new Set(instancesOn(engine, [store.page], { nested: true }).map(({ main }) => main))
    return updates.filter(({ copies }) =>
      copies.some((copy) => !isMainKind(copy.kind) || mainsOf(this.ed, copy).some((id) => used.has(id))),
    )
  }

  #announceUpdates() {
    if (this.#announced || this.ed.engine.destroyed) return
    const n = acceptable(this.updates()).length
    if (n === 0) return
    // somebody may have taken them by now
    if (!this.#isInStep) return void this.#catchUp()
    this.#announced = true
    showToast({
      message: tp(n, '{n} library update available', '{n} library updates available'),
      duration: UPDATES_TOAST_MS,
      action: { label: t('Review'), onAction: () => this.ed.ui.set({ librariesDialog: { tab: 'updates' } }) },
    })
  }

  async #catchUp() {
    if (this.#isInStep !== null) return
    this.#isInStep = false
    await this.#access?.inStep()
    this.#isInStep = true
    await this.refresh()
  }

  dispose(): void {
    for (const off of this.#offs.splice(0)) off()
    this.#previews.clear()
    this.previews.clear()
  }
}

/** What instances of a copy name as their component: itself, or the variants in it. */
export function mainsOf({ engine }: Pick<EditorController, 'engine'>, copy: LibraryCopy): string[] {
  if (copy.kind !== 'COMPONENT_SET') return [copy.id]
  return engine.readNode(copy.id, { fields: [], childIds: true })?.childIds ?? []
}

export const librariesOf = perFile((ed: FileParts) => new LibraryIndex(ed))
