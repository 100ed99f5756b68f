import type { DocumentIndex } from '../../../../engine/document-index.ts'
import {
  addFirstValues,
  addOverwrittenValues,
  type ChangedFieldsByLayer,
  collectChangedFields,
  collectPlacedAndRemoved,
  type FirstValues,
  mayChangeTextOrName,
  PendingTexts,
  reapplyPendingToRecreatedLayers,
  removePendingFields,
} from '../../../shared/document/index.ts'
import {
  decodeMessage,
  type EngineMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type Message,
  messageToEngineForm,
  messageToStoredForm,
  type NodeChange,
} from '../../../shared/schema/index.ts'
import { mergeFileUi } from '../../../shared/store/file-ui.ts'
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
import type { FileOpenedAhead } from '../../workers/opening-ahead.ts'
import { createRejectedDocument, type PreparedDocument, type WireFormat } from '../load/document.ts'
import { readNodeTable, toEngineMessage } from '../load/engine-document.ts'
import { prepareDocument, WIRE_FORMAT } from '../load/prepare-document.ts'
import { AppliedChanges, type SnapshotTracker } from './applied-changes.ts'
import type {
  ChangeInfo,
  DocumentSource,
  ExternalChange,
  ImageStore,
  OwnChange,
  SaveState,
  VersionInput,
} from './document-source.ts'
import { FileLocation } from './file-location.ts'
import { Listeners } from './listeners.ts'

export interface SourceOptions {
  tabId?: string | null
  /** Whether to prepare the document immediately, while the engine is still loading. The default is true. */
  prepareEagerly?: boolean
  recordViewed?: boolean
  /**
   * Receives an index of the encoded document, if a worker has created one. With it, the engine opens large files
   * faster.
   */
  onIndexed?: (snapshot: Uint8Array, index: DocumentIndex) => void
  onError?: (error: unknown) => void
  now?: () => number
  uiStateDelayMs?: number
}

const CLOSED = 'This document source was closed'
const RESTORE_LABEL = 'Restore version'
const UI_STATE_DELAY_MS = 2000
/**
 * Maximum number of this session's changes to remember. If there are more, the oldest that the store has saved is
 * forgotten.
 */
const MAX_LOCAL_CHANGES = 4096

/** Opens a file of the store for editing. If that fails, the error has a message for the user. */
export async function openStoreDocument(
  store: StoreClient,
  fileKey: string,
  options: SourceOptions = {},
): Promise<StoreSource> {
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
  const source = new StoreSource(store, opened, options, folders, main)
  if (options.prepareEagerly ?? true) source.prepare()
  if (options.recordViewed ?? true) {
    void store.workspace.recordViewed(fileKey).catch((error) => options.onError?.(error))
  }
  return source
}

/**
 * A change of this session. It is compared with changes that arrive from other sessions, and forgotten when no older
 * ones can arrive any more.
 */
interface LocalChange {
  batchSeq: number
  encoded: Uint8Array
  /** The fields that the change sets. They are collected when another session's change arrives. */
  touched?: ChangedFieldsByLayer
  /** The layers that the change creates or removes. */
  phases?: NodeChange[] | undefined
  /** The decoded change if it may write text, otherwise null. */
  typed?: Message | null
  /** The changed items of lists and texts, as the engine reported them. The encoded change has fewer details. */
  items?: Message['itemChanges']
  /** The change's number in the store, when it has been saved. */
  seq?: number | undefined
  /** Whether the store has saved the change, but no longer knows its number. */
  folded?: true
  failed?: true
  /**
   * Number of the last change in the document when the store refused this one. It shows where this change belongs when
   * the document is read again.
   */
  after?: number
}

const BATCH_KINDS: Record<ChangeInfo['kind'], SessionBatchKind> = {
  USER: 'edit',
  SYSTEM: 'edit',
  UNDO: 'undo',
  REDO: 'redo',
}

/** An open file of the store. */
export class StoreSource extends FileLocation implements DocumentSource {
  readonly sessionID: number
  readonly recovery: Recovery | null
  /**
   * The user's view, such as the page and the zoom. The next editor of this source restores it, as if the file had been
   * opened again.
   */
  uiState: FileUi | null
  /** The undo history with which the next editor of this source starts. */
  undoHistory: Uint8Array | null
  readonly viewOnly: boolean
  /** The file's images. The code that opens the file sets this. */
  images: ImageStore | null = null

  #opened: OpenedFile | null
  readonly #options: SourceOptions
  readonly #now: () => number
  #ledger: AppliedChanges

  #batchSeq = 0
  readonly #inFlight = new Set<Promise<void>>()
  #localChanges: LocalChange[] = []
  /** Texts in which this session and other people are typing at the same time, as they are in the store. */
  readonly #texts = new PendingTexts()
  /** The highest number that a change of this session has in the store. */
  #lastOwn = 0
  #restoring = false
  #hasChanged = false

  #pendingSince: number | null = null
  #lastSavedAt = 0
  #failed: Error | null = null
  /** The `batchSeq` of the last change that couldn't be saved. */
  #failedAt = 0
  /** Why the store can't save the waiting changes at the moment, or null. */
  #held: Error | null = null
  readonly #endHeld: () => void
  /** The first error that `flush` hasn't thrown yet. */
  #unthrown: unknown
  readonly #saveState = new Listeners()
  readonly #errors = new Listeners<unknown>()

  readonly #own = new Listeners<OwnChange>()
  readonly #external = new Listeners<ExternalChange>()
  readonly #gaps = new Listeners()
  #endSubscription: (() => void) | undefined

  #uiPatch: Partial<FileUi> | null = null
  #uiTimer: ReturnType<typeof setTimeout> | undefined
  #undoKept: { bytes: Uint8Array | null; claim: SnapshotTracker } | undefined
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
    this.#ledger = new AppliedChanges(opened.headSeq)
    this.#endHeld = store.files.watchHeld(opened.meta.fileKey, (reason) => {
      this.#held = reason
      this.#saveState.emit()
    })
    // a page that is being closed can't wait for the delay
    globalThis.addEventListener?.('pagehide', this.#saveUiStateNow)
  }

  readonly #saveUiStateNow = () => void this.#writeUiState()

  // ---------------------------------------------------------------- the document

  load(): Promise<EngineMessage> {
    this.#loading ??= Promise.resolve().then(() => {
      if (!this.#opened) throw new Error(CLOSED)
      return toEngineMessage(readNodeTable(this.#opened))
    })
    return this.#loading
  }

  prepare(format: WireFormat = WIRE_FORMAT): PreparedDocument {
    if (!this.#opened) return createRejectedDocument(CLOSED)
    const kept = this.#prepared
    if (kept?.format === format) return kept.document
    const document = prepareDocument(this.#opened, format)
    // if the document was already prepared in another format, reuse its facts, because they are the same in every
    // format
    this.#prepared = { format, document: kept ? { ...document, facts: kept.document.facts } : document }
    return this.#prepared.document
  }

  async renew(force = false): Promise<void> {
    if (!this.#opened || (!this.#hasChanged && !force)) return
    await this.#writeUndoHistory()
    const fresh = await this.store.files.open(this.fileKey, { mode: 'view' })
    if (!this.#opened) return
    // The store could only read an older version. Keep the document that is in this page, because it is newer.
    if (fresh.recovery?.fellBackTo === 'version') throw new Error("The document can't be read again")
    // changes that the store has refused exist only here, so add them to the document again
    const refused = this.#localChanges.flatMap(({ failed, after = 0, encoded }) =>
      failed ? [{ seq: after, kind: 'edit' as const, message: encoded }] : [],
    )
    this.#opened = {
      ...this.#opened,
      ...fresh,
      // insert each at its old position, because later changes may have replaced its values
      journal: [...fresh.journal, ...refused].sort((a, b) => a.seq - b.seq),
      mode: 'edit',
      sessionID: this.sessionID,
    }
    // forget saved changes whose number is unknown: the new document contains them, and all changes that arrive from
    // now on are newer
    this.#localChanges = this.#localChanges.filter((batch) => !batch.folded)
    const { headSeq, bytes = null } = this.#lastHistory ?? {}
    this.undoHistory = headSeq === fresh.headSeq ? bytes : null
    this.#prepared = undefined
    this.#loading = undefined
    this.#hasChanged = false
    if (this.#endSubscription) {
      this.#endSubscription()
      this.#endSubscription = undefined
      this.#subscribe()
    }
  }

  noteLoaded(): void {
    if (!this.#opened) return
    this.#ledger = new AppliedChanges(this.#opened.headSeq)
    // forget the tracked texts, because they lack the changes that were missed before the document was read again
    this.#texts.clear()
    this.#forgetOldChanges()
  }

  // ---------------------------------------------------------------- this session's changes

  onChanges(message: EngineMessage, info: ChangeInfo): void {
    if (this.#closed) {
      const late = new Error("A change arrived after the document was closed; it wasn't saved")
      this.#unthrown ??= late
      return this.#reportError(late)
    }
    try {
      this.#append(message, info)
    } catch (error) {
      this.#noteLostChange(error, ++this.#batchSeq)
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
        : messageToStoredForm({ ...engineMessage, sessionID: this.sessionID })
    // skip empty messages, but an undo that changes no layers may still contain a list of overwritten values
    if (message && !message.nodeChanges?.length && !message.overruled) return

    const batchSeq = ++this.#batchSeq
    this.#hasChanged = true
    const label = info.label ?? (this.#restoring ? RESTORE_LABEL : undefined)
    const kind = this.#restoring ? 'restore' : BATCH_KINDS[info.kind]
    const encoded = bytes ?? encodeMessage(message!)
    const record: LocalChange = { batchSeq, encoded, items: message?.itemChanges }
    this.#localChanges.push(record)
    if (this.#localChanges.length > MAX_LOCAL_CHANGES) {
      const oldest = this.#localChanges.findIndex((batch) => batch.seq !== undefined)
      if (oldest >= 0) this.#localChanges.splice(oldest, 1)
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
        seen: this.#ledger.completeUpTo,
      }),
    )
    if (message?.nodeChanges) this.#own.emit({ kind, changes: message.nodeChanges, label })
  }

  onOwnChanges(listener: (change: OwnChange) => void): () => void {
    return this.#own.add(listener)
  }

  #follow(record: LocalChange, append: Promise<Acknowledgement | undefined>) {
    if (this.#inFlight.size === 0) this.#pendingSince = this.#now()
    const settled: Promise<void> = append
      .then(
        (answer) => {
          if (!answer) this.#localChanges = this.#localChanges.filter((batch) => batch !== record)
          else if (answer.folded) record.folded = true
          else this.#noteStoreNumber(record.batchSeq, answer.seq)
        },
        (error) => {
          // the engine still shows these values, so others mustn't overwrite them until a snapshot has saved them
          record.failed = true
          record.seq = undefined
          record.after = Math.max(this.#lastOwn, this.#ledger.completeUpTo)
          this.#noteLostChange(error, record.batchSeq)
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

  async #waitForAppends() {
    while (this.#inFlight.size > 0) await Promise.all(this.#inFlight)
  }

  /**
   * Waits until all changes are saved. Throws an error if the store can't save them at the moment, because waiting for
   * that could take forever.
   */
  async #saveAllOrThrow() {
    const { files } = this.store
    let off = () => {}
    const refused = new Promise<never>((_, refuse) => {
      off = files.watchHeld(this.fileKey, (reason) => reason && refuse(reason))
    })
    files.sendHeld(this.fileKey)
    await Promise.race([this.#waitForAppends(), refused]).finally(off)
  }

  async flush(): Promise<void> {
    // the page may be closed soon, so don't wait until the delay is over
    void this.#writeUiState()
    await this.#saveAllOrThrow()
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

  #reportError(error: unknown) {
    this.#errors.emit(error)
    this.#options.onError?.(error)
  }

  /**
   * Reports that a change couldn't be saved. `saveState` has the error until a snapshot has saved the missing content.
   */
  #noteLostChange(error: unknown, batchSeq: number) {
    this.#failedAt = Math.max(this.#failedAt, batchSeq)
    this.#failed ??= error instanceof Error ? error : new Error(String(error))
    this.#unthrown ??= error
    this.#reportError(error)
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
        // Note the number here, too. Acknowledgements of this session's changes can arrive late or without the number,
        // whereas the changes themselves arrive in the right order.
        if (sessionID === this.sessionID) return this.#noteStoreNumber(batchSeq, seq)
        this.#hasChanged = true
        this.#external.emit({ seq, kind, bytes: message })
      },
      () => this.#gaps.emit(),
    )
  }

  /**
   * Notes the number that the store has given to a change of this session. It shows which of two sessions has made the
   * later change.
   */
  #noteStoreNumber(batchSeq: number, seq: number) {
    this.#lastOwn = Math.max(this.#lastOwn, seq)
    const record = this.#localChanges.find((batch) => batch.batchSeq === batchSeq)
    if (record) record.seq = seq
    this.#ledger.noteAcknowledged(seq, batchSeq)
    this.#forgetOldChanges()
  }

  noteApplied(seq: number): void {
    this.#ledger.noteApplied(seq)
    this.#forgetOldChanges()
  }

  /** Forgets this session's changes that are older than all changes that can still arrive. */
  #forgetOldChanges() {
    this.#forgetChangesUpTo(this.#ledger.completeUpTo)
  }

  /**
   * Forgets this session's changes up to a number. All changes that arrive from now on are newer, so these can't
   * overwrite them.
   */
  #forgetChangesUpTo(upTo: number) {
    const kept: LocalChange[] = []
    for (const batch of this.#localChanges)
      if (batch.seq === undefined || batch.seq > upTo) kept.push(batch)
      else if (this.#texts.size > 0) this.#texts.applyTextChanges(decodeMessage(batch.encoded))
    this.#localChanges = kept
    if (kept.length === 0) this.#texts.clear()
  }

  withoutLocal(encodedChange: Uint8Array, seq: number): Uint8Array | undefined {
    // this session's changes with lower numbers are older, so they don't overwrite this one
    this.#forgetChangesUpTo(seq)
    if (this.#localChanges.length === 0) return encodedChange
    const touched: ChangedFieldsByLayer = new Map()
    const phases: NodeChange[] = []
    for (const batch of this.#localChanges) {
      if (!batch.touched) {
        const message = decodeMessage(batch.encoded)
        batch.touched = collectChangedFields(message)
        batch.phases = message.nodeChanges?.filter(({ phase }) => phase)
      }
      for (const change of batch.phases ?? []) phases.push(change)
      for (const [key, fields] of batch.touched) {
        touched.set(key, new Set([...(touched.get(key) ?? []), ...fields]))
      }
    }
    // Keep other people's changes to layers that were deleted here. They aren't visible now, but undo has to restore
    // the layers with them.
    const { removed } = collectPlacedAndRemoved([{ nodeChanges: phases }])
    const theirs = removed.size > 0 ? (decodeMessage(encodedChange).nodeChanges ?? []) : []
    for (const { guid, phase } of theirs) if (phase && guid) removed.delete(guidKey(guid))
    for (const key of removed) touched.delete(key)
    const waiting = () => this.#localChanges.map(({ encoded }) => encoded)
    const firsts = () =>
      waiting().reduce((all, each) => addFirstValues(all, decodeMessage(each)), new Map() as FirstValues)
    const left = addOverwrittenValues(removePendingFields(encodedChange, touched), encodedChange, firsts)
    const together = this.#mergeTyping(encodedChange, seq, left, removed)
    return together && reapplyPendingToRecreatedLayers(together, touched, waiting)
  }

  #mergeTyping(
    bytes: Uint8Array,
    seq: number,
    left: Uint8Array | undefined,
    removed: ReadonlySet<GuidText>,
  ): Uint8Array | undefined {
    const typed = this.#localChanges.flatMap((batch) => {
      if (batch.typed === undefined) {
        const message = decodeMessage(batch.encoded)
        batch.typed = mayChangeTextOrName(message)
          ? { ...message, itemChanges: batch.items ?? message.itemChanges }
          : null
      }
      return batch.typed ?? []
    })
    if (typed.length === 0) {
      // the store has acknowledged all typing of this session, so the texts here are the same as in the store and
      // needn't be tracked
      this.#texts.clear()
      return left
    }
    const theirs = decodeMessage(bytes)
    // These texts weren't tracked yet, so only this session has changed them since its first unacknowledged change. The
    // store therefore has the text from before that change.
    for (const place of this.#texts.findUnknownTexts(theirs, typed))
      this.#texts.setServiceText(place, place.isShown ? undefined : place.base)
    this.#texts.applyTextChanges(theirs, seq)
    return left && this.#texts.mergeWithPending(left, theirs, typed, removed)
  }

  // ---------------------------------------------------------------- snapshots

  get knownHeadSeq(): number {
    return this.#ledger.completeUpTo
  }

  /**
   * Saves a snapshot of the document. Call it in the same task that encoded the snapshot, because it notes which
   * changes the engine has at this moment. Returns whether the store uses the snapshot. Returns "refused" if the store
   * has rejected it because data would be lost.
   */
  async saveSnapshot(
    message: Uint8Array,
    { onSent }: { onSent?: () => void } = {},
  ): Promise<boolean | 'refused'> {
    if (this.#closed || !(message instanceof Uint8Array) || message.length === 0) return false
    const lastBatch = this.#batchSeq
    const claim = this.#ledger.trackSnapshot(lastBatch)
    try {
      await this.#saveAllOrThrow()
      await this.store.files.flush(this.fileKey)
      const headSeq = claim.end()
      const { sessionID } = this
      const refused = this.#fieldsOfRefusedChanges(lastBatch)
      const save = { sessionID, message, headSeq, ...(refused.length > 0 && { refused }) }
      const answering = this.store.files.saveSnapshot(this.fileKey, save)
      onSent?.()
      const answer = await answering
      if (answer.refused) {
        console.warn(`The store refused the engine's snapshot (${answer.refused})`, answer.losses)
        return 'refused'
      }
      if (answer.adopted) this.#noteSnapshotSaved(lastBatch)
      return answer.adopted
    } catch (error) {
      this.#reportError(error)
      return false
    } finally {
      claim.end()
    }
  }

  /**
   * Returns the fields that were set by changes which the store has refused, and the layers that those changes have
   * created or removed. There, the snapshot may differ from the stored data without counting as data loss.
   */
  #fieldsOfRefusedChanges(lastBatch: number): NonNullable<SnapshotSave['refused']> {
    const touched: ChangedFieldsByLayer = new Map()
    for (const { failed, batchSeq, encoded } of this.#localChanges)
      if (failed && batchSeq <= lastBatch) collectChangedFields(decodeMessage(encoded), touched)
    return [...touched].map(([node, fields]) => [node, [...fields]])
  }

  /** Notes that a snapshot has saved the refused changes up to `lastBatch`. */
  #noteSnapshotSaved(lastBatch: number) {
    this.#localChanges = this.#localChanges.filter((batch) => !batch.failed || batch.batchSeq > lastBatch)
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
    return toEngineMessage(readNodeTable(await this.store.files.openVersion(this.fileKey, id)))
  }

  async restoreVersion(
    id: string,
    apply: (diff: EngineMessage, bytes: Uint8Array) => void | Promise<void>,
    title?: string,
  ): Promise<VersionRecord> {
    await this.flush()
    const bytes = await this.store.files.restoreDiff(this.fileKey, id)
    const diff = messageToEngineForm(decodeMessage(bytes))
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

  // ---------------------------------------------------------------- the user's view and the undo history

  setUiState(patch: Partial<FileUi>, { now = false } = {}): void {
    if (this.#closed) return
    this.uiState = mergeFileUi(this.uiState, patch)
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
      // saving has failed, so save this patch together with the next one
      this.#uiPatch = { ...patch, ...this.#uiPatch }
      this.#reportError(error)
    })
  }

  /**
   * Stores the undo history for the next time that the file is opened. It is only valid for the document in its present
   * state.
   */
  keepUndoHistory(bytes: Uint8Array | null): void {
    if (this.#closed) return
    this.#undoKept?.claim.end()
    this.#undoKept = { bytes, claim: this.#ledger.trackSnapshot(this.#batchSeq) }
    void this.#writeUndoHistory()
  }

  async #writeUndoHistory(): Promise<void> {
    await this.#waitForAppends()
    const kept = this.#undoKept
    if (!kept) return
    this.#undoKept = undefined
    // the store returns the history only if the document has this number; in any other state, it would undo the wrong
    // things
    const history = { headSeq: kept.claim.end(), bytes: this.#failed ? null : kept.bytes }
    this.#lastHistory = history
    await this.store.files
      .setUndoHistory(this.fileKey, history)
      .catch((error) => this.#options.onError?.(error))
  }

  // ---------------------------------------------------------------- closing the file

  close(): Promise<void> {
    this.#closing ??= this.#close()
    return this.#closing
  }

  async #close() {
    const { onError } = this.#options
    const { files } = this.store
    await this.#writeUiState()
    await this.flush().catch((error) => onError?.(error))
    // wait until all changes are saved, because the store drops unsaved ones when the session ends
    await this.#waitForAppends()
    await this.#writeUndoHistory()
    this.#closed = true
    this.#opened = null
    this.#prepared = undefined
    this.#loading = undefined
    globalThis.removeEventListener?.('pagehide', this.#saveUiStateNow)
    this.stopWatching()
    this.#endHeld()
    this.#endSubscription?.()
    await files.close(this.fileKey, this.sessionID).catch((error) => onError?.(error))
  }
}
