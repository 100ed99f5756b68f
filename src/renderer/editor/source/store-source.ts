import type { DocumentIndex } from '../../../../engine/ahead.ts'
import {
  addFirsts,
  type Firsts,
  mayType,
  OrderedTexts,
  structureTouched,
  type Touched,
  touchedBy,
  withOverruled,
  withoutPending,
  withPendingOnRemade,
} from '../../../shared/document/index.ts'
import {
  decodeMessage,
  type EngineMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type Message,
  messageToEngine,
  messageToKiwi,
  type NodeChange,
} from '../../../shared/schema/index.ts'
import type {
  Acknowledgement,
  FileMeta,
  FileUi,
  OpenedFile,
  Recovery,
  SessionBatchKind,
  SnapshotSave,
  StoreClient,
  VersionRecord,
} from '../../../shared/store/index.ts'
import { mergeUi } from '../../../shared/store/ui.ts'
import type { FileOpenedAhead } from '../../workers/opening-ahead.ts'
import { closedDocument, type PreparedDocument, type WireFormat } from '../load/document.ts'
import { prepareDocument, WIRE_FORMAT } from '../load/prepare.ts'
import { engineDocumentOf, tableOf } from '../load/table.ts'
import type {
  ChangeInfo,
  DocumentSource,
  ExternalChange,
  ImageStore,
  OwnChange,
  SaveState,
  VersionInput,
} from './contract.ts'
import { FilePlace } from './file-place.ts'
import { type Claim, Ledger } from './ledger.ts'
import { Listeners } from './listeners.ts'

export interface SourceOptions {
  tabId?: string | null
  /** Prepares the document at once, while the engine still loads. On unless told otherwise. */
  prepareEagerly?: boolean
  recordViewed?: boolean
  /** Hears of the document's index, where a worker has made one. */
  onIndexed?: (snapshot: Uint8Array, index: DocumentIndex) => void
  onError?: (error: unknown) => void
  now?: () => number
  uiStateDelayMs?: number
}

const CLOSED = 'This document source was closed'
const RESTORE_LABEL = 'Restore version'
const UI_STATE_DELAY_MS = 2000
/** Bounds the bookkeeping of a session whose store stays away. */
const LOCAL_TOUCHED_MAX = 4096

/** Opens a file of the workspace for editing. Its failure is the store's, in words for the user. */
export async function openStoreDocument(
  store: StoreClient,
  fileKey: string,
  options: SourceOptions = {},
): Promise<Source> {
  const { index, ...opened }: FileOpenedAhead = await store.files.open(fileKey, {
    mode: 'edit',
    tabId: options.tabId ?? null,
  })
  if (index) options.onIndexed?.(opened.snapshot, index)
  const { folderId, branch } = opened.meta
  const [folders, main] = await Promise.all([
    folderId ? store.workspace.listFolders().catch(() => []) : [],
    branch ? store.workspace.getFile(branch.mainFileKey).catch(() => null) : null,
  ])
  const source = new Source(store, opened, options, folders, main)
  if (options.prepareEagerly ?? true) source.prepare()
  if (options.recordViewed ?? true) {
    void store.workspace.recordViewed(fileKey).catch((error) => options.onError?.(error))
  }
  return source
}

interface TouchedBatch {
  batchSeq: number
  encoded: Uint8Array
  /** Worked out when a colleague's change asks. */
  touched?: Touched
  /** The layers that it makes and removes. */
  phases?: NodeChange[] | undefined
  /** The change, if it may write letters. */
  typed?: Message | null
  /** As the engine told them: more than what is stored. */
  items?: Message['itemChanges']
  /** The store's number once it took the batch. */
  seq?: number | undefined
  /** The store had it before, and no longer knows under which number. */
  folded?: true
  failed?: true
  /** The last change in the document when the store refused the batch. */
  after?: number
}

const KINDS: Record<ChangeInfo['kind'], SessionBatchKind> = {
  USER: 'edit',
  SYSTEM: 'edit',
  UNDO: 'undo',
  REDO: 'redo',
}

/** An open file of the store. */
export class Source extends FilePlace implements DocumentSource {
  readonly sessionID: number
  readonly recovery: Recovery | null
  /** With these the next editor of this source goes on, as it does after the next open. */
  uiState: FileUi | null
  undoHistory: Uint8Array | null
  readonly viewOnly: boolean
  /** The route puts the file's pictures here. */
  images: ImageStore | null = null

  #opened: OpenedFile | null
  readonly #options: SourceOptions
  readonly #now: () => number
  #ledger: Ledger

  #batchSeq = 0
  readonly #inFlight = new Set<Promise<void>>()
  #local: TouchedBatch[] = []
  /** What colleagues and this page write in at once, as the journal has it. */
  readonly #texts = new OrderedTexts()
  /** The last of this session's changes that the store is known to have. */
  #lastOwn = 0
  #restoring = false
  #moved = false

  #pendingSince: number | null = null
  #lastSavedAt = 0
  #failed: Error | null = null
  /** The last batch of which something was lost. */
  #failedAt = 0
  /** What keeps the store from taking the changes that wait. */
  #held: Error | null = null
  readonly #endHeld: () => void
  /** The first failure that no flush has thrown yet. */
  #unthrown: unknown
  readonly #saveState = new Listeners()
  readonly #errors = new Listeners<unknown>()

  readonly #own = new Listeners<OwnChange>()
  readonly #external = new Listeners<ExternalChange>()
  readonly #gaps = new Listeners()
  #endSubscription: (() => void) | undefined

  #uiPatch: Partial<FileUi> | null = null
  #uiTimer: ReturnType<typeof setTimeout> | undefined
  #undoKept: { bytes: Uint8Array | null; claim: Claim } | undefined
  #lastHistory: { headSeq: number; bytes: Uint8Array | null } | undefined

  #loading: Promise<EngineMessage> | undefined
  #prepared: { format: WireFormat; document: PreparedDocument } | undefined
  #closing: Promise<void> | undefined
  #closed = false

  constructor(
    store: StoreClient,
    opened: OpenedFile,
    options: SourceOptions = {},
    folders: { id: string; name: string }[] = [],
    main: FileMeta | null = null,
  ) {
    super(store, opened.meta, folders, main)
    this.#options = options
    this.#now = options.now ?? Date.now
    this.#opened = opened
    this.sessionID = opened.sessionID
    this.recovery = opened.recovery
    this.uiState = opened.ui
    this.undoHistory = opened.undoHistory ?? null
    this.viewOnly = opened.viewOnly === true
    this.#ledger = new Ledger(opened.headSeq)
    this.#endHeld = store.files.watchHeld(opened.meta.fileKey, (reason) => {
      this.#held = reason
      this.#saveState.emit()
    })
    // a page that goes away has no time for the delay
    globalThis.addEventListener?.('pagehide', this.#writeNow)
  }

  readonly #writeNow = () => void this.#writeUiState()

  // ---------------------------------------------------------------- the document

  load(): Promise<EngineMessage> {
    this.#loading ??= Promise.resolve().then(() => {
      if (!this.#opened) throw new Error(CLOSED)
      return engineDocumentOf(tableOf(this.#opened))
    })
    return this.#loading
  }

  prepare(format: WireFormat = WIRE_FORMAT): PreparedDocument {
    if (!this.#opened) return closedDocument(CLOSED)
    const kept = this.#prepared
    if (kept?.format === format) return kept.document
    const document = prepareDocument(this.#opened, format)
    // an eager preparation guessed the form before the engine was there: its facts hold for every form
    this.#prepared = { format, document: kept ? { ...document, facts: kept.document.facts } : document }
    return this.#prepared.document
  }

  async renew(force = false): Promise<void> {
    if (!this.#opened || (!this.#moved && !force)) return
    await this.#writeUndoHistory()
    const fresh = await this.store.files.open(this.fileKey, { mode: 'view' })
    if (!this.#opened) return
    // what the page has is newer than a version from before
    if (fresh.recovery?.fellBackTo === 'version') throw new Error("The document can't be read again")
    // what the store refused is nowhere else
    const refused = this.#local.flatMap(({ failed, after = 0, encoded }) =>
      failed ? [{ seq: after, kind: 'edit' as const, message: encoded }] : [],
    )
    this.#opened = {
      ...this.#opened,
      ...fresh,
      // each in its place: it may have been changed further since
      journal: [...fresh.journal, ...refused].sort((a, b) => a.seq - b.seq),
      mode: 'edit',
      sessionID: this.sessionID,
    }
    // the changes to come stand behind this document
    this.#local = this.#local.filter((batch) => !batch.folded)
    const { headSeq, bytes = null } = this.#lastHistory ?? {}
    this.undoHistory = headSeq === fresh.headSeq ? bytes : null
    this.#prepared = undefined
    this.#loading = undefined
    this.#moved = false
    if (this.#endSubscription) {
      this.#endSubscription()
      this.#endSubscription = undefined
      this.#subscribe()
    }
  }

  noteLoaded(): void {
    if (!this.#opened) return
    this.#ledger = new Ledger(this.#opened.headSeq)
    // they lack what was missed until then
    this.#texts.clear()
    this.#forgetOld()
  }

  // ---------------------------------------------------------------- this session's changes

  onChanges(message: EngineMessage, info: ChangeInfo): void {
    if (this.#closed) {
      const late = new Error("A change arrived after the document was closed; it wasn't saved")
      this.#unthrown ??= late
      return this.#fail(late)
    }
    try {
      this.#append(message, info)
    } catch (error) {
      this.#lose(error, ++this.#batchSeq)
    }
  }

  #append(engineMessage: EngineMessage, info: ChangeInfo) {
    const bytes = info.bytes?.length ? info.bytes : undefined
    if (!bytes && !engineMessage.nodeChanges?.length) return
    const plain = bytes && info.plain
    const message: Message | null = plain
      ? null
      : bytes
        ? (info.decoded?.() ?? decodeMessage(bytes))
        : messageToKiwi({ ...engineMessage, sessionID: this.sessionID })
    // undo may only tell what others have written over
    if (message && !message.nodeChanges?.length && !message.overruled) return

    const batchSeq = ++this.#batchSeq
    this.#moved = true
    const label = info.label ?? (this.#restoring ? RESTORE_LABEL : undefined)
    const kind = this.#restoring ? 'restore' : KINDS[info.kind]
    const encoded = bytes ?? encodeMessage(message!)
    const record: TouchedBatch = { batchSeq, encoded, items: message?.itemChanges }
    this.#local.push(record)
    if (this.#local.length > LOCAL_TOUCHED_MAX) {
      const oldest = this.#local.findIndex((batch) => batch.seq !== undefined)
      if (oldest >= 0) this.#local.splice(oldest, 1)
    }
    this.#follow(
      record,
      this.store.files.append(this.fileKey, {
        sessionID: this.sessionID,
        batchSeq,
        kind,
        ...(label === undefined ? {} : { label }),
        message: encoded,
        wallClock: this.#now(),
        seen: this.#ledger.upTo,
      }),
    )
    if (message?.nodeChanges) this.#own.emit({ kind, changes: message.nodeChanges, label })
  }

  onOwnChanges(listener: (change: OwnChange) => void): () => void {
    return this.#own.add(listener)
  }

  #follow(record: TouchedBatch, append: Promise<Acknowledgement | undefined>) {
    if (this.#inFlight.size === 0) this.#pendingSince = this.#now()
    const settled: Promise<void> = append
      .then(
        (answer) => {
          if (!answer) this.#local = this.#local.filter((batch) => batch !== record)
          else if (answer.folded) record.folded = true
          else this.#ordered(record.batchSeq, answer.seq)
        },
        (error) => {
          // the engine still shows these values, so they stay guarded until a snapshot has brought them over
          record.failed = true
          record.seq = undefined
          record.after = Math.max(this.#lastOwn, this.#ledger.upTo)
          this.#lose(error, record.batchSeq)
        },
      )
      .then(() => {
        this.#inFlight.delete(settled)
        if (this.#inFlight.size > 0) return
        this.#pendingSince = null
        if (!this.#failed) this.#lastSavedAt = this.#now()
        this.#saveState.emit()
      })
    this.#inFlight.add(settled)
    if (this.#inFlight.size === 1) this.#saveState.emit()
  }

  async #settle() {
    while (this.#inFlight.size > 0) await Promise.all(this.#inFlight)
  }

  /** Settles, unless the store goes on refusing what waits: then nobody knows how long that takes. */
  async #deliver() {
    const { files } = this.store
    let off = () => {}
    const refused = new Promise<never>((_, refuse) => {
      off = files.watchHeld(this.fileKey, (reason) => reason && refuse(reason))
    })
    files.sendHeld(this.fileKey)
    await Promise.race([this.#settle(), refused]).finally(off)
  }

  async flush(): Promise<void> {
    // the page may be gone before the delay is over
    void this.#writeUiState()
    await this.#deliver()
    const error = this.#unthrown
    this.#unthrown = undefined
    if (error !== undefined) throw error
    await this.store.files.flush(this.fileKey)
  }

  saveState(): SaveState {
    return {
      pendingSince: this.#pendingSince,
      lastSavedAt: this.#lastSavedAt,
      failed: this.#failed,
      held: this.#held,
    }
  }

  onSaveState(listener: () => void): () => void {
    return this.#saveState.add(listener)
  }

  onError(listener: (error: unknown) => void): () => void {
    return this.#errors.add(listener)
  }

  #fail(error: unknown) {
    this.#errors.emit(error)
    this.#options.onError?.(error)
  }

  /** A change didn't reach the store. That stays visible until a snapshot has made up for it. */
  #lose(error: unknown, batchSeq: number) {
    this.#failedAt = Math.max(this.#failedAt, batchSeq)
    this.#failed ??= error instanceof Error ? error : new Error(String(error))
    this.#unthrown ??= error
    this.#fail(error)
    this.#saveState.emit()
  }

  // ---------------------------------------------------------------- other sessions' changes

  onExternalChanges(listener: (change: ExternalChange) => void, onGap?: () => void): () => void {
    const off = this.#external.add(listener)
    const offGap = onGap && this.#gaps.add(onGap)
    this.#subscribe()
    return () => {
      off()
      offGap?.()
      if (this.#external.size > 0) return
      this.#endSubscription?.()
      this.#endSubscription = undefined
    }
  }

  #subscribe() {
    if (this.#endSubscription || this.#closed || !this.#opened) return
    this.#endSubscription = this.store.files.subscribe(
      this.fileKey,
      this.#opened.headSeq,
      ({ seq, sessionID, batchSeq, kind, message }) => {
        // these come in their order with the others, while answers may come late or without a number
        if (sessionID === this.sessionID) return this.#ordered(batchSeq, seq)
        this.#moved = true
        this.#external.emit({ seq, kind, bytes: message })
      },
      () => this.#gaps.emit(),
    )
  }

  /** The store has a batch of this session as its change `seq`: that orders it before or after a colleague's. */
  #ordered(batchSeq: number, seq: number) {
    this.#lastOwn = Math.max(this.#lastOwn, seq)
    const record = this.#local.find((batch) => batch.batchSeq === batchSeq)
    if (record) record.seq = seq
    this.#ledger.acknowledged(seq, batchSeq)
    this.#forgetOld()
  }

  noteApplied(seq: number): void {
    this.#ledger.applied(seq)
    this.#forgetOld()
  }

  /** Changes to come are ordered after what the document holds without a gap: they count whole against it. */
  #forgetOld() {
    this.#keepAfter(this.#ledger.upTo)
  }

  /** Batches that the store ordered before a number count as anybody's. */
  #keepAfter(upTo: number) {
    const kept: TouchedBatch[] = []
    for (const batch of this.#local)
      if (batch.seq === undefined || batch.seq > upTo) kept.push(batch)
      else if (this.#texts.size > 0) this.#texts.follow(decodeMessage(batch.encoded))
    this.#local = kept
    if (kept.length === 0) this.#texts.clear()
  }

  withoutLocal(bytes: Uint8Array, seq: number): Uint8Array | undefined {
    // what the store ordered before this change has the older values
    this.#keepAfter(seq)
    if (this.#local.length === 0) return bytes
    const touched: Touched = new Map()
    const phases: NodeChange[] = []
    for (const batch of this.#local) {
      if (!batch.touched) {
        const message = decodeMessage(batch.encoded)
        batch.touched = touchedBy(message)
        batch.phases = message.nodeChanges?.filter(({ phase }) => phase)
      }
      for (const change of batch.phases ?? []) phases.push(change)
      for (const [key, fields] of batch.touched) {
        touched.set(key, new Set([...(touched.get(key) ?? []), ...fields]))
      }
    }
    // what others do to layers that were deleted here changes nothing, but undo brings them back with it
    const { removed } = structureTouched([{ nodeChanges: phases }])
    const theirs = removed.size > 0 ? (decodeMessage(bytes).nodeChanges ?? []) : []
    for (const { guid, phase } of theirs) if (phase && guid) removed.delete(guidKey(guid))
    for (const key of removed) touched.delete(key)
    const waiting = () => this.#local.map(({ encoded }) => encoded)
    const firsts = () =>
      waiting().reduce((all, each) => addFirsts(all, decodeMessage(each)), new Map() as Firsts)
    const left = withOverruled(withoutPending(bytes, touched), bytes, firsts)
    const together = this.#typedTogether(bytes, seq, left, removed)
    return together && withPendingOnRemade(together, touched, waiting)
  }

  #typedTogether(
    bytes: Uint8Array,
    seq: number,
    left: Uint8Array | undefined,
    removed: ReadonlySet<GuidText>,
  ): Uint8Array | undefined {
    const typed = this.#local.flatMap((batch) => {
      if (batch.typed === undefined) {
        const message = decodeMessage(batch.encoded)
        batch.typed = mayType(message)
          ? { ...message, itemChanges: batch.items ?? message.itemChanges }
          : null
      }
      return batch.typed ?? []
    })
    if (typed.length === 0) {
      // the document has these texts as the store does, from now on without anybody's counting along
      this.#texts.clear()
      return left
    }
    const theirs = decodeMessage(bytes)
    // nobody else wrote there while the first of them was made
    for (const place of this.#texts.unknown(theirs, typed))
      this.#texts.know(place, place.isShown ? undefined : place.base)
    this.#texts.follow(theirs, seq)
    return left && this.#texts.together(left, theirs, typed, removed)
  }

  // ---------------------------------------------------------------- snapshots

  get knownHeadSeq(): number {
    return this.#ledger.upTo
  }

  /** Call it in the task that encoded the snapshot: it holds what the engine holds at this moment. */
  async saveSnapshot(
    message: Uint8Array,
    { onSent }: { onSent?: () => void } = {},
  ): Promise<boolean | 'refused'> {
    if (this.#closed || !(message instanceof Uint8Array) || message.length === 0) return false
    const lastBatch = this.#batchSeq
    const claim = this.#ledger.claim(lastBatch)
    try {
      await this.#deliver()
      await this.store.files.flush(this.fileKey)
      const headSeq = claim.end()
      const { sessionID } = this
      const refused = this.#refusedUpTo(lastBatch)
      const save = { sessionID, message, headSeq, ...(refused.length > 0 && { refused }) }
      const answering = this.store.files.saveSnapshot(this.fileKey, save)
      onSent?.()
      const answer = await answering
      if (answer.refused) {
        console.warn(`The store refused the engine's snapshot (${answer.refused})`, answer.losses)
        return 'refused'
      }
      if (answer.adopted) this.#madeUpFor(lastBatch)
      return answer.adopted
    } catch (error) {
      this.#fail(error)
      return false
    } finally {
      claim.end()
    }
  }

  /** What the store's document still holds though it was removed here. */
  #refusedUpTo(lastBatch: number): NonNullable<SnapshotSave['refused']> {
    const touched: Touched = new Map()
    for (const { failed, batchSeq, encoded } of this.#local)
      if (failed && batchSeq <= lastBatch) touchedBy(decodeMessage(encoded), touched)
    return [...touched].map(([node, fields]) => [node, [...fields]])
  }

  /** The store now has what it refused as changes, as far as the snapshot reached. */
  #madeUpFor(lastBatch: number) {
    this.#local = this.#local.filter((batch) => !batch.failed || batch.batchSeq > lastBatch)
    if (!this.#failed || this.#failedAt > lastBatch) return
    this.#failed = null
    this.#unthrown = undefined
    if (this.#inFlight.size === 0) this.#lastSavedAt = this.#now()
    this.#saveState.emit()
  }

  saveThumbnail(png: Uint8Array, size: { width: number; height: number }): Promise<void> {
    return this.store.files.saveThumbnail(this.fileKey, png, size)
  }

  // ---------------------------------------------------------------- versions

  listVersions(): Promise<VersionRecord[]> {
    return this.store.files.listVersions(this.fileKey)
  }

  async saveVersion({ title, description }: VersionInput = {}): Promise<VersionRecord> {
    await this.flush()
    return this.store.files.createVersion(this.fileKey, { kind: 'named', title, description })
  }

  updateVersion(id: string, patch: VersionInput): Promise<VersionRecord> {
    return this.store.files.updateVersion(this.fileKey, id, patch)
  }

  async openVersion(id: string): Promise<EngineMessage> {
    return engineDocumentOf(tableOf(await this.store.files.openVersion(this.fileKey, id)))
  }

  async restoreVersion(
    id: string,
    apply: (diff: EngineMessage, bytes: Uint8Array) => void | Promise<void>,
    title?: string,
  ): Promise<VersionRecord> {
    await this.flush()
    const bytes = await this.store.files.restoreDiff(this.fileKey, id)
    const diff = messageToEngine(decodeMessage(bytes))
    this.#restoring = true
    try {
      await apply(diff, bytes)
    } finally {
      this.#restoring = false
    }
    await this.flush()
    return this.store.files.createVersion(this.fileKey, { kind: 'restore', restoredFrom: id, title })
  }

  duplicateVersion(id: string): Promise<FileMeta> {
    return this.store.files.duplicateVersion(this.fileKey, id)
  }

  // ---------------------------------------------------------------- what is kept beside the document

  setUiState(patch: Partial<FileUi>, { now = false } = {}): void {
    if (this.#closed) return
    this.uiState = mergeUi(this.uiState, patch)
    this.#uiPatch = { ...this.#uiPatch, ...patch }
    clearTimeout(this.#uiTimer)
    if (now) return void this.#writeUiState()
    this.#uiTimer = setTimeout(
      () => void this.#writeUiState(),
      this.#options.uiStateDelayMs ?? UI_STATE_DELAY_MS,
    )
  }

  async #writeUiState(): Promise<void> {
    clearTimeout(this.#uiTimer)
    const patch = this.#uiPatch
    this.#uiPatch = null
    if (!patch) return
    await this.store.files.setUiState(this.fileKey, patch).catch((error) => {
      // goes along with the next one
      this.#uiPatch = { ...patch, ...this.#uiPatch }
      this.#fail(error)
    })
  }

  /** Keeps the history for the next open. It belongs to the document of this moment. */
  keepUndoHistory(bytes: Uint8Array | null): void {
    if (this.#closed) return
    this.#undoKept?.claim.end()
    this.#undoKept = { bytes, claim: this.#ledger.claim(this.#batchSeq) }
    void this.#writeUndoHistory()
  }

  async #writeUndoHistory(): Promise<void> {
    await this.#settle()
    const kept = this.#undoKept
    if (!kept) return
    this.#undoKept = undefined
    // the store gives it back at this head only: of any other document it would undo the wrong things
    const history = { headSeq: kept.claim.end(), bytes: this.#failed ? null : kept.bytes }
    this.#lastHistory = history
    await this.store.files
      .setUndoHistory(this.fileKey, history)
      .catch((error) => this.#options.onError?.(error))
  }

  // ---------------------------------------------------------------- the end

  close(): Promise<void> {
    this.#closing ??= this.#close()
    return this.#closing
  }

  async #close() {
    const { onError } = this.#options
    const { files } = this.store
    await this.#writeUiState()
    await this.flush().catch((error) => onError?.(error))
    // the session's end would drop what the store holds back
    await this.#settle()
    await this.#writeUndoHistory()
    this.#closed = true
    this.#opened = null
    this.#prepared = undefined
    this.#loading = undefined
    globalThis.removeEventListener?.('pagehide', this.#writeNow)
    this.unfollow()
    this.#endHeld()
    this.#endSubscription?.()
    await files.close(this.fileKey, this.sessionID).catch((error) => onError?.(error))
  }
}
