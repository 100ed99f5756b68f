// Merges other clients' changes into this device's journal while the device has unacknowledged changes. The service
// orders the others' changes first, so values that the unacknowledged changes set are kept. If moves and deletions of
// both sides conflict, only the client with the unacknowledged change knows both sides. So it alone sends a correction,
// which all others receive like any other change.
import {
  ackIdForRepeat,
  addOverwrittenValues,
  addPositionsFromMessage,
  affectedComponentsIn,
  type ChangedFieldsByLayer,
  changedFieldNames,
  collectChangedFields,
  collectPlacedAndRemoved,
  collectReplacementLayers,
  computedFieldsByLayer,
  createComponentRestoreMessage,
  isComputedFieldsEntry,
  isRepeatedChange,
  KEEPS_PAGE_POSITIONS,
  type LayerPositions,
  type LayerTree,
  MOVES_NOTHING_ON_PAGE,
  mayChangeTextOrName,
  NodeTable,
  originalChangeNumber,
  PendingTexts,
  PositionView,
  type ReplacementLayers,
  reapplyPendingToRecreatedLayers,
  redirectAndResendEdits,
  redirectEdits,
  removePendingFields,
  type StoredTexts,
  type TextLocation,
  textAt,
  transformKeepingPosition,
} from '../../shared/document/index.ts'
import { isInstantiable } from '../../shared/document/layer-kinds.ts'
import {
  base64ToBytes,
  bytesToBase64,
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type ItemChange,
  type Message,
  MODEL,
  type NodeChange,
  nodeFieldName,
  RESERVED_SESSION_LIMIT,
} from '../../shared/schema/index.ts'
import type { Log } from '../log.ts'
import type { LateChange } from '../tree-keeper.ts'
import {
  findConflictingLayers,
  findOwnMoves,
  isGroupOnPage,
  type SimultaneousChanges,
} from './correct-positions.ts'
import { correctSimultaneousChanges } from './correct-tree.ts'
import { createRestoringMessage, mayHaveMovedOutOfDeleted, withoutDeletions } from './moved-out-layers.ts'
import { applyMessage, buildTree, moveIfValid, numberMoves, type TreeAtService } from './room-tree.ts'
import {
  changesTree,
  extractPositions,
  type OwnPositions,
  ownPositionsIn,
  type UnacknowledgedChanges,
  withoutOwnText,
  withoutTextItems,
} from './unacknowledged-changes.ts'

/**
 * Maximum number of texts to keep in memory once all changes are acknowledged. If there are more, all are discarded,
 * and read from the journal again when they are needed. Known texts are saved with every received change, so many of
 * them would make this slow.
 */
const MAX_KNOWN_TEXTS = 16
/**
 * Maximum number of restored layers to remember. A client that restores a layer repeats the changes to it right away,
 * so old ones aren't needed.
 */
const MAX_RESTORED_LAYERS = 500

/**
 * A journal entry that results from merging. A `remote` entry contains another client's change. A `merge` entry is a
 * correction by this client, which is also sent to the service.
 */
export interface MergeEntry {
  kind: 'merge' | 'remote'
  message: Uint8Array
  /** The decoded `message`, if it has been decoded already. */
  decoded?: Message
  /** The received change's number. It marks the last journal entry that results from the change. */
  batchSeq?: number
  /**
   * Identifies the change (see `frameFingerprint`). A service that was restored from a backup may have another change
   * with the same number.
   */
  label?: string
}

/**
 * Returns the document as it would be without certain journal entries, as messages. Null if the journal's snapshot
 * already contains one of them.
 */
export type ReadDocumentWithout = (without: readonly number[]) => Promise<Iterable<Message> | null>

/** A journal entry that an editor hadn't received yet when it made a change. */
export interface MissedEntry {
  seq: number
  message: Uint8Array
}

/**
 * Returns the journal entries that an editor hadn't received yet when it made a change. Entries from the editor's own
 * session are left out, because it always knows those.
 */
export const findMissedEntries = (
  { seq, seen, sessionID }: Pick<LateChange, 'seq' | 'seen' | 'sessionID'>,
  frames: readonly (MissedEntry & { sessionID: number })[],
): MissedEntry[] => frames.filter((each) => each.seq > seen && each.seq < seq && each.sessionID !== sessionID)

const messageOf = (nodeChanges: NodeChange[]): Message => ({
  type: 'NODE_CHANGES',
  sessionID: 0,
  ackID: 0,
  nodeChanges,
})

/** The fields that layout changes when a text is edited. */
const LAYOUT_FIELDS: ReadonlySet<string> = new Set(['guid', 'size', 'transform', 'editInfo'])

/** Returns the sizes and positions in a change that otherwise only edits texts. Null if it changes anything else. */
function layoutOfTextChange({
  ackID,
  nodeChanges = [],
  itemChanges = [],
  blobs,
  overruled,
}: Message): NodeChange[] | null {
  const isOther = ({ guid, field, keys = [] }: ItemChange) =>
    field === 'laid'
      ? !!guid || !keys.every((key) => key === 'size' || key.includes(':'))
      : field !== 'textData'
  if (ackID || blobs?.length || overruled?.length || itemChanges.some(isOther)) return null
  const rest = nodeChanges.map((change) => {
    const { textData, name, ...layout } = change
    return textData ? layout : change
  })
  const isLayout = rest.every((change) => Object.keys(change).every((field) => LAYOUT_FIELDS.has(field)))
  return isLayout ? rest.filter((change) => Object.keys(change).length > 1) : null
}

/**
 * Combines messages that change fields of layers into one. If several messages set the same field, the last value wins.
 */
function combineMessages(messages: readonly Message[]): Message {
  const changes = new Map<GuidText, NodeChange>()
  for (const change of messages.flatMap(({ nodeChanges = [] }) => nodeChanges)) {
    const key = guidKey(change.guid!)
    changes.set(key, { ...changes.get(key), ...change })
  }
  const overruled = messages.flatMap((each) => each.overruled ?? [])
  return {
    ...messageOf([...changes.values()]),
    itemChanges: messages.flatMap(({ itemChanges = [] }) => itemChanges),
    ...(overruled.length > 0 && { overruled }),
  }
}

/** Positions in another client's change, for the layers that this client's unacknowledged changes also move. */
interface PositionsOfOthers {
  /** The change's number at the service. */
  number: number
  message: Message
  /** `message` in a form that JSON can store. */
  written: string
}

/** The stored form of `PositionsOfOthers`: encoded messages with the numbers of their changes. */
export type SavedPositions = [number: number, message: string][]

/**
 * Maximum number of layers in `PositionsOfOthers`. If another client's change moves more, its positions aren't
 * remembered.
 */
const MAX_POSITIONS_OF_OTHERS = 500

/** Merges other clients' changes with this client's unacknowledged ones, and returns the resulting journal entries. */
export class ChangeMerger {
  /** The layer tree at the service. Only kept while unacknowledged changes move layers. */
  #treeAtService: TreeAtService | null = null
  /**
   * Other clients' positions for layers that unacknowledged changes also move. They must be remembered here, because
   * the journal only contains this client's positions for these layers.
   */
  #positionsOfOthers: PositionsOfOthers[] = []
  /**
   * Layers that other clients have deleted, and perhaps restored. A client that restores a layer also repeats changes
   * that the restored layer lacks. So for these layers, repeated changes may still arrive.
   */
  readonly #removedByOthers = new Set<GuidText>()
  /** The layers in `#removed` that a client has restored, at most `MAX_RESTORED_LAYERS`. */
  readonly #restoredByOthers = new Set<GuidText>()
  /**
   * Layers from a library that both this client and another one have created, while this client's creation is
   * unacknowledged. Such layers have the same ids on all clients.
   */
  readonly #createdByBoth = new Set<GuidText>()
  /** The texts that this client and others edit at the same time. */
  readonly #texts = new PendingTexts(true)
  /** Sizes and positions in the text changes collected by `batchTextChange`, by layer. */
  readonly #layoutOfTexts = new Map<GuidText, NodeChange>()
  /** The fields and layers in `#layout` that only layout changed, as `createSharedComputedFieldsEntry` lists them. */
  readonly #computedFields = new Set<string>()

  constructor(
    private readonly unacknowledged: UnacknowledgedChanges,
    private readonly log: Log,
  ) {}

  /** Restores the merger's state that was saved before a restart. */
  restoreSaved(
    savedTexts: StoredTexts,
    restoredLayers: readonly GuidText[] = [],
    savedPositions: SavedPositions = [],
  ): void {
    for (const key of restoredLayers)
      for (const keys of [this.#removedByOthers, this.#restoredByOthers]) keys.add(key)
    this.#texts.restore(savedTexts, this.unacknowledged.textMessages())
    try {
      this.#positionsOfOthers = savedPositions.map(([number, written]) => ({
        number,
        message: decodeMessage(base64ToBytes(written)),
        written,
      }))
    } catch {
      this.#positionsOfOthers = []
    }
  }

  /** Other clients' positions that the journal lacks, to be saved with the number of the last received change. */
  get positionsToSave(): SavedPositions {
    return this.#positionsOfOthers.map(({ number, written }) => [number, written])
  }

  /**
   * Remembers the positions that a change gives to layers at the service, because the journal may contain different
   * ones. `isIncluded` selects the layers.
   */
  #rememberPositions(positions: Message, serviceSeq: number, isIncluded: (key: GuidText) => boolean) {
    const withParents = {
      ...positions,
      nodeChanges: positions.nodeChanges!.map((change) => this.#withParent(change)),
    }
    const next = new Map(
      withParents.nodeChanges.map((change) => [change.guid && guidKey(change.guid), change]),
    )
    // A later position replaces earlier ones of the same layer. Dragging produces many.
    const isOver = (key: GuidText, change: NodeChange) => {
      const later = withParents.ackID ? undefined : next.get(key)
      return !!later && Object.keys(change).every((field) => field in later)
    }
    const known = this.#positionsOfOthers.flatMap((each) =>
      selectPositions(
        each.message,
        each.number,
        (key, change) => isIncluded(key) && !isOver(key, change),
        each,
      ),
    )
    this.#positionsOfOthers = [...known, ...selectPositions(withParents, serviceSeq, isIncluded)]
  }

  /**
   * Adds the parent to a position that was sent without one. A position is relative to the parent, and this client's
   * changes may soon move the layer to another parent.
   */
  #withParent(change: NodeChange): NodeChange {
    const { guid, phase, parentIndex, transform } = change
    const home = guid && transform && !phase && !parentIndex && this.#treeAtService?.places.get(guidKey(guid))
    return home && home.parentIndex ? { ...change, parentIndex: home.parentIndex } : change
  }

  /** Returns a function which tells whether unacknowledged changes or corrections move a layer. */
  #createOwnMoveTest(corrections: readonly Uint8Array[] = []) {
    const { all } = this.unacknowledged.ownPositions()
    const corrected = new Set(corrections.flatMap((each) => layersWithNewParent(decodeMessage(each))))
    return (key: GuidText) => all.has(key) || corrected.has(key)
  }

  /** The texts as the service has them, to be saved with the number of the last received change. */
  get textsToSave(): StoredTexts {
    return this.#texts.toStored()
  }

  /**
   * Layers that other clients deleted and restored. They are saved because repeated changes to them may arrive after a
   * restart.
   */
  get restoredLayersToSave(): GuidText[] {
    return [...this.#restoredByOthers]
  }

  /**
   * Notes that the service has acknowledged a change of this client, or the next part of it, and given it the number
   * `serviceSeq`. Returns the result of `acknowledgeNextPart`.
   */
  acknowledge(seq: number, serviceSeq = 0): ReturnType<UnacknowledgedChanges['acknowledgeNextPart']> {
    const echo = this.unacknowledged.acknowledgeNextPart(seq)
    if (this.#treeAtService && echo?.part.positions)
      applyMessage(this.#treeAtService, echo.part.positions, serviceSeq)
    if (echo?.part.textMessage) this.#texts.applyTextChanges(echo.part.textMessage)
    if (this.#positionsOfOthers.length > 0 && echo?.part.positions) {
      const keys = new Set(this.#positionsOfOthers.flatMap(({ message }) => [...keysOf(message)]))
      this.#rememberPositions(echo.part.positions, serviceSeq, (key) => keys.has(key))
    }
    this.#discardUnneeded()
    return echo
  }

  /** Whether other clients changed the same words of a text as unacknowledged changes. */
  hasTextConflicts(): boolean {
    return this.#texts.hasConflictingWords(this.unacknowledged.textMessages())
  }

  /** Handles a received change that the journal already contains. */
  trackJournaledChange(receivedChange: Message, serviceSeq: number): void {
    this.#texts.applyTextChanges(receivedChange)
    const positions = extractPositions(receivedChange)
    if (positions && this.unacknowledged.size > 0)
      this.#rememberPositions(positions, serviceSeq, this.#createOwnMoveTest())
  }

  /**
   * Loads the texts that both a received change and unacknowledged changes edit, as the service has them. Returns true
   * if any texts were loaded. The caller must then save them before it adds the change to the journal, because
   * afterwards the journal only contains the merged text.
   */
  async loadConflictingTexts(
    receivedChange: Message,
    readDocumentWithout: ReadDocumentWithout,
  ): Promise<boolean> {
    const unknownTexts = this.#texts.findUnknownTexts(receivedChange, this.unacknowledged.textMessages())
    if (unknownTexts.length > 0) await this.#loadServiceTexts(unknownTexts, readDocumentWithout)
    return unknownTexts.length > 0
  }

  /**
   * Returns the journal entries for a change of another client. They must be added together, and nothing else may be
   * added to the journal in between. `canCorrect` is false for users who can't edit the file: they send no corrections.
   * `seq` is the change's number at the service.
   *
   * The order of the steps matters:
   *
   * 1. Read the texts that both sides edit. Once the change is in the journal, the others' version can't be told from
   *    the merged text.
   * 2. Apply the change to these texts, and note which layers it deletes or restores. Later changes can only be merged
   *    if both are up to date, so this is done even if nothing has to be merged now.
   * 3. If no changes are unacknowledged, the journal gets the change as it is.
   * 4. Restore layers that one side moved out of something that the other side deleted. Their deletion is removed from
   *    the change, so the next steps treat them as existing.
   * 5. Compute corrections of parents, positions and sizes. This compares both sides with the tree that the service had
   *    before the change. So the change is applied to that tree only afterwards.
   * 6. Keep components that one side deleted while the other still uses them. This takes the corrections so far into
   *    account, since they may move instances.
   * 7. Remember the others' positions that the journal will lack. These include layers that were only moved by
   *    corrections.
   * 8. Remove from the change what unacknowledged changes and corrections set, since these come later at the service.
   *    Texts are merged instead.
   * 9. Return the corrections first, then the rest of the change, then parts of it that must be sent again because
   *    unacknowledged changes would undo them.
   */
  async mergeChange(
    encodedChange: Uint8Array,
    readDocumentWithout: ReadDocumentWithout,
    canCorrect = true,
    receivedChange = decodeMessage(encodedChange),
    serviceSeq = 0,
  ): Promise<MergeEntry[]> {
    await this.loadConflictingTexts(receivedChange, readDocumentWithout)
    const ownTextMessages = this.unacknowledged.textMessages()
    this.#texts.applyTextChanges(receivedChange)
    const newlyRemoved = this.#noteRemovedAndRestored(receivedChange)
    if (this.unacknowledged.size === 0)
      return [{ kind: 'remote', message: encodedChange, decoded: receivedChange }]
    const positions = extractPositions(receivedChange)
    const restoringMessage =
      positions && canCorrect ? await this.#restoreMovedOut(receivedChange, readDocumentWithout) : null
    if (restoringMessage) {
      // The restored layers contain all changes so far. So repeated changes aren't expected for them, unless they had
      // been deleted and restored before.
      for (const key of keysOf(restoringMessage)) if (newlyRemoved.has(key)) this.#removedByOthers.delete(key)
      receivedChange = withoutDeletions(receivedChange, keysOf(restoringMessage))
      encodedChange = encodeMessage(receivedChange)
    }
    const components = affectedComponentsIn(receivedChange)
    const pendingFields = this.#fieldsToLeaveOut(receivedChange)
    const remainingPositions = extractPositions(receivedChange)
    const repairs =
      remainingPositions && canCorrect
        ? await this.#correctPositions(readDocumentWithout, remainingPositions, serviceSeq)
        : null
    const restoredAndMoved =
      positions && canCorrect
        ? await this.#restoredAndMoved(positions, readDocumentWithout, serviceSeq)
        : new Set<GuidText>()
    // Copy the tree, because `repairs.local` is only a view of the service's tree. `applyMessage` also removes from
    // that tree the layers that `restoringMessage` restores.
    const tree = restoringMessage && repairs ? new Map(repairs.local) : repairs?.local
    if (this.#treeAtService && positions) applyMessage(this.#treeAtService, positions, serviceSeq)
    const corrections = repairs?.corrections ?? []
    // The restored layers come first, because other corrections may move them. They already include this change.
    if (restoringMessage) corrections.unshift(encodeMessage(restoringMessage))
    const repeated =
      canCorrect && this.#repeatForRestoredLayers(receivedChange, tree, serviceSeq, restoredAndMoved)
    if (canCorrect) {
      const sent = repeated ? [...corrections, repeated] : corrections
      corrections.push(
        ...(await this.#keepUsedComponents(components, [receivedChange], readDocumentWithout, sent)),
      )
    }
    if (positions) this.#rememberPositions(positions, serviceSeq, this.#createOwnMoveTest(corrections))
    const withoutPending = this.#withoutPendingFields(encodedChange, pendingFields, corrections)
    const { removed } = this.unacknowledged.layersMovedOrRemoved()
    const merged =
      withoutPending && this.#texts.mergeWithPending(withoutPending, receivedChange, ownTextMessages, removed)
    const entries: MergeEntry[] = corrections.map((message) => ({ kind: 'merge', message }))
    const received = repairs?.reasserts.length ? addChanges(merged, repairs.reasserts) : merged
    if (received)
      entries.push({
        kind: 'remote',
        message: received,
        ...(received === encodedChange && { decoded: receivedChange }),
      })
    if (!canCorrect) return entries
    for (const message of [
      this.#repeatLibraryUpdates(receivedChange),
      this.#unhideRestoredComponents(receivedChange, serviceSeq),
      repeated,
    ])
      if (message) entries.push({ kind: 'merge', message })
    return [
      ...entries,
      ...this.#redirectToDetached(encodedChange, receivedChange),
      ...redirectToNewLayers(ownTextMessages, collectReplacementLayers(receivedChange)),
    ]
  }

  /**
   * Whether a change only edits a text that is known already, so that it can be merged together with other such
   * changes.
   */
  canBatchTextChange(receivedChange: Message): boolean {
    const { unacknowledged } = this
    if (
      unacknowledged.affectsLayers ||
      !this.#texts.canCollectIncomingText(receivedChange) ||
      !layoutOfTextChange(receivedChange)
    )
      return false
    const positions = extractPositions(receivedChange)
    return (
      !positions ||
      findConflictingLayers(unacknowledged.ownPositions(), addPositionsFromMessage(new Map(), positions))
        .length === 0
    )
  }

  /**
   * Returns the texts that at least `minEdits` of these changes edit, and that haven't been loaded from the service's
   * document yet. Only counts changes that do nothing but edit a text.
   */
  findOftenEditedTexts(receivedChanges: readonly Message[], minEdits: number): TextLocation[] {
    const found = new Map<string, TextLocation[]>()
    for (const change of receivedChanges)
      for (const text of layoutOfTextChange(change) ? this.#texts.findUnknownTexts(change, [change]) : []) {
        const key = guidKey(text.guid)
        found.set(key, [...(found.get(key) ?? []), text])
      }
    return [...found.values()].flatMap((texts) => (texts.length >= minEdits ? texts[0]! : []))
  }

  /** Loads texts as the service has them, so that changes to them can be merged. */
  async loadTexts(texts: readonly TextLocation[], readDocumentWithout: ReadDocumentWithout): Promise<void> {
    await this.#loadServiceTexts(texts, readDocumentWithout)
  }

  /**
   * Merges a change for which `canBatchTextChange` returned true. `takeBatchedChanges` later returns a single result
   * for all such changes.
   */
  batchTextChange(receivedChange: Message, serviceSeq = 0): void {
    this.#texts.collectIncomingText(receivedChange)
    for (const change of layoutOfTextChange(receivedChange)!) {
      const key = guidKey(change.guid!)
      this.#layoutOfTexts.set(key, { ...this.#layoutOfTexts.get(key), ...change })
    }
    for (const { keys = [] } of receivedChange.itemChanges?.filter(isComputedFieldsEntry) ?? [])
      for (const key of keys) this.#computedFields.add(key)
    const positions = this.unacknowledged.size > 0 && extractPositions(receivedChange)
    if (!positions) return
    if (this.#treeAtService) applyMessage(this.#treeAtService, positions, serviceSeq)
    this.#rememberPositions(positions, serviceSeq, this.#createOwnMoveTest())
  }

  /**
   * Whether `takeBatchedChanges` has a text to correct. This can be the case even if `batchTextChange` wasn't called.
   */
  get needsTextCorrection(): boolean {
    return this.#texts.needsCorrection(this.unacknowledged.textMessages())
  }

  /**
   * Returns a single journal entry for all changes that `batchTextChange` has merged, or null if there are none. With
   * several entries, a power failure could leave only some of them on disk. The changes would then be received again,
   * and could insert their characters twice.
   */
  takeBatchedChanges(): MergeEntry | null {
    const touched = this.unacknowledged.changedFields()
    const joined = this.#texts
      .takeMergedTexts(this.unacknowledged.textMessages())
      .map(({ message, named }) => {
        // This client has renamed the layer too, and its name is kept. Undo must restore the name that the other client
        // chose.
        const isRenamed = named && touched.get(guidKey(message.nodeChanges![0]!.guid!))?.has('name')
        if (!isRenamed) return message
        return decodeMessage(
          addOverwrittenValues(encodeMessage(message), encodeMessage(named), () =>
            this.unacknowledged.firstValues(),
          )!,
        )
      })
    const layout = this.#layoutOfTexts.size > 0 && {
      ...messageOf([...this.#layoutOfTexts.values()]),
      ...(this.#computedFields.size > 0 && {
        itemChanges: [{ field: 'laid', keys: [...this.#computedFields] }],
      }),
    }
    this.#layoutOfTexts.clear()
    this.#computedFields.clear()
    const kept = layout && this.#withoutPendingFields(encodeMessage(layout), touched, [])
    this.#discardUnneeded()
    const messages = kept ? [decodeMessage(kept), ...joined] : joined
    if (messages.length === 0) return null
    const decoded = combineMessages(messages)
    return { kind: 'remote', message: encodeMessage(decoded), decoded }
  }

  /** Returns the layers that another client moves, and that this client has deleted, restored and then moved. */
  async #restoredAndMoved(
    { nodeChanges = [] }: Message,
    readDocumentWithout: ReadDocumentWithout,
    number: number,
  ): Promise<Set<GuidText>> {
    const [touched, { removed }] = [
      this.unacknowledged.changedFields(),
      this.unacknowledged.layersMovedOrRemoved(),
    ]
    const keys = new Set<GuidText>()
    for (const { guid, phase, parentIndex, transform } of nodeChanges) {
      const key = guid && !phase && (parentIndex || transform) && guidKey(guid)
      if (key && touched.get(key)?.has('*') && !removed.has(key)) keys.add(key)
    }
    if (keys.size === 0) return keys
    this.#treeAtService ??= await this.#readTreeAtService(readDocumentWithout, number - 1)
    const mine = this.unacknowledged.parts().flatMap(({ positions: places }) => places ?? [])
    return this.#treeAtService ? findOwnMoves(this.#treeAtService, new Map(), mine, keys).moved : new Set()
  }

  /**
   * Returns a message that restores layers which one side moved out of a parent that the other side deleted. Null if
   * there are none.
   */
  async #restoreMovedOut(frame: Message, readDocumentWithout: ReadDocumentWithout): Promise<Message | null> {
    if (
      !mayHaveMovedOutOfDeleted(
        this.unacknowledged.layersMovedOrRemoved(),
        this.unacknowledged.changedFields(),
        [frame],
      )
    )
      return null
    const room = await readDocumentWithout(this.unacknowledged.seqs())
    if (!room) return null
    const [acknowledged, waiting] = [
      this.unacknowledged.acknowledgedParts(),
      this.unacknowledged.parts(),
    ].map((parts) => parts.map(({ message }) => decodeMessage(message))) as [Message[], Message[]]
    const texts = this.#texts.createMessagesWithServiceTexts(this.unacknowledged.textMessages())
    return createRestoringMessage([...room, ...acknowledged], [frame, ...texts], waiting)
  }

  /**
   * Redirects another client's edits to the layers of detached instances. When this client detaches an instance, new
   * layers replace the instance's contents, so edits inside the instance must be applied to the new layers. Leaves out
   * fields that this client has changed itself.
   */
  #redirectToDetached(frame: Uint8Array, theirs: Message): MergeEntry[] {
    const made = this.unacknowledged.detachedLayers()
    if (made.size === 0 || isRepeatedChange(theirs) || !mayChangeTextOrName(theirs)) return []
    const { own } = this.unacknowledged.changedFieldsByOrigin()
    const left = removePendingFields(frame, own)
    const touched = this.unacknowledged.changedFields()
    // If undo has restored the instance, `#repeatForRestoredLayers` repeats the edit there.
    const isDetached = (key: GuidText) => !touched.get(key)?.has('*')
    const found = left ? redirectAndResendEdits(decodeMessage(left), made, isDetached) : []
    return found.flatMap((each) => {
      const message = removePendingFields(encodeMessage(each), own)
      return message ? { kind: 'merge', message } : []
    })
  }

  /**
   * Returns the parts of another client's change that update layers from a library and must be sent again. These layers
   * have the same ids on all clients. If this client has created them too, its creation reaches the service after the
   * update and would undo it.
   */
  #repeatLibraryUpdates({ nodeChanges = [], blobs }: Message): Uint8Array | undefined {
    const touched = this.unacknowledged.changedFields()
    const changes = nodeChanges.filter(({ guid, phase, layerKey }) => {
      const key = phase && guid && guid.sessionID < RESERVED_SESSION_LIMIT && guidKey(guid)
      if (!key || !touched.get(key)?.has('*')) return false
      const isKnown = this.#createdByBoth.has(key)
      if (phase === 'CREATED' && layerKey) this.#createdByBoth.add(key)
      return isKnown
    })
    return changes.length > 0 ? encodeMessage({ ...messageOf(changes), blobs }) : undefined
  }

  /**
   * Returns a change that makes components visible again after another client has undone their deletion. This client
   * had kept the components on the hidden page, because they have instances. The service orders that after the undo, so
   * they would stay hidden.
   *
   * The returned change is marked as a repetition of the undo, so that it doesn't replace later moves by other clients.
   */
  #unhideRestoredComponents(theirs: Message, number: number): Uint8Array | undefined {
    const { nodeChanges = [] } = theirs
    const touched = this.unacknowledged.changedFields()
    const isHidden = ({ parentIndex }: NodeChange) =>
      !!parentIndex && guidKey(parentIndex.guid) === guidKey(INTERNAL_CANVAS_GUID)
    const restored = nodeChanges.filter(
      (change) =>
        change.phase === 'CREATED' &&
        isInstantiable(change) &&
        !isHidden(change) &&
        touched.get(guidKey(change.guid!))?.has('*'),
    )
    if (restored.length === 0) return undefined
    const hidden = new Set<GuidText>()
    for (const { treeChanges } of this.unacknowledged.parts())
      for (const change of treeChanges?.nodeChanges ?? []) {
        if (change.phase === 'CREATED' && isHidden(change)) hidden.add(guidKey(change.guid!))
        else if (change.phase || change.parentIndex) hidden.delete(guidKey(change.guid!))
      }
    const { removed } = this.unacknowledged.layersMovedOrRemoved()
    const clearedFields = [MODEL.definition('NodeChange').byName.get('isSoftDeleted')!.value]
    const changes = restored.flatMap(({ guid, parentIndex, transform }): NodeChange[] =>
      hidden.has(guidKey(guid!)) && parentIndex && !removed.has(guidKey(parentIndex.guid))
        ? [{ guid, parentIndex, transform, clearedFields }]
        : [],
    )
    const ackID = ackIdForRepeat(originalChangeNumber(theirs, number))
    return changes.length > 0 ? encodeMessage({ ...messageOf(changes), ackID }) : undefined
  }

  /**
   * Returns the parts of another client's change that must be sent again, because this client has deleted and restored
   * the layers concerned. Restoring sets all fields to their old values, and the service orders it after the other
   * client's change. Fields that this client has changed itself are left out.
   *
   * If the other client then changes a repeated field again, that change must be sent again too. Otherwise the
   * older repeated value would win. The same applies to changes that other clients repeat, if they are newer.
   */
  #repeatForRestoredLayers(
    theirs: Message,
    tree: LayerTree | undefined,
    number: number,
    moved: ReadonlySet<GuidText>,
  ): Uint8Array | undefined {
    const touched = this.unacknowledged.changedFields()
    const keyOf = ({ guid }: Pick<NodeChange, 'guid'>) => (guid ? guidKey(guid) : '')
    const isBack = (key: GuidText) => !!touched.get(key)?.has('*')
    const { own, again } = this.unacknowledged.changedFieldsByOrigin()
    const source = originalChangeNumber(theirs, number)
    /** Returns the fields of a layer that this client already repeats from the same change or a newer one. */
    const newer = (key: GuidText) =>
      [...(again.get(key) ?? [])].flatMap(([field, from]) =>
        isRepeatedChange(theirs) && from >= source ? field : [],
      )
    // Whether text edits must be sent again, too. If both sides have restored a layer, its text already contains the
    // edits that other clients repeat.
    const takesLetters = (key: GuidText) =>
      isBack(key) && (!isRepeatedChange(theirs) || this.#removedByOthers.has(key))
    const changed = theirs.nodeChanges?.filter(
      (change) => !change.phase && (isBack(keyOf(change)) || again.has(keyOf(change))),
    )
    if (!changed?.length) return undefined
    const { removed } = this.unacknowledged.layersMovedOrRemoved()
    const laid = computedFieldsByLayer(theirs)
    const given: LayerPositions = new Map()
    const [room, { all }] = [this.#treeAtService?.places, this.unacknowledged.ownPositions()]
    // Collect the other client's positions in a separate map. At the service, the layer may be deleted at the moment,
    // and `addPositionsFromMessage` ignores changes to deleted layers.
    const [there, here, now] = [[addPositionsFromMessage(new Map(), theirs)], [all], [all, given]].map(
      (sides) => new PositionView(room ?? new Map(), ...sides),
    )
    const rest: ChangedFieldsByLayer = new Map()
    const changes = changed.flatMap((change) => {
      const key = keyOf(change)
      if (removed.has(key)) return []
      const settled = new Set([...(own.get(key) ?? []), ...newer(key)])
      rest.set(key, settled)
      const whole = takesLetters(key) ? change : withoutOwnText(change)
      const met = isBack(key) ? whole : pickFields(change, [...(again.get(key)?.keys() ?? [])])
      const { parentIndex, transform, ...others } = met
      // For layers that weren't restored here, `#correctPositions` corrects the positions. A size that only layout
      // computed must not replace a repeated one.
      if (!isBack(key) && laid.get(key)?.fields.includes('size')) delete others.size
      const next: NodeChange = others
      if (isBack(key) && (parentIndex || transform)) {
        const isInto = parentIndex && !settled.has('parentIndex') && tree && moveIfValid(tree, met)
        if (isInto) {
          next.parentIndex = parentIndex
          addPositionsFromMessage(given, { nodeChanges: [{ guid: met.guid, parentIndex }] })
        }
        const isLaid = laid.get(key)?.fields.includes('transform') && own.get(key)?.has('transform')
        // Whether this client's position is kept. A change without a `transform` only reorders the layer among its
        // siblings.
        const isOurs = moved.has(key) || theirs.ackID === MOVES_NOTHING_ON_PAGE || isLaid || !transform
        // The layer may have another parent on this client, so its position must be converted.
        const place = room ? transformKeepingPosition((isOurs ? here : there)!, now!, key) : transform
        // The origin of a group on a page stays where the service has it, because the layers in the group are
        // positioned relative to it.
        const isFit = !!laid.get(key)?.fit && isGroupOnPage(now!.positionOf(key), now!)
        if (place && !isFit && (isInto || !isOurs)) next.transform = place
        if (room) settled.delete('transform')
      }
      return changedFieldNames(next).length > 0 ? [next] : []
    })
    if (changes.length === 0) return undefined
    const keys = new Set(changes.map(keyOf))
    const itemChanges = theirs.itemChanges
      ?.filter((each) => keys.has(keyOf(each)))
      .map((each) => (takesLetters(keyOf(each)) ? each : withoutTextItems(each)))
    const message = encodeMessage({
      ...theirs,
      ackID: ackIdForRepeat(source),
      nodeChanges: changes,
      itemChanges,
    })
    return removePendingFields(message, rest)
  }

  /**
   * Returns corrections for the unacknowledged changes that were loaded when the application started. They may conflict
   * with changes by other clients that arrived before the restart, but were never compared with them.
   */
  async check(readDocumentWithout: ReadDocumentWithout): Promise<MergeEntry[]> {
    return toJournalEntries(await this.#correctPositions(readDocumentWithout))
  }

  /**
   * Returns journal entries that move layers out of a deleted parent. `strandedLayers` are layers that other clients
   * left there. Does nothing while changes are unacknowledged.
   */
  async createRescueEntries(
    strandedLayers: NodeChange[],
    readDocumentWithout: ReadDocumentWithout,
  ): Promise<MergeEntry[]> {
    const room = this.unacknowledged.size === 0 && (await this.#readTreeAtService(readDocumentWithout))
    if (!room) return []
    const mine = [messageOf(strandedLayers.filter(({ guid }) => room.tree.has(guidKey(guid!))))]
    const places = ownPositionsIn(mine.map((each) => ({ positions: each })))
    return toJournalEntries(
      this.#encodeCorrections({
        treeAtService: room,
        otherChanges: [],
        lastServiceSeq: 0,
        ownChanges: mine,
        ownPositions: places,
      }),
    )
  }

  /**
   * Returns corrections for a change that an editor on this device made before it had received the journal entries
   * `missed`. The change has the number `seq` in the journal, and isn't acknowledged yet. `number` is that of the last
   * change received from the service.
   */
  async correctLateChange(
    seq: number,
    missed: readonly MissedEntry[],
    readDocumentWithout: ReadDocumentWithout,
    number = 0,
  ): Promise<MergeEntry[]> {
    const known = missed.map(({ message }) => decodeMessage(message))
    const own = this.unacknowledged.partsOf(seq).map(({ message }) => decodeMessage(message))
    const readBoth = async () => [
      ...((await readDocumentWithout([...missed.map((each) => each.seq), seq])) ?? []),
    ]
    const isTaken = mayHaveMovedOutOfDeleted(
      collectPlacedAndRemoved(own),
      own.reduce((all, each) => collectChangedFields(each, all), new Map() as ChangedFieldsByLayer),
      known,
    )
    const back = isTaken ? createRestoringMessage(await readBoth(), known, own) : null
    const messages = back ? known.map((each) => withoutDeletions(each, keysOf(back))) : known
    const theirs = messages.flatMap((message) => extractPositions(message) ?? [])
    const parts = this.unacknowledged.partsOf(seq)
    const mine = parts.flatMap(({ positions: places }) => places ?? [])
    const places = ownPositionsIn(parts)
    const repairs = mayConflict(mine.some(changesTree), places, theirs)
      ? this.#encodeCorrections({
          treeAtService: buildTree(
            (await readDocumentWithout([...missed.map((each) => each.seq), seq])) ??
              (await readDocumentWithout([])) ??
              [],
          ),
          otherChanges: theirs,
          lastServiceSeq: number,
          ownChanges: mine,
          ownPositions: places,
        })
      : null
    const mains = messages.map(affectedComponentsIn)
    const met = { shown: mains.flatMap(({ shown }) => shown), ended: mains.flatMap(({ ended }) => ended) }
    const corrections = repairs?.corrections ?? []
    if (back) corrections.unshift(encodeMessage(back))
    corrections.push(...(await this.#keepUsedComponents(met, [], readDocumentWithout, corrections)))
    const [made, detached] = [own, messages].map((each) =>
      each.reduce((all, message) => collectReplacementLayers(message, all), new Map() as ReplacementLayers),
    ) as [ReplacementLayers, ReplacementLayers]
    return [
      ...toJournalEntries({ corrections, reasserts: repairs?.reasserts ?? [] }),
      ...redirectToNewLayers(messages, made, redirectAndResendEdits),
      ...redirectToNewLayers(own, detached),
    ]
  }

  /** Loads texts as the service has them. For this, reads them from the journal without the unacknowledged changes. */
  async #loadServiceTexts(places: readonly TextLocation[], readDocumentWithout: ReadDocumentWithout) {
    const keys = new Set(places.map(({ guid }) => guidKey(guid)))
    const messages = await readDocumentWithout(this.unacknowledged.seqs())
    const acknowledged = this.unacknowledged.acknowledgedParts().map(({ message }) => decodeMessage(message))
    const table = new NodeTable()
    for (const message of messages ? [...messages, ...acknowledged] : []) {
      const nodeChanges = message.nodeChanges?.filter(({ guid }) => guid && keys.has(guidKey(guid)))
      if (nodeChanges?.length) table.apply({ ...message, nodeChanges })
    }
    for (const place of places) {
      const { guid, field, key, base } = place
      const record = table.get(guid)
      this.#texts.setServiceText(place, record ? textAt(field, record[field as keyof NodeChange], key) : base)
    }
  }

  /**
   * Returns a received change without the fields that unacknowledged changes and corrections set. Undefined if nothing
   * remains.
   */
  #withoutPendingFields(
    frame: Uint8Array,
    touched: ChangedFieldsByLayer,
    corrections: readonly Uint8Array[],
  ): Uint8Array | undefined {
    const waiting = () => [...this.unacknowledged.parts().map(({ message }) => message), ...corrections]
    if (corrections.length > 0) touched = new Map([...touched].map(([key, fields]) => [key, new Set(fields)]))
    for (const correction of corrections) collectChangedFields(decodeMessage(correction), touched)
    const left = removePendingFields(frame, touched)
    const rehoused = new Set(corrections.flatMap((each) => [...layersWithNewParent(decodeMessage(each))]))
    const kept = addOverwrittenValues(left, frame, () => this.unacknowledged.firstValues(), rehoused)
    return kept && reapplyPendingToRecreatedLayers(kept, touched, waiting)
  }

  /**
   * Returns the fields that unacknowledged changes set, and that must therefore be left out of a received change.
   *
   * If this client has deleted a layer, changes to it have no visible effect. They stay in the received change, because
   * undo restores the layer with them. Only fields that this client had changed itself are left out.
   */
  #fieldsToLeaveOut({ nodeChanges = [] }: Message): ChangedFieldsByLayer {
    const touched = this.unacknowledged.changedFields()
    const met = nodeChanges.filter(({ guid }) => guid && touched.get(guidKey(guid))?.has('*'))
    if (met.length === 0) return touched
    const { removed } = this.unacknowledged.layersMovedOrRemoved()
    // If the received change creates or removes the layer too, the unacknowledged change wins.
    const spared = met.flatMap(({ guid, phase }) => {
      const key = guidKey(guid!)
      return !phase && removed.has(key) ? key : []
    })
    if (spared.length === 0) return touched
    const { own } = this.unacknowledged.changedFieldsByOrigin()
    const rest = new Map(touched)
    for (const key of spared) rest.set(key, own.get(key) ?? new Set())
    return rest
  }

  /**
   * Compares unacknowledged changes with a received one. Returns corrections of parents and positions, or null if none
   * can be needed.
   */
  async #correctPositions(readDocumentWithout: ReadDocumentWithout, theirs?: Message, frame = 0) {
    const places = this.unacknowledged.ownPositions()
    const { placed, removed } = this.unacknowledged.layersMovedOrRemoved()
    if (!mayConflict(placed.size + removed.size > 0, places, theirs ? [theirs] : null)) return null
    const mine = this.unacknowledged.parts().flatMap((part) => part.positions ?? [])
    this.#treeAtService ??= await this.#readTreeAtService(readDocumentWithout, frame - 1)
    if (this.#treeAtService)
      return this.#encodeCorrections({
        treeAtService: this.#treeAtService,
        otherChanges: theirs ? [theirs] : [],
        lastServiceSeq: frame,
        ownChanges: mine,
        ownPositions: places,
      })
    this.log('warn', "the tree can't be checked (this copy's waiting changes are compacted)")
    return null
  }

  /** Encodes the corrections of `correctSimultaneousChanges`, and logs how many layers they concern. */
  #encodeCorrections(crossing: SimultaneousChanges) {
    const { messages, reasserts, tree } = correctSimultaneousChanges(crossing)
    const count = messages.reduce((sum, { nodeChanges }) => sum + nodeChanges.length, 0)
    if (count > 0) this.log('info', `${count} layer(s) put back after a concurrent move or delete`)
    const corrections = messages.map(({ ackID, nodeChanges }) =>
      encodeMessage({ ...messageOf(nodeChanges), ackID }),
    )
    return { corrections, reasserts, local: tree }
  }

  /**
   * Returns corrections that keep a component if one side deletes it while the other side adds an instance of it. The
   * same applies to instances that `corrections` restore.
   */
  async #keepUsedComponents(
    theirs: ReturnType<typeof affectedComponentsIn>,
    frames: readonly Message[],
    readDocumentWithout: ReadDocumentWithout,
    corrections: readonly Uint8Array[],
  ): Promise<Uint8Array[]> {
    const placed = corrections.map((each) => decodeMessage(each))
    const restored = placed.flatMap((each) => affectedComponentsIn(each).shown)
    const [shown, ended] = [new Set([...theirs.shown, ...restored]), new Set(theirs.ended)]
    if (shown.size + ended.size === 0) return []
    const parts = this.unacknowledged.parts()
    const mains = parts.flatMap((part) => [
      ...(ended.size > 0 ? part.components.shown.filter((main) => ended.has(main)) : []),
      ...(shown.size > 0 ? part.components.ended.filter((main) => shown.has(main)) : []),
    ])
    mains.push(...restored.filter((main) => ended.has(main)))
    const room = mains.length > 0 && (await readDocumentWithout(this.unacknowledged.seqs()))
    if (!room) return []
    const [acknowledged, waiting] = [this.unacknowledged.acknowledgedParts(), parts].map((each) =>
      each.map(({ message }) => decodeMessage(message)),
    ) as [Message[], Message[]]
    const others = [
      ...acknowledged,
      ...frames,
      ...this.#texts.createMessagesWithServiceTexts(this.unacknowledged.textMessages()),
    ]
    const repairs = createComponentRestoreMessage([...room, ...others, ...waiting, ...placed], new Set(mains))
    return repairs ? [encodeMessage(repairs)] : []
  }

  /** Reads the layer tree as the service has it. `heard` is the number of the last change that the journal contains. */
  async #readTreeAtService(
    readDocumentWithout: ReadDocumentWithout,
    lastKnownSeq = 0,
  ): Promise<TreeAtService | null> {
    const messages = await readDocumentWithout(this.unacknowledged.seqs())
    if (!messages) return null
    const room = buildTree(messages)
    for (const { positions: places } of this.unacknowledged.acknowledgedParts())
      if (places) applyMessage(room, places)
    for (const { message, number } of this.#positionsOfOthers) applyMessage(room, message, number)
    numberMoves(room, lastKnownSeq)
    return room
  }

  /**
   * Notes which layers a received change deletes or restores. Returns the layers that it deletes and that no other
   * client had deleted before.
   */
  #noteRemovedAndRestored({ ackID, nodeChanges = [] }: Message): Set<GuidText> {
    const gone = new Set<GuidText>()
    for (const { guid, phase } of nodeChanges) {
      if (!phase || !guid) continue
      const key = guidKey(guid)
      const own = this.unacknowledged.changedFields().get(key)
      const isKnown = this.#removedByOthers.has(key)
      if (phase === 'REMOVED') {
        if (isKnown || own?.has('*')) continue
        this.#removedByOthers.add(key)
        gone.add(key)
      } else if (isKnown || (!own?.has('*') && (own || ackID === KEEPS_PAGE_POSITIONS))) {
        // This also applies to layers that were deleted before a restart, or by this client. The client that restores
        // them may not know all changes to them, and the missing ones are then repeated.
        this.#removedByOthers.add(key)
        this.#restoredByOthers.delete(key)
        this.#restoredByOthers.add(key)
      }
    }
    for (const key of this.#restoredByOthers) {
      if (this.#restoredByOthers.size <= MAX_RESTORED_LAYERS) break
      this.#restoredByOthers.delete(key)
    }
    return gone
  }

  /** Discards data that is only needed while changes are unacknowledged. */
  #discardUnneeded() {
    if (this.unacknowledged.size === 0) this.#createdByBoth.clear()
    if (this.unacknowledged.size === 0) this.#positionsOfOthers = []
    if (this.unacknowledged.size === 0 && this.#texts.size > MAX_KNOWN_TEXTS && !this.#texts.isCollecting)
      this.#texts.clear()
    if (this.#treeAtService && !this.unacknowledged.parts().some(({ positions: places }) => places))
      this.#treeAtService = null
  }
}

/**
 * Returns the positions in a change for the layers that `isMet` accepts. Empty if there are none or too many.
 * `existingEntry` is the result of an earlier call for the same change, which is returned again if it is still
 * complete.
 */
function selectPositions(
  positions: Message,
  serviceSeq: number,
  isMet: (key: GuidText, change: NodeChange) => boolean,
  existingEntry?: PositionsOfOthers,
): PositionsOfOthers[] {
  const { nodeChanges = [] } = positions
  const met = nodeChanges.filter((change) => change.guid && isMet(guidKey(change.guid), change))
  if (met.length === 0 || met.length > MAX_POSITIONS_OF_OTHERS) return []
  if (existingEntry && met.length === nodeChanges.length) return [existingEntry]
  const message = { ...positions, nodeChanges: met }
  return [{ number: serviceSeq, message, written: bytesToBase64(encodeMessage(message)) }]
}

/**
 * Returns the part of a change that sets certain fields. `fields` may also contain single items of a field, as
 * `field#item`.
 */
function pickFields(change: NodeChange, fields: readonly string[]): NodeChange {
  const names = new Set(fields.map((field) => field.split('#', 1)[0]))
  const { guid, clearedFields } = change
  const cleared = clearedFields?.filter((id) => names.has(nodeFieldName(id) ?? ''))
  const kept = Object.entries(change).filter(([name]) => names.has(name))
  return { guid, ...Object.fromEntries(kept), ...(cleared?.length && { clearedFields: cleared }) }
}

const keysOf = ({ nodeChanges = [] }: Message): Set<GuidText> =>
  new Set(nodeChanges.flatMap(({ guid }) => (guid ? guidKey(guid) : [])))

/** Returns the existing layers to which a message gives a parent. */
const layersWithNewParent = ({ nodeChanges = [] }: Message): GuidText[] =>
  nodeChanges.flatMap(({ guid, phase, parentIndex }) => (guid && parentIndex && !phase ? guidKey(guid) : []))

/**
 * Redirects edits of a detached instance's contents to the layers that have replaced these contents. Returns them as
 * journal entries. `redirect` does this for one message.
 */
const redirectToNewLayers = (
  messages: readonly Message[],
  made: ReplacementLayers,
  redirect: typeof redirectEdits = redirectEdits,
): MergeEntry[] =>
  messages
    .flatMap((each) => (isRepeatedChange(each) ? [] : redirect(each, made)))
    .map((each) => ({ kind: 'merge', message: encodeMessage(each) }))

/**
 * Whether one side's changes to parents or positions may need corrections because of the other side's. `otherChanges`
 * is null if the other side's changes aren't known.
 */
function mayConflict(
  hasOwnTreeChanges: boolean,
  ownPositions: OwnPositions,
  otherChanges: readonly Message[] | null,
): boolean {
  if (hasOwnTreeChanges && (!otherChanges || otherChanges.some(changesTree))) return true
  return (
    !!otherChanges &&
    findConflictingLayers(ownPositions, otherChanges.reduce(addPositionsFromMessage, new Map())).length > 0
  )
}

/** Converts corrections, and parents that must be sent again, to journal entries. */
function toJournalEntries(
  repairs: { corrections: Uint8Array[]; reasserts: NodeChange[] } | null,
): MergeEntry[] {
  const entries = (repairs?.corrections ?? []).map((message): MergeEntry => ({ kind: 'merge', message }))
  if (repairs?.reasserts.length)
    entries.push({ kind: 'remote', message: encodeMessage(messageOf(repairs.reasserts)) })
  return entries
}

/** Adds changes to an encoded message. */
function addChanges(bytes: Uint8Array | undefined, changes: NodeChange[]): Uint8Array {
  const message = bytes ? decodeMessage(bytes) : messageOf([])
  return encodeMessage({ ...message, nodeChanges: [...(message.nodeChanges ?? []), ...changes] })
}
