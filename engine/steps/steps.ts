import {
  deepEqual,
  computedFieldsByLayer as laidOf,
  layersWithRedirectedEdits,
  MOVES_NOTHING_ON_PAGE,
} from '../../src/shared/document/index.ts'
import { canContainDesigns, canHaveStatus } from '../../src/shared/document/layer-kinds.ts'
import { guidKey, type Message, type NodeChange, type Overruled } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { RemovedRecords } from '../doc/message.ts'
import { type DocNode, MAX_ANCESTORS, MAX_NESTING } from '../doc/node.ts'
import { IndexedChangeLog, ReplacedRecords } from '../doc/trace.ts'
import { E_BUSY, E_INVALID, OK, type Refusal, type Status, type UndoState } from '../engine.ts'
import { hooks, type NodeChangeLog } from '../hooks.ts'
import { CompactEdits } from './compact-edits.ts'
import { convertRestoresToMoves, LayersDeletedWithParent } from './deleted-with-parent.ts'
import { LayersWithDeletedParent, skipOthersDeletionsOnUndo } from './edits-in-deleted-parents.ts'
import { reparentsInPlace } from './keeps-page-positions.ts'
import { describeLayoutChanges, movesNoLayerOnPage, storeLayoutResults } from './layout-results.ts'
import { mergeStepEdits } from './merge-steps.ts'
import { savePositionsToEarlierSteps } from './moved-without-layout.ts'
import { nestsTooDeeply } from './nesting-limit.ts'
import { createChangeMessage, type Edits, editsFromLog, removeUnchanged } from './node-edits.ts'
import {
  findValuesOverwrittenSince,
  replaceUndoneValues,
  restoreOthersValuesOnUndo,
  skipUndoneValuesOnUndo,
} from './overwritten-values.ts'
import { PlainChange } from './plain-change.ts'
import { reuseEncodedMessages } from './saved-history.ts'
import {
  createdLayersChangedSince,
  findOverwrittenLayers,
  hasNoEffect,
  instanceSizesToKeep,
  isUnchangedSinceStep,
  removeEmptiedGroups,
  restoreInstanceSizes,
  revertEdits,
} from './undo.ts'
import { freeUnusedPathShapes } from './unused-path-shapes.ts'
import { Write } from './write.ts'

/** An undo step: one entry of an undo history. */
export interface Step {
  label: string
  at: number
  actor: number
  /** The page that was shown before the step. */
  page: string | null
  /** The page that was shown after the step. */
  pageAfter: string | null
  selBefore: string[]
  selAfter: string[]
  /** Whether the step is part of a series, such as typing, that the next step with the same label can continue. */
  run?: boolean
  /**
   * Whether undo reverts this step together with the one before. Both belong to one series, but couldn't be merged
   * because another user wrote in between.
   */
  goesOn?: boolean
  /**
   * Whether undo puts a layer into another parent than the one it had before this step, because another user has undone
   * an earlier move of the layer. A group can then be empty after undo, and must be removed.
   */
  skipsOthersMove?: boolean
  edits: CompactEdits
}

export interface CommittedStep {
  kind: 'USER' | 'SYSTEM' | 'UNDO' | 'REDO'
  label: string
  actor: number
  message: Message | PlainChange
  /** The ids of the changed nodes, in the order of the message. */
  refs: string[]
}

/** What `Steps` needs from the engine. */
export interface StepsHost {
  readonly doc: Doc
  readonly selection: readonly string[]
  readonly pageKey: string | null
  readonly isStrictlyReadOnly: boolean
  updateDerivedState(): void
  completeSelectionLayout(): void
  showPageAndSelect(page: string | null, refs: readonly string[]): void
  reportCommittedStep(commit: CommittedStep): void
  /**
   * Reports why a step was refused. With `toPerson`, the user sees the reason. Otherwise, the call that ran the step
   * fails with it.
   */
  refused(refusal: Refusal, toPerson: boolean): void
  historyChanged(): void
}

/**
 * What has opened a write:
 * - `call`: a single call or command
 * - `step`: a page or a key press, which also ends it
 * - `run`: the same, for a series of steps such as typing
 * - `actor`: an agent
 * - `gesture`: a drag on the canvas
 * - `system`: an automatic change, which gets no undo step
 * - `play`: a running prototype, whose changes stay in its own copy of the document
 */
type WriteKind = 'call' | 'step' | 'run' | 'actor' | 'gesture' | 'system' | 'play'

/** The write that is currently open, with everything that is needed to create its undo step. */
interface OpenWrite {
  kind: WriteKind
  write: Write
  trace: IndexedChangeLog
  actor: number
  /** The number of the undo history to which the step is added: 0 for the user's, others for those of agents. */
  history: number
  page: string | null
  selBefore: string[]
  /** The existing undo step into which this write is merged. Null if the write becomes a new step. */
  joins: Step | null
  /** Whether the next step with the same label can continue this one. */
  run: boolean
  /** Whether the step is undone together with the previous one. */
  goesOn: boolean
  refused?: true
  preview?: () => void
}

const MAX_STEPS = 500
/** Maximum memory of all steps in one undo history, in bytes. */
const MAX_HISTORY_BYTES = 64 << 20

/**
 * Manages writes to the document and their undo steps. At most one write is open at a time. The user and agents have
 * separate undo histories; history 0 is the user's.
 */
export class Steps {
  #open: OpenWrite | null = null
  #undoHistories = new Map<number, Step[]>()
  #redoHistories = new Map<number, Step[]>()
  /**
   * The number of nodes that the last step changed. The next change log is created with space for as many, since steps
   * are often similar.
   */
  #lastChangeCount = 0
  /**
   * Whether the newest step of the user was made after the last undo or redo. Only then can the next one continue its
   * series.
   */
  #canContinueSeries = false
  /**
   * The ids of layers that other users have changed, and not merely moved. If undo would delete such a layer, because
   * this user created it, the layer stays.
   */
  readonly changedByOthers = new Set<string>()
  readonly #layersWithDeletedParent = new LayersWithDeletedParent()
  readonly #layersDeletedWithParent = new LayersDeletedWithParent()
  /**
   * The deleted layers that undo or redo can restore. Other users may still send changes to them, if they haven't
   * received the deletion yet. These changes are applied to the records in the undo step.
   */
  readonly removed: RemovedRecords = {
    read: (guid) => this.#findRemovingStep(guidKey(guid))?.edits.whole.get(guidKey(guid))?.removed,
    write: (guid, { parentIndex, transform, ...fields }, isFitted) => {
      const step = this.#findRemovingStep(guidKey(guid))
      // If another user has moved a deleted layer to another parent, undo still restores the layer in its old parent
      // and position. A group's position is also kept if only changes to its contents have moved it, because undo
      // restores layers relative to the old position.
      const isKept = parentIndex || !transform || (isFitted && step?.edits.movesLayersOf(guid))
      const place = isKept ? {} : { transform }
      if (step) step.edits = step.edits.withUpdatedRemovedLayer(guidKey(guid), { ...fields, ...place })
    },
  }

  constructor(readonly host: StepsHost) {}

  get open(): WriteKind | null {
    return this.#open?.kind ?? null
  }
  /**
   * Whether the user is dragging something that writes to the document. If the drag is interrupted, its write must end.
   */
  get isDragWriting(): boolean {
    return this.#open?.kind === 'gesture' && !this.#open.preview
  }
  /** Closes the preview that keeps the write open, for example that of a simplified path. Null without a preview. */
  get preview(): (() => void) | null {
    return this.#open?.preview ?? null
  }
  set preview(close: () => void) {
    this.#open!.preview = close
  }
  get write(): Write | null {
    return this.#open?.write ?? null
  }
  get actor(): number {
    return this.#open?.kind === 'actor' ? this.#open.actor : 0
  }

  // ---------------------------------------------------------------- opening and closing

  begin(
    kind: WriteKind,
    label: string,
    { actor = 0, history = 0, joins = null as Step | null, run = false, goesOn = false } = {},
  ): Write {
    const { doc } = this.host
    // drags and commands depend on the positions of the selected layers, so pending layout is completed first
    this.host.completeSelectionLayout()
    const write = new Write(doc, label)
    doc.latest.write = write
    const trace = new IndexedChangeLog(false, this.#lastChangeCount)
    trace.isWrite = true
    doc.setChangeLog(trace)
    const { selection, pageKey } = this.host
    const selBefore = [...selection]
    this.#open = { kind, write, trace, actor, history, page: pageKey, selBefore, joins, run, goesOn }
    // some kinds of writes need the layers without the animation that is currently shown, and this update removes it
    if (doc.animation?.shows) this.host.updateDerivedState()
    return write
  }

  /**
   * Runs `fn` as part of the open write, or in a new write if none is open. If `fn` throws an error, everything that it
   * wrote is reverted.
   */
  run<T>(label: string, fn: (write: Write) => T, kind: WriteKind = 'call'): T {
    const { animation: pose } = this.host.doc
    return pose ? pose.runCallWrite(() => this.#run(label, fn, kind)) : this.#run(label, fn, kind)
  }

  #run<T>(label: string, fn: (write: Write) => T, kind: WriteKind): T {
    if (this.#open) return this.#runInOpenWrite(this.#open.write, fn)
    const write = this.begin(kind, label)
    let result: T
    try {
      result = fn(write)
    } catch (error) {
      this.cancel()
      throw error
    }
    this.commit()
    return result
  }

  #runInOpenWrite<T>(write: Write, fn: (write: Write) => T): T {
    const { doc, pageKey, selection } = this.host
    const outer = doc.replacedRecords
    const replaced = outer ?? new ReplacedRecords()
    const from = replaced.guids.length
    const { label, cancelCallbackCount } = write
    doc.replacedRecords = replaced
    try {
      return fn(write)
    } catch (error) {
      doc.replacedRecords = null
      // `fn` may have ended the open write itself, so there is nothing to revert
      if (this.write !== write) throw error
      doc.batch(() => {
        const records = replaced.records.splice(from).reverse()
        for (const [i, guid] of replaced.guids.splice(from).reverse().entries())
          if (records[i]) doc.putRecord(records[i])
          else doc.removeNode(doc.node(guid)!)
      })
      write.label = label
      write.runCancelCallbacks(cancelCallbackCount)
      if (this.open !== 'system') this.host.showPageAndSelect(pageKey, selection)
      throw error
    } finally {
      doc.replacedRecords = outer
    }
  }

  /**
   * Ends the open write and adds its undo step to the history. Returns false if nothing changed or if the write was
   * refused. If an error occurs, the write is reverted.
   */
  commit(): boolean {
    const open = this.#open
    if (!open) return false
    if (open.kind !== 'system' && this.host.isStrictlyReadOnly) {
      this.cancel()
      open.refused = true
      return false
    }
    if (open.kind !== 'system' && nestsTooDeeply(open.trace)) {
      this.cancel()
      open.refused = true
      this.host.refused({ code: 'too-deep', n: MAX_NESTING }, open.kind !== 'call')
      return false
    }
    let commit: CommittedStep | null
    try {
      const { animation: pose } = this.host.doc
      commit = pose
        ? pose.withoutAnimation(() => this.#layOutAndCreateStep(open))
        : this.#layOutAndCreateStep(open)
    } catch (error) {
      this.cancel()
      throw error
    }
    if (!commit) return false
    this.host.reportCommittedStep(commit)
    this.tidy()
    return true
  }

  #layOutAndCreateStep(open: OpenWrite): CommittedStep | null {
    const { doc } = this.host
    if (open.kind !== 'system') hooks.beforeStepLayout(open.write, open.trace)
    this.host.updateDerivedState()
    if (open.kind !== 'system' && hooks.growComponentSets(open.write, open.trace))
      this.host.updateDerivedState()
    storeLayoutResults(doc, open.trace)
    removeUnchanged(open.trace)
    this.#lastChangeCount = open.trace.size
    if (!open.trace.size) {
      this.#close()
      return null
    }
    if (open.kind !== 'system' && movesNoLayerOnPage(doc, open.trace)) {
      this.#open = null
      revertChangeLog(doc, open.trace)
      return null
    }
    updateEditTimes(doc, open.trace)
    const edits = CompactEdits.fromLog(open.trace)
    const { message, refs } = createMessage(doc, open.trace, edits)
    this.#close()
    if (open.kind !== 'system') this.#addToHistory(open, edits)
    const kind = open.kind === 'system' ? 'SYSTEM' : 'USER'
    return { kind, label: open.write.label, actor: open.actor, message, refs }
  }

  /**
   * Runs a write of a running prototype. It changes only the local document: other users aren't notified, and no undo
   * step is added. Returns the edits, which `revertPrototypeWrite` can revert, or null if another write is open.
   * `resizesContainers`: whether the write resizes containers, so that the new positions of their contents must be
   * stored. Other layout results aren't stored, as they can be computed again.
   */
  runPrototypeWrite(fn: (write: Write) => void, resizesContainers = false): Edits | null {
    if (this.#open) return null
    const write = this.begin('play', '')
    const { trace } = this.#open!
    try {
      fn(write)
      return this.#endPrototypeWrite(trace, resizesContainers)
    } catch (error) {
      this.cancel()
      throw error
    }
  }

  /**
   * Reverts a write of `runPrototypeWrite`, except for values that were changed since. Returns the edits of this
   * reversal. To repeat the write, pass them to `revertPrototypeWrite`.
   */
  revertPrototypeWrite(edits: Edits, resizesContainers = false): Edits {
    const { doc } = this.host
    const trace = new IndexedChangeLog()
    doc.setChangeLog(trace)
    const whole = isUnchangedSinceStep(doc, edits)
    revertEdits(doc, edits)
    return this.#endPrototypeWrite(trace, resizesContainers && !whole)
  }

  #endPrototypeWrite(trace: IndexedChangeLog, storesLayout: boolean): Edits {
    const { doc } = this.host
    this.host.updateDerivedState()
    if (storesLayout || hooks.resizesContainers(doc)) storeLayoutResults(doc, trace)
    removeUnchanged(trace)
    const edits = editsFromLog(trace)
    this.#close()
    return edits
  }

  /** Ends the open write and reverts everything that it has changed, including the selection. */
  cancel() {
    const open = this.#open
    if (!open) return
    // the write is closed first, so that the next one can begin even if an error occurs below
    this.#open = null
    revertChangeLog(this.host.doc, open.trace)
    open.write.runCancelCallbacks()
    if (open.kind !== 'system' && open.kind !== 'play') this.host.showPageAndSelect(open.page, open.selBefore)
    this.tidy()
  }

  /**
   * Frees the memory of path shapes that no layer and no undo step uses any more. Does nothing until enough have
   * accumulated.
   */
  tidy() {
    freeUnusedPathShapes(this.host.doc, [...this.#undoHistories.values(), ...this.#redoHistories.values()])
  }

  #close() {
    this.host.doc.setChangeLog(null)
    this.#open = null
  }

  #addToHistory(open: OpenWrite, edits: CompactEdits) {
    const history = this.#list(this.#undoHistories, open.history)
    const newest = history.at(-1)
    if (open.joins && newest === open.joins) {
      // the user and agents have separate histories, so the user may have changed the same layers between two writes of
      // the agent's step
      const isAnswer = open.history !== 0
      const merged = mergeStepEdits(this.host.doc, newest.edits.unpack(), edits.unpack(), isAnswer)
      newest.edits = new CompactEdits(merged)
      newest.selAfter = [...this.host.selection]
      newest.pageAfter = this.host.pageKey
      // a step without any effect is removed, for example if it created a layer and deleted it again: undoing it would
      // seem to do nothing
      if (!merged.size || (open.actor && hasNoEffect(merged))) history.pop()
      removeOldSteps(history)
    } else {
      history.push({
        label: open.write.label,
        at: Math.max(Date.now(), (history.at(-1)?.at ?? 0) + 1),
        actor: open.actor,
        page: open.page,
        pageAfter: this.host.pageKey,
        selBefore: open.selBefore,
        selAfter: [...this.host.selection],
        run: open.run,
        ...(open.goesOn && { goesOn: true }),
        edits,
      })
      removeOldSteps(history)
    }
    // after a step of the user, undone steps can't be redone any more, but an agent's step doesn't prevent that
    const isByAgent = open.history === 0 && open.actor !== 0
    if (!isByAgent) {
      this.#redoHistories.delete(open.history)
      if (open.history === 0) this.#canContinueSeries = true
    }
    if (open.history === 0) this.host.historyChanged()
  }

  #list(histories: Map<number, Step[]>, history: number): Step[] {
    let list = histories.get(history)
    if (!list) histories.set(history, (list = []))
    return list
  }

  // ---------------------------------------------------------------- the page's own steps

  txnBegin(label: string): Status {
    if (this.#open) return E_BUSY
    this.begin('step', label)
    return OK
  }

  /**
   * Begins a write that can continue a series of steps with the same label, such as typing. `mergeIntoLast`: the write
   * is merged into the last step. `undoWithLast` alone: the write becomes a separate step, but is undone together with
   * the last one.
   */
  txnBeginRun(label: string, mergeIntoLast: boolean, undoWithLast = mergeIntoLast): Status {
    if (this.#open) return E_BUSY
    const newest = this.#undoHistories.get(0)?.at(-1)
    const isRun = undoWithLast && this.#canContinueSeries && newest?.run && newest.label === label
    this.begin('run', label, {
      joins: isRun && mergeIntoLast ? newest : null,
      run: true,
      goesOn: !!isRun && !mergeIntoLast,
    })
    return OK
  }

  /** Begins a write that is merged into the user's last step. */
  txnBeginAmend(label: string): Status {
    if (this.#open) return E_BUSY
    const newest = this.#undoHistories.get(0)?.at(-1)
    if (!newest || this.#redoHistories.get(0)?.length) return E_INVALID
    this.begin('step', label, { joins: newest })
    return OK
  }

  txnCommit(): Status {
    if (this.#open?.kind !== 'step' && this.#open?.kind !== 'run') return E_INVALID
    return this.#commitWithStatus(this.#open)
  }

  #commitWithStatus(open: OpenWrite): Status {
    this.commit()
    return open.refused ? E_INVALID : OK
  }

  txnCancel(): Status {
    if (this.#open?.kind !== 'step' && this.#open?.kind !== 'run') return E_INVALID
    this.cancel()
    return OK
  }

  beginAgentWrite(agentId: number, options: { label: string; merge?: boolean; undoTo: number }): Status {
    if (this.#open) return E_BUSY
    const history = options.undoTo
    const newest = this.#undoHistories.get(history)?.at(-1)
    // an agent's writes can be merged into one step, but in the user's history only if no other step came in between
    const joins = options.merge && newest?.actor === agentId ? newest : null
    this.begin('actor', options.label, { actor: agentId, history, joins })
    return OK
  }

  endAgentWrite(cancel: boolean): Status {
    if (this.#open?.kind !== 'actor') return E_INVALID
    if (!cancel) return this.#commitWithStatus(this.#open)
    this.cancel()
    return OK
  }

  agentUndoState(agentId: number): { canUndo: boolean; canRedo: boolean; overwritten: string[] } {
    const step = this.#undoHistories.get(agentId)?.at(-1)
    const { refs, all } = step
      ? findOverwrittenLayers(this.host.doc, step.edits.unpack())
      : { refs: [], all: true }
    return { canUndo: !!step && !all, canRedo: !!this.#redoHistories.get(agentId)?.length, overwritten: refs }
  }

  clearAgentHistory(agentId: number) {
    if (!agentId) return
    this.#undoHistories.delete(agentId)
    this.#redoHistories.delete(agentId)
  }

  // ---------------------------------------------------------------- undo

  /** Returns the newest undo or redo step that deleted a layer, and can therefore restore it. */
  #findRemovingStep(layerId: string): Step | undefined {
    const newest = [...this.#undoHistories.values(), ...this.#redoHistories.values()].flatMap(
      (steps) => steps.findLast(({ edits }) => edits.whole.get(layerId)?.removed) ?? [],
    )
    return newest.sort((a, b) => b.at - a.at)[0]
  }

  /**
   * Undoes the newest step of a history, or with `isRedo` redoes the step that was undone last. If other users have
   * overwritten everything that the step changed, the step is only removed from the history. The previous step isn't
   * undone instead, because it may concern another part of the file, where the user wouldn't notice the loss.
   */
  undo(historyId = 0, isRedo = false): boolean {
    const steps = this.#list(isRedo ? this.#redoHistories : this.#undoHistories, historyId)
    let step = steps.at(-1)
    if (!this.#undoStep(historyId, isRedo)) return false
    while (steps.length > 0 && (isRedo ? steps.at(-1) : step)?.goesOn) {
      step = steps.at(-1)
      this.#undoStep(historyId, isRedo)
    }
    return true
  }

  #undoStep(history: number, redo: boolean): boolean {
    if (this.#open) return false
    const { doc } = this.host
    const from = this.#list(redo ? this.#redoHistories : this.#undoHistories, history)
    const to = this.#list(redo ? this.#undoHistories : this.#redoHistories, history)
    const step = from.pop()
    if (step) {
      const trace = new IndexedChangeLog()
      doc.setChangeLog(trace)
      let undone: ReturnType<Steps['revertStep']>
      try {
        const revert = () =>
          this.revertStep(
            step,
            trace,
            from,
            history === 0 ? this.changedByOthers : undefined,
            redo ? undefined : step.at,
          )
        undone = doc.animation ? doc.animation.withoutAnimation(revert) : revert()
      } catch (error) {
        revertChangeLog(doc, trace)
        from.push(step)
        throw error
      }
      doc.setChangeLog(null)
      const { made, left, change } = undone
      if (left.length > 0) this.#reportOverwrittenValues(left, history)
      if (!change) {
        if (history === 0) this.host.historyChanged()
        return true
      }
      const { edits, message, refs } = change
      savePositionsToEarlierSteps(doc, made, trace, from)
      to.push({ ...step, edits, run: false })
      if (history === 0) {
        this.#canContinueSeries = false
        if (redo) this.host.showPageAndSelect(step.pageAfter, step.selAfter)
        else this.host.showPageAndSelect(step.page, step.selBefore)
      }
      this.host.reportCommittedStep({
        kind: redo ? 'REDO' : 'UNDO',
        label: step.label,
        actor: step.actor,
        message,
        refs,
      })
      if (history === 0) this.host.historyChanged()
      this.tidy()
      return true
    }
    if (history === 0) this.host.historyChanged()
    return false
  }

  /**
   * Notifies other users of values that undo didn't restore, because they have overwritten them. When they undo their
   * own change, the value from before both changes returns.
   */
  #reportOverwrittenValues(overwrittenValues: Overruled[], history: number) {
    const { doc } = this.host
    for (const [other, steps] of this.#undoHistories)
      if (other !== history) skipUndoneValuesOnUndo(doc, steps, overwrittenValues)
    const message = {
      sessionID: doc.sessionID,
      ackID: 0,
      nodeChanges: [],
      blobs: [],
      overruled: overwrittenValues,
    }
    const told: Message = { type: 'NODE_CHANGES', ...message }
    this.host.reportCommittedStep({ kind: 'SYSTEM', label: '', actor: 0, message: told, refs: [] })
  }

  /**
   * Reverts a step, except for values that other users have changed since. In the result, `change` describes what undo
   * changed, or is null if that was nothing.
   * - `earlierSteps`: the steps that can be undone after this one.
   * - `changedByOthers`: ids of layers that other users have changed. Undo doesn't delete them if the step created
   *   them. Without this set, each created layer is compared with its state after the step.
   * - `stepTime`: when the step was made, or undefined for redo.
   */
  private revertStep(
    { edits: kept, skipsOthersMove }: Step,
    trace: IndexedChangeLog,
    earlierSteps: readonly Step[],
    changedByOthers?: ReadonlySet<string>,
    stepTime?: number,
  ) {
    const { doc } = this.host
    const made = kept.unpack()
    const whole = isUnchangedSinceStep(doc, made)
    const sizes = instanceSizesToKeep(doc, made)
    const returned = this.#layersDeletedWithParent.restoreMovedLayers(doc, made)
    revertEdits(doc, made, createdLayersChangedSince(doc, made, changedByOthers), stepTime)
    // other users may have grouped layers of this step, and these groups may be empty now
    if (!whole || skipsOthersMove) removeEmptiedGroups(doc, trace)
    this.host.updateDerivedState()
    if (restoreInstanceSizes(doc, sizes)) this.host.updateDerivedState()
    // If the layers haven't changed since the step, undo has restored the exact old records. Storing layout results
    // would add sizes to these records that came from a variable or a component.
    if (!whole) storeLayoutResults(doc, trace)
    removeUnchanged(trace)
    this.#layersDeletedWithParent.returnToParentOnNextUndo(doc, made, earlierSteps)
    const left = whole || stepTime === undefined ? [] : findValuesOverwrittenSince(doc, made, trace)
    if (!trace.size) return { made, left, change: null }
    markRevertedLayout(doc, made, trace)
    updateEditTimesAfterUndo(doc, trace)
    const edits = convertRestoresToMoves(reuseEncodedMessages(kept, CompactEdits.fromLog(trace)), returned)
    return { made, left, change: { edits, ...createMessage(doc, trace, edits) } }
  }

  /**
   * Returns whether undo and redo are possible, and the labels of their steps. With `allowedFields`, a step counts only
   * if it wrote no other fields.
   */
  undoState(allowedFields: ReadonlySet<string> | null = null): UndoState {
    const newest = (steps: Step[] | undefined) => {
      const step = steps?.at(-1)
      return step && (!allowedFields || step.edits.writesOnly(allowedFields)) ? step : null
    }
    const undo = newest(this.#undoHistories.get(0))
    const redo = newest(this.#redoHistories.get(0))
    return { canUndo: !!undo, canRedo: !!redo, undoLabel: undo?.label ?? '', redoLabel: redo?.label ?? '' }
  }

  get undoAt(): number {
    return this.#undoHistories.get(0)?.at(-1)?.at ?? 0
  }

  /**
   * Runs before another user's change is applied. Keeps the records of layers that the change deletes, if undo may need
   * them.
   */
  prepareForRemoteMessage(message: Message) {
    this.#layersDeletedWithParent.saveLayersBeforeDeletion(
      this.host.doc,
      message,
      this.#undoHistories.values(),
    )
  }

  /** Runs after another user's change was applied. Adapts the undo histories to it. */
  handleRemoteMessage(message: Message) {
    const others = layersWithRedirectedEdits(message)
    const laid = laidOf(message)
    for (const change of message.nodeChanges ?? []) {
      const key = change.guid && guidKey(change.guid)
      if (key && changesMoreThanPosition(change, laid.get(key)?.fields) && !others.has(key))
        this.changedByOthers.add(key)
    }
    const { remoteOriginMoves, remotelyMovedLayers } = this.host.doc
    const newest = Math.max(0, ...[...this.#undoHistories.values()].map((steps) => steps.at(-1)?.at ?? 0))
    for (const { guid, parentIndex } of message.nodeChanges ?? [])
      if (guid && parentIndex) remotelyMovedLayers.set(guidKey(guid), newest)
    for (const [key, { fit }] of laid)
      if (fit)
        remoteOriginMoves.set(key, [...(remoteOriginMoves.get(key) ?? []).slice(-MAX_ORIGIN_MOVES), fit])
    const removal = (key: string) => this.#findRemovingStep(key)
    skipOthersDeletionsOnUndo(message, removal)
    this.#layersWithDeletedParent.processRemoteChange(this.host.doc, message, removal)
    if (message.overruled) this.#processOverruled(message.overruled)
  }

  #processOverruled(overruled: readonly Overruled[]) {
    const { doc } = this.host
    for (const steps of this.#undoHistories.values()) skipUndoneValuesOnUndo(doc, steps, overruled)
    const due = [...new Set([...this.#undoHistories.keys(), ...this.#redoHistories.keys()])].flatMap(
      (history) => {
        const [undo, redo] = [this.#undoHistories.get(history) ?? [], this.#redoHistories.get(history) ?? []]
        return [
          ...restoreOthersValuesOnUndo(doc, undo, redo, overruled),
          ...replaceUndoneValues(doc, redo, overruled),
        ]
      },
    )
    if (due.length === 0) return
    this.run(
      '',
      () => doc.batch(() => due.forEach(([node, fields]) => void doc.setFields(node, fields))),
      'system',
    )
  }

  forget() {
    this.#open = null
    this.#undoHistories.clear()
    this.#redoHistories.clear()
    this.#canContinueSeries = false
    this.changedByOthers.clear()
    this.#layersWithDeletedParent.clear()
    this.#layersDeletedWithParent.clear()
  }

  /** Returns the user's undo steps, or with `isRedo` the undone ones. The newest is last. */
  history(isRedo = false): readonly Step[] {
    return (isRedo ? this.#redoHistories : this.#undoHistories).get(0) ?? []
  }

  restoreHistory(undoSteps: Step[], redoSteps: Step[], changedByOthers: readonly string[] = []) {
    this.#undoHistories.set(0, undoSteps)
    this.#redoHistories.set(0, redoSteps)
    this.#canContinueSeries = false
    for (const key of changedByOthers) this.changedByOthers.add(key)
    this.host.historyChanged()
  }
}

/**
 * Other users' changes can move the origin of a group. For each group, undo takes this many of the latest moves into
 * account.
 */
const MAX_ORIGIN_MOVES = 50

/**
 * Marks changes of an undo that only revert layout results, so that they don't count as changes by the user. If the
 * undone step moved the origin of a group, also records that undo has moved it back.
 */
function markRevertedLayout(doc: Doc, undoneEdits: Edits, undoLog: IndexedChangeLog) {
  for (const [key, { shift, laid }] of undoneEdits) {
    const node = (shift || laid) && doc.node(key)
    const notes = node && undoLog.get(node)
    if (!notes) continue
    notes.laid ??= laid
    if (!shift) continue
    const { x, y } = notes.shift ?? { x: 0, y: 0 }
    notes.shift = { x: x - shift.x, y: y - shift.y }
    notes.put = node.nodes.flatMap((child) => (undoLog.has(child) ? [] : child.key))
  }
}

const MOVE_FIELDS: ReadonlySet<string> = new Set(['guid', 'parentIndex', 'transform', 'editInfo'])

/**
 * Whether a change does more to a layer than to move it. `layoutFields` are fields that only layout changed, and don't
 * count. This must be fast, since a message can change thousands of layers.
 */
function changesMoreThanPosition(change: NodeChange, layoutFields?: readonly string[]): boolean {
  for (const field in change) if (!MOVE_FIELDS.has(field) && !layoutFields?.includes(field)) return true
  return false
}

/** Closes a change log and reverts everything in it. */
function revertChangeLog(doc: Doc, changeLog: IndexedChangeLog) {
  const edits = changeLog.size ? editsFromLog(changeLog) : null
  doc.setChangeLog(null)
  if (edits) revertEdits(doc, edits)
}

/**
 * Maximum number of changed nodes for which `PlainChange` is used. The messages of larger steps may have to be split,
 * which it doesn't support.
 */
const MAX_PLAIN_CHANGE_NODES = 50_000

function createMessage(
  doc: Doc,
  changeLog: IndexedChangeLog,
  edits: CompactEdits,
): Pick<CommittedStep, 'message' | 'refs'> {
  const ackID = reparentsInPlace(changeLog) ? MOVES_NOTHING_ON_PAGE : 0
  const laid = describeLayoutChanges(changeLog)
  if (!edits.plain || changeLog.size > MAX_PLAIN_CHANGE_NODES) {
    const { message, refs } = createChangeMessage(doc, changeLog)
    const itemChanges = [...(message.itemChanges ?? []), ...laid]
    return { message: { ...message, ackID, ...(itemChanges.length > 0 && { itemChanges }) }, refs }
  }
  const refs = new Array<string>(changeLog.size)
  let at = 0
  changeLog.forEach((_, { key }) => {
    refs[at++] = key
  })
  return { message: new PlainChange(doc.sessionID, edits, changeLog.size, ackID, laid), refs }
}

/**
 * Removes the oldest steps of a history if there are too many or if they use too much memory. The newest one always
 * stays.
 */
function removeOldSteps(history: Step[]) {
  let kept = 0
  for (let bytes = 0; kept < history.length && kept < MAX_STEPS; kept++) {
    bytes += history[history.length - 1 - kept]!.edits.bytes
    if (kept && bytes > MAX_HISTORY_BYTES) break
  }
  history.splice(0, history.length - kept)
}

// ---------------------------------------------------------------- when a design was last edited

/**
 * Fields whose changes don't count as edits of a design. If setting a design's status counted, the design would
 * immediately be marked as changed since its status was set.
 */
const FIELDS_WITHOUT_EDIT_TIME = new Set([
  'pluginData',
  'pluginRelaunchData',
  'sectionStatusInfo',
  'annotations',
  'exportSettings',
  'editInfo',
])

/**
 * Whether none of the changes to a layer counts as an edit. Sizes and positions that only layout changed don't count,
 * as they may result from an earlier change elsewhere.
 */
function isNoDesignEdit({ before, laid }: NodeChangeLog): boolean {
  for (const field in before) if (!FIELDS_WITHOUT_EDIT_TIME.has(field) && !laid?.includes(field)) return false
  return true
}

/**
 * Returns the designs (top-level frames, components and others) that contain the changed layers. Only those for which
 * `isIncluded` is true are included.
 */
function findChangedDesigns(
  changeLog: IndexedChangeLog,
  isIncluded: (design: DocNode) => boolean,
): Set<DocNode> {
  const designs = new Set<DocNode>()
  changeLog.forEach((notes, node) => {
    if (!notes.created && !notes.removed && isNoDesignEdit(notes)) return
    addContainingDesigns(
      designs,
      notes.removed ? node.doc.node(node.rec.parentIndex?.guid) : node,
      isIncluded,
    )
  })
  return designs
}

/** Adds the designs that contain a layer. The layer can be a design itself. */
function addContainingDesigns(
  designs: Set<DocNode>,
  layer: DocNode | null,
  isIncluded: (design: DocNode) => boolean,
) {
  let up = layer
  // if a design is in the set already, so are the designs that contain it
  for (let depth = 0; up?.parent && depth < MAX_ANCESTORS && !(designs.size && designs.has(up)); depth++) {
    if (canContainDesigns(up.parent.type) && canHaveStatus(up.type) && isIncluded(up)) designs.add(up)
    up = up.parent
  }
}

/**
 * If a step changes more layers than this, the time of the last edit is updated only every `MAX_EDIT_TIME_LAG_SECONDS`
 * seconds.
 */
const MANY_CHANGED_LAYERS = 500
/**
 * After large steps, the stored time of the last edit may be out of date by this many seconds. Users see it rounded to
 * minutes.
 */
const MAX_EDIT_TIME_LAG_SECONDS = 10

/** Sets the time of the last edit to now, for all designs that a step has changed. */
function updateEditTimes(doc: Doc, changeLog: IndexedChangeLog) {
  const now = Math.floor(Date.now() / 1000)
  const lag = changeLog.size > MANY_CHANGED_LAYERS ? MAX_EDIT_TIME_LAG_SECONDS : 1
  const isOld = ({ rec: { editInfo, sectionStatusInfo } }: DocNode) => {
    const edited = editInfo?.lastEditedAt ?? 0
    // a design counts as changed since its status was set only if its last edit is later, so the time must be updated
    if (sectionStatusInfo && edited <= (sectionStatusInfo.lastUpdateUnixTimestamp ?? 0)) return true
    const age = now - edited
    return age < 0 || age >= (sectionStatusInfo ? 1 : lag)
  }
  for (const design of findChangedDesigns(changeLog, isOld)) setEditTime(doc, design, now)
}

/**
 * Updates the time of the last edit after undo. Undo has restored an old time, although it has just changed the design.
 * If the design's status was set after that old time, the design would wrongly count as unchanged since.
 */
function updateEditTimesAfterUndo(doc: Doc, changeLog: IndexedChangeLog) {
  const now = Math.floor(Date.now() / 1000)
  const stamped: DocNode[] = []
  changeLog.forEach(({ before, removed }, node) => {
    if (before.editInfo && !removed) stamped.push(node)
  })
  for (const design of stamped) {
    const { sectionStatusInfo: status, editInfo } = design.rec
    const before = changeLog.get(design)!.before.editInfo!
    if (!status || deepEqual(before, editInfo)) continue
    if ((status.lastUpdateUnixTimestamp ?? 0) > (before.lastEditedAt ?? 0)) setEditTime(doc, design, now)
  }
}

/**
 * Sets the time of the last edit to now, for all designs that contain these layers and have a status. Used for library
 * updates, which change how instances look but not the design's own records.
 */
export function updateEditTimesAround(doc: Doc, layers: Iterable<DocNode>) {
  const designs = new Set<DocNode>()
  for (const layer of layers) addContainingDesigns(designs, layer, ({ rec }) => !!rec.sectionStatusInfo)
  const now = Math.floor(Date.now() / 1000)
  for (const design of designs) setEditTime(doc, design, now)
}

function setEditTime(doc: Doc, design: DocNode, now: number) {
  const { editInfo, sectionStatusInfo } = design.rec
  // the edit must be later than the status, also within the same second and if this device's clock is slow
  const lastEditedAt = Math.max(now, (sectionStatusInfo?.lastUpdateUnixTimestamp ?? -1) + 1)
  if (editInfo?.lastEditedAt === lastEditedAt) return
  const stamped = { ...editInfo, lastEditedAt }
  // users see whether a design has changed since its status was set, so this change must be sent to them
  if (design.rec.sectionStatusInfo) doc.setFields(design, { editInfo: stamped })
  else doc.storeEditTime(design, stamped)
}
