import { handedOn, laidIn as laidOf, STILL, sameValue } from '../../src/shared/document/index.ts'
import { holdsDesigns, takesStatus } from '../../src/shared/document/kinds.ts'
import { guidKey, type Message, type NodeChange, type Overruled } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { Removed } from '../doc/message.ts'
import { type DocNode, MAX_DEPTH, MOST_NESTED } from '../doc/node.ts'
import { Replaced, Trace } from '../doc/trace.ts'
import { E_BUSY, E_INVALID, OK, type Refusal, type Status, type UndoState } from '../engine.ts'
import { hooks, type NodeTrace } from '../hooks.ts'
import { changeMessage, type Edits, editsOf, trimTrace } from './change.ts'
import { keepFreed } from './freed.ts'
import { mergeEdits } from './joined.ts'
import { KeptEdits } from './kept.ts'
import { laidIn, movesNothing, storeLayout } from './laid.ts'
import { Homeless, leaveRemoved } from './left-to-them.ts'
import { nestsDeeper } from './nesting.ts'
import { keepOverruled, leaveTakenBack, passTakenBack, writtenOver } from './overruled.ts'
import { letPathsGo } from './passing.ts'
import { PlainChange } from './plain.ts'
import { leavesStill } from './still.ts'
import { turnedRound } from './stored.ts'
import { asMoved, TakenAlong } from './taken-along.ts'
import {
  changesNothing,
  dropEmptied,
  editedSince,
  keepSizesOfOthers,
  overwritten,
  revert,
  sizesOfOthers,
  standsWhole,
} from './undo.ts'
import { Write } from './write.ts'

/** One entry of a history. */
export interface Step {
  label: string
  at: number
  actor: number
  /** The page on show before and after it. */
  page: string | null
  pageAfter: string | null
  selBefore: string[]
  selAfter: string[]
  /** A run that a later one of the same name may continue. */
  run?: boolean
  /** It belongs to the run before it, and others wrote in between: both are undone together. */
  goesOn?: boolean
  edits: KeptEdits
}

export interface Commit {
  kind: 'USER' | 'SYSTEM' | 'UNDO' | 'REDO'
  label: string
  actor: number
  message: Message | PlainChange
  /** The ids of the message's changes. */
  refs: string[]
}

/** What the steps need of the engine around them. */
export interface StepsHost {
  readonly doc: Doc
  readonly selection: readonly string[]
  readonly pageKey: string | null
  readonly viewsOnly: boolean
  settle(): void
  layOutSelection(): void
  restoreSelection(page: string | null, refs: readonly string[]): void
  committed(commit: Commit): void
  /** Says so to whoever runs the step, or to the person whose hand did it. */
  refused(refusal: Refusal, toPerson: boolean): void
  historyChanged(): void
}

type OpenKind = 'call' | 'step' | 'run' | 'actor' | 'gesture' | 'system' | 'play'

interface Open {
  kind: OpenKind
  write: Write
  trace: Trace
  actor: number
  /** Whose undo takes the step. */
  history: number
  page: string | null
  selBefore: string[]
  /** The step that this one continues. */
  joins: Step | null
  run: boolean
  goesOn: boolean
  refused?: true
  preview?: () => void
}

const MAX_STEPS = 500
const MAX_STEP_BYTES = 64 << 20

/** The open write (one at most) and everybody's undo and redo. History 0 is the user's. */
export class Steps {
  #open: Open | null = null
  #undo = new Map<number, Step[]>()
  #redo = new Map<number, Step[]>()
  /** How many nodes the newest step changed: the next is often like it. */
  #usual = 0
  /** Nothing was undone since the newest user step. */
  #fresh = false
  /** The layers that colleagues did more to than move them: a person's own undo leaves those to them. */
  readonly theirs = new Set<string>()
  readonly #homeless = new Homeless()
  readonly #takenAlong = new TakenAlong()
  /**
   * The layers that undo or redo brings back. Colleagues may have worked on them without a connection, before they knew
   * that they were removed.
   */
  readonly removed: Removed = {
    read: (guid) => this.#removal(guidKey(guid))?.edits.whole.get(guidKey(guid))?.removed,
    write: (guid, { parentIndex, transform, ...fields }, isFitted) => {
      const step = this.#removal(guidKey(guid))
      // it comes back to where it was, and so do the places in a group that count from there
      const isKept = parentIndex || !transform || (isFitted && step?.edits.takesOutOf(guid))
      const place = isKept ? {} : { transform }
      if (step) step.edits = step.edits.withRemoved(guidKey(guid), { ...fields, ...place })
    },
  }

  constructor(readonly host: StepsHost) {}

  get open(): OpenKind | null {
    return this.#open?.kind ?? null
  }
  /** The hand is at work: whatever interrupts it ends its step. */
  get inHand(): boolean {
    return this.#open?.kind === 'gesture' && !this.#open.preview
  }
  /** What closes the preview that holds the open step. */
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
    kind: OpenKind,
    label: string,
    { actor = 0, history = 0, joins = null as Step | null, run = false, goesOn = false } = {},
  ): Write {
    const { doc } = this.host
    // gestures and commands go by where the layers lie
    this.host.layOutSelection()
    const write = new Write(doc, label)
    doc.latest.write = write
    const trace = new Trace(false, this.#usual)
    trace.isWrite = true
    doc.note(trace)
    const { selection, pageKey } = this.host
    const selBefore = [...selection]
    this.#open = { kind, write, trace, actor, history, page: pageKey, selBefore, joins, run, goesOn }
    // some go by the document itself from here on
    if (doc.pose?.shows) this.host.settle()
    return write
  }

  /** Runs `fn` inside what is open, or as a write of its own. What it throws takes back what it wrote. */
  run<T>(label: string, fn: (write: Write) => T, kind: OpenKind = 'call'): T {
    const { pose } = this.host.doc
    return pose ? pose.inCall(() => this.#run(label, fn, kind)) : this.#run(label, fn, kind)
  }

  #run<T>(label: string, fn: (write: Write) => T, kind: OpenKind): T {
    if (this.#open) return this.#inside(this.#open.write, fn)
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

  #inside<T>(write: Write, fn: (write: Write) => T): T {
    const { doc, pageKey, selection } = this.host
    const outer = doc.replaced
    const replaced = outer ?? new Replaced()
    const from = replaced.guids.length
    const { label, extras } = write
    doc.replaced = replaced
    try {
      return fn(write)
    } catch (error) {
      doc.replaced = null
      // it may have ended the write itself
      if (this.write !== write) throw error
      doc.batch(() => {
        const records = replaced.records.splice(from).reverse()
        for (const [i, guid] of replaced.guids.splice(from).reverse().entries())
          if (records[i]) doc.put(records[i])
          else doc.drop(doc.node(guid)!)
      })
      write.label = label
      write.cancelled(extras)
      if (this.open !== 'system') this.host.restoreSelection(pageKey, selection)
      throw error
    } finally {
      doc.replaced = outer
    }
  }

  /** False when there was nothing to commit. A step that can't be brought to its end is taken back. */
  commit(): boolean {
    const open = this.#open
    if (!open) return false
    if (open.kind !== 'system' && this.host.viewsOnly) {
      this.cancel()
      open.refused = true
      return false
    }
    if (open.kind !== 'system' && nestsDeeper(open.trace)) {
      this.cancel()
      open.refused = true
      this.host.refused({ code: 'too-deep', n: MOST_NESTED }, open.kind !== 'call')
      return false
    }
    let commit: Commit | null
    try {
      const { pose } = this.host.doc
      commit = pose ? pose.atRest(() => this.#finish(open)) : this.#finish(open)
    } catch (error) {
      this.cancel()
      throw error
    }
    if (!commit) return false
    this.host.committed(commit)
    this.tidy()
    return true
  }

  #finish(open: Open): Commit | null {
    const { doc } = this.host
    if (open.kind !== 'system') hooks.moved(open.write, open.trace)
    this.host.settle()
    if (open.kind !== 'system' && hooks.widened(open.write, open.trace)) this.host.settle()
    storeLayout(doc, open.trace)
    trimTrace(open.trace)
    this.#usual = open.trace.size
    if (!open.trace.size) {
      this.#close()
      return null
    }
    if (open.kind !== 'system' && movesNothing(doc, open.trace)) {
      this.#open = null
      takeBack(doc, open.trace)
      return null
    }
    stampEdited(doc, open.trace)
    const edits = KeptEdits.of(open.trace)
    const { message, refs } = messageOf(doc, open.trace, edits)
    this.#close()
    if (open.kind !== 'system') this.#remember(open, edits)
    const kind = open.kind === 'system' ? 'SYSTEM' : 'USER'
    return { kind, label: open.write.label, actor: open.actor, message, refs }
  }

  /**
   * What a running prototype does to its own copy of the document: nobody hears of it, and no history has it. Answers
   * what `takeBack` needs; null while somebody else writes. `resizes`: it gives containers other sizes, and what lies in
   * them has to be written down with those; everything else that layout does is worked out anew anyway.
   */
  play(fn: (write: Write) => void, resizes = false): Edits | null {
    if (this.#open) return null
    const write = this.begin('play', '')
    const { trace } = this.#open!
    try {
      fn(write)
      return this.#played(trace, resizes)
    } catch (error) {
      this.cancel()
      throw error
    }
  }

  /** Takes back what still stands of it; the answer brings that forth again. */
  takeBack(edits: Edits, resizes = false): Edits {
    const { doc } = this.host
    const trace = new Trace()
    doc.note(trace)
    const whole = standsWhole(doc, edits)
    revert(doc, edits)
    return this.#played(trace, resizes && !whole)
  }

  #played(trace: Trace, stores: boolean): Edits {
    const { doc } = this.host
    this.host.settle()
    if (stores || hooks.resizes(doc)) storeLayout(doc, trace)
    trimTrace(trace)
    const edits = editsOf(trace)
    this.#close()
    return edits
  }

  /** Puts everything back as it was when the write was opened, the selection too. */
  cancel() {
    const open = this.#open
    if (!open) return
    // whatever happens here, the next step is another one
    this.#open = null
    takeBack(this.host.doc, open.trace)
    open.write.cancelled()
    if (open.kind !== 'system' && open.kind !== 'play') this.host.restoreSelection(open.page, open.selBefore)
    this.tidy()
  }

  /** Lets the shapes of paths go that nobody can come back to, now and then. */
  tidy() {
    letPathsGo(this.host.doc, [...this.#undo.values(), ...this.#redo.values()])
  }

  #close() {
    this.host.doc.note(null)
    this.#open = null
  }

  #remember(open: Open, edits: KeptEdits) {
    const history = this.#list(this.#undo, open.history)
    const newest = history.at(-1)
    if (open.joins && newest === open.joins) {
      // an answer has a history of its own, in which others' writes don't end its step
      const isAnswer = open.history !== 0
      const merged = mergeEdits(this.host.doc, newest.edits.unpack(), edits.unpack(), isAnswer)
      newest.edits = new KeptEdits(merged)
      newest.selAfter = [...this.host.selection]
      newest.pageAfter = this.host.pageKey
      // it made a layer and took it away again, or an answer was put back: an undo of that would seem to do nothing
      if (!merged.size || (open.actor && changesNothing(merged))) history.pop()
      shorten(history)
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
      shorten(history)
    }
    // what was undone comes back also after an agent wrote: that is nobody's decision against it
    const isByAgent = open.history === 0 && open.actor !== 0
    if (!isByAgent) {
      this.#redo.delete(open.history)
      if (open.history === 0) this.#fresh = true
    }
    if (open.history === 0) this.host.historyChanged()
  }

  #list(map: Map<number, Step[]>, history: number): Step[] {
    let list = map.get(history)
    if (!list) map.set(history, (list = []))
    return list
  }

  // ---------------------------------------------------------------- the page's own steps

  txnBegin(label: string): Status {
    if (this.#open) return E_BUSY
    this.begin('step', label)
    return OK
  }

  /** One that `goesOn` is a step of its own, but is undone with the one before. */
  txnBeginRun(label: string, join: boolean, goesOn = join): Status {
    if (this.#open) return E_BUSY
    const newest = this.#undo.get(0)?.at(-1)
    const isRun = goesOn && this.#fresh && newest?.run && newest.label === label
    this.begin('run', label, { joins: isRun && join ? newest : null, run: true, goesOn: !!isRun && !join })
    return OK
  }

  txnBeginAmend(label: string): Status {
    if (this.#open) return E_BUSY
    const newest = this.#undo.get(0)?.at(-1)
    if (!newest || this.#redo.get(0)?.length) return E_INVALID
    this.begin('step', label, { joins: newest })
    return OK
  }

  txnCommit(): Status {
    if (this.#open?.kind !== 'step' && this.#open?.kind !== 'run') return E_INVALID
    return this.#commitFor(this.#open)
  }

  #commitFor(open: Open): Status {
    this.commit()
    return open.refused ? E_INVALID : OK
  }

  txnCancel(): Status {
    if (this.#open?.kind !== 'step' && this.#open?.kind !== 'run') return E_INVALID
    this.cancel()
    return OK
  }

  actorBegin(actor: number, options: { label: string; merge?: boolean; undoTo: number }): Status {
    if (this.#open) return E_BUSY
    const history = options.undoTo
    const newest = this.#undo.get(history)?.at(-1)
    // in the user's history only while nobody wrote in between
    const joins = options.merge && newest?.actor === actor ? newest : null
    this.begin('actor', options.label, { actor, history, joins })
    return OK
  }

  actorEnd(cancel: boolean): Status {
    if (this.#open?.kind !== 'actor') return E_INVALID
    if (!cancel) return this.#commitFor(this.#open)
    this.cancel()
    return OK
  }

  actorInfo(actor: number): { canUndo: boolean; canRedo: boolean; overwritten: string[] } {
    const step = this.#undo.get(actor)?.at(-1)
    const { refs, all } = step ? overwritten(this.host.doc, step.edits.unpack()) : { refs: [], all: true }
    return { canUndo: !!step && !all, canRedo: !!this.#redo.get(actor)?.length, overwritten: refs }
  }

  actorForget(actor: number) {
    if (!actor) return
    this.#undo.delete(actor)
    this.#redo.delete(actor)
  }

  // ---------------------------------------------------------------- undo

  /** The newest step that brings a layer back. */
  #removal(key: string): Step | undefined {
    const newest = [...this.#undo.values(), ...this.#redo.values()].flatMap(
      (steps) => steps.findLast(({ edits }) => edits.whole.get(key)?.removed) ?? [],
    )
    return newest.sort((a, b) => b.at - a.at)[0]
  }

  /**
   * Takes the newest step of a history back, or a taken-back one forth. One that others made moot goes, and is all that
   * goes: who undoes it must not lose something older, which may lie anywhere.
   */
  undo(history = 0, redo = false): boolean {
    const steps = this.#list(redo ? this.#redo : this.#undo, history)
    let step = steps.at(-1)
    if (!this.#undoStep(history, redo)) return false
    while (steps.length > 0 && (redo ? steps.at(-1) : step)?.goesOn) {
      step = steps.at(-1)
      this.#undoStep(history, redo)
    }
    return true
  }

  #undoStep(history: number, redo: boolean): boolean {
    if (this.#open) return false
    const { doc } = this.host
    const from = this.#list(redo ? this.#redo : this.#undo, history)
    const to = this.#list(redo ? this.#undo : this.#redo, history)
    const step = from.pop()
    if (step) {
      const trace = new Trace()
      doc.note(trace)
      let undone: ReturnType<Steps['revertStep']>
      try {
        const revert = () =>
          this.revertStep(
            step,
            trace,
            from,
            history === 0 ? this.theirs : undefined,
            redo ? undefined : step.at,
          )
        undone = doc.pose ? doc.pose.atRest(revert) : revert()
      } catch (error) {
        takeBack(doc, trace)
        from.push(step)
        throw error
      }
      doc.note(null)
      const { made, left, change } = undone
      if (left.length > 0) this.#tell(left, history)
      if (!change) {
        if (history === 0) this.host.historyChanged()
        return true
      }
      const { edits, message, refs } = change
      keepFreed(doc, made, trace, from)
      to.push({ ...step, edits, run: false })
      if (history === 0) {
        this.#fresh = false
        if (redo) this.host.restoreSelection(step.pageAfter, step.selAfter)
        else this.host.restoreSelection(step.page, step.selBefore)
      }
      this.host.committed({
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

  /** Values that somebody undoes and others have written over since: those go back to what was before both. */
  #tell(left: Overruled[], history: number) {
    const { doc } = this.host
    for (const [other, steps] of this.#undo) if (other !== history) passTakenBack(doc, steps, left)
    const message = { sessionID: doc.sessionID, ackID: 0, nodeChanges: [], blobs: [], overruled: left }
    const told: Message = { type: 'NODE_CHANGES', ...message }
    this.host.committed({ kind: 'SYSTEM', label: '', actor: 0, message: told, refs: [] })
  }

  /**
   * The change is null when nothing came of it. `next` are the steps that may follow. Layers that the step made stay when
   * others, or in `theirs`, have changed them since.
   */
  private revertStep(
    { edits: kept }: Step,
    trace: Trace,
    next: readonly Step[],
    theirs?: ReadonlySet<string>,
    at?: number,
  ) {
    const { doc } = this.host
    const made = kept.unpack()
    const whole = standsWhole(doc, made)
    const sizes = sizesOfOthers(doc, made)
    const returned = this.#takenAlong.putBack(doc, made)
    revert(doc, made, editedSince(doc, made, theirs), at)
    // others may have grouped what goes, or what was to come back into its group
    if (!whole) dropEmptied(doc, trace)
    this.host.settle()
    if (keepSizesOfOthers(doc, sizes)) this.host.settle()
    // then the records are as they were: a size that followed from a variable or a component wasn't in them
    if (!whole) storeLayout(doc, trace)
    trimTrace(trace)
    this.#takenAlong.handOn(doc, made, next)
    const left = whole || at === undefined ? [] : writtenOver(doc, made, trace)
    if (!trace.size) return { made, left, change: null }
    noteLaidBack(doc, made, trace)
    restampEdited(doc, trace)
    const edits = asMoved(turnedRound(kept, KeptEdits.of(trace)), returned)
    return { made, left, change: { edits, ...messageOf(doc, trace, edits) } }
  }

  /** What undo and redo would do; with `fields` only if they write nothing else. */
  undoState(fields: ReadonlySet<string> | null = null): UndoState {
    const newest = (steps: Step[] | undefined) => {
      const step = steps?.at(-1)
      return step && (!fields || step.edits.isOnly(fields)) ? step : null
    }
    const undo = newest(this.#undo.get(0))
    const redo = newest(this.#redo.get(0))
    return { canUndo: !!undo, canRedo: !!redo, undoLabel: undo?.label ?? '', redoLabel: redo?.label ?? '' }
  }

  get undoAt(): number {
    return this.#undo.get(0)?.at(-1)?.at ?? 0
  }

  /** A colleague's change is about to be applied. */
  meet(message: Message) {
    this.#takenAlong.meet(this.host.doc, message, this.#undo.values())
  }

  /** A colleague's change was applied. */
  met(message: Message) {
    const others = handedOn(message)
    const laid = laidOf(message)
    for (const change of message.nodeChanges ?? []) {
      const key = change.guid && guidKey(change.guid)
      if (key && isWork(change, laid.get(key)?.fields) && !others.has(key)) this.theirs.add(key)
    }
    const { othersFits, othersPlaced } = this.host.doc
    const newest = Math.max(0, ...[...this.#undo.values()].map((steps) => steps.at(-1)?.at ?? 0))
    for (const { guid, parentIndex } of message.nodeChanges ?? [])
      if (guid && parentIndex) othersPlaced.set(guidKey(guid), newest)
    for (const [key, { fit }] of laid)
      if (fit) othersFits.set(key, [...(othersFits.get(key) ?? []).slice(-MOST_FITS), fit])
    const removal = (key: string) => this.#removal(key)
    leaveRemoved(message, removal)
    this.#homeless.met(this.host.doc, message, removal)
    if (message.overruled) this.#keepOverruled(message.overruled)
  }

  #keepOverruled(overruled: readonly Overruled[]) {
    const { doc } = this.host
    for (const steps of this.#undo.values()) passTakenBack(doc, steps, overruled)
    const due = [...new Set([...this.#undo.keys(), ...this.#redo.keys()])].flatMap((history) => {
      const [undo, redo] = [this.#undo.get(history) ?? [], this.#redo.get(history) ?? []]
      return [...keepOverruled(doc, undo, redo, overruled), ...leaveTakenBack(doc, redo, overruled)]
    })
    if (due.length === 0) return
    this.run(
      '',
      () => doc.batch(() => due.forEach(([node, fields]) => void doc.assign(node, fields))),
      'system',
    )
  }

  forget() {
    this.#open = null
    this.#undo.clear()
    this.#redo.clear()
    this.#fresh = false
    this.theirs.clear()
    this.#homeless.clear()
    this.#takenAlong.clear()
  }

  /** The user's steps, oldest first. */
  history(redo = false): readonly Step[] {
    return (redo ? this.#redo : this.#undo).get(0) ?? []
  }

  restoreHistory(undo: Step[], redo: Step[], theirs: readonly string[] = []) {
    this.#undo.set(0, undo)
    this.#redo.set(0, redo)
    this.#fresh = false
    for (const key of theirs) this.theirs.add(key)
    this.host.historyChanged()
  }
}

/** So many of a group's last moves by colleagues are looked through when somebody takes back their own. */
const MOST_FITS = 50

/**
 * What only layout did in a step is nobody's doing when that is undone, either. What fitting had added to the places of
 * groups goes with the step, so it comes again with that.
 */
function noteLaidBack(doc: Doc, made: Edits, undone: Trace) {
  for (const [key, { shift, laid }] of made) {
    const node = (shift || laid) && doc.node(key)
    const notes = node && undone.get(node)
    if (!notes) continue
    notes.laid ??= laid
    if (!shift) continue
    const { x, y } = notes.shift ?? { x: 0, y: 0 }
    notes.shift = { x: x - shift.x, y: y - shift.y }
    notes.put = node.nodes.flatMap((child) => (undone.has(child) ? [] : child.key))
  }
}

const PLACE: ReadonlySet<string> = new Set(['guid', 'parentIndex', 'transform', 'editInfo'])

/**
 * Whether it does more to a layer than move it, or than what only layout did. Asked for each of the thousands that
 * colleagues may bring at once.
 */
function isWork(change: NodeChange, laid?: readonly string[]): boolean {
  for (const field in change) if (!PLACE.has(field) && !laid?.includes(field)) return true
  return false
}

function takeBack(doc: Doc, trace: Trace) {
  const edits = trace.size ? editsOf(trace) : null
  doc.note(null)
  if (edits) revert(doc, edits)
}

/** Larger steps may have to leave in several messages. */
const MOST_PLAIN = 50_000

function messageOf(doc: Doc, trace: Trace, edits: KeptEdits): Pick<Commit, 'message' | 'refs'> {
  const ackID = leavesStill(trace) ? STILL : 0
  const laid = laidIn(trace)
  if (!edits.plain || trace.size > MOST_PLAIN) {
    const { message, refs } = changeMessage(doc, trace)
    const itemChanges = [...(message.itemChanges ?? []), ...laid]
    return { message: { ...message, ackID, ...(itemChanges.length > 0 && { itemChanges }) }, refs }
  }
  const refs = new Array<string>(trace.size)
  let at = 0
  trace.forEach((_, { key }) => {
    refs[at++] = key
  })
  return { message: new PlainChange(doc.sessionID, edits, trace.size, ackID, laid), refs }
}

/** Drops the oldest steps when there are too many or they hold too much; the newest stays however large it is. */
function shorten(history: Step[]) {
  let kept = 0
  for (let bytes = 0; kept < history.length && kept < MAX_STEPS; kept++) {
    bytes += history[history.length - 1 - kept]!.edits.bytes
    if (kept && bytes > MAX_STEP_BYTES) break
  }
  history.splice(0, history.length - kept)
}

// ---------------------------------------------------------------- when a design was last edited

/** Writing these says nothing about the design: a status that stamped would mark its own design as changed. */
const QUIET = new Set([
  'pluginData',
  'pluginRelaunchData',
  'sectionStatusInfo',
  'annotations',
  'exportSettings',
  'editInfo',
])

/** Sizes and places that layout gave follow from what was changed, maybe long ago and elsewhere. */
function isQuiet({ before, laid }: NodeTrace): boolean {
  for (const field in before) if (!QUIET.has(field) && !laid?.includes(field)) return false
  return true
}

/** Those of the designs around what changed that `counts` names. */
function touchedDesigns(trace: Trace, counts: (design: DocNode) => boolean): Set<DocNode> {
  const designs = new Set<DocNode>()
  trace.forEach((notes, node) => {
    if (!notes.created && !notes.removed && isQuiet(notes)) return
    addDesigns(designs, notes.removed ? node.doc.node(node.rec.parentIndex?.guid) : node, counts)
  })
  return designs
}

function addDesigns(designs: Set<DocNode>, layer: DocNode | null, counts: (design: DocNode) => boolean) {
  let up = layer
  // what lies around a known design is known too
  for (let depth = 0; up?.parent && depth < MAX_DEPTH && !(designs.size && designs.has(up)); depth++) {
    if (holdsDesigns(up.parent.type) && takesStatus(up.type) && counts(up)) designs.add(up)
    up = up.parent
  }
}

/** Of layers that are edited by the hundred the time may be so many seconds old: people read it in minutes. */
const LARGE = 500
const LARGE_LAG = 10

function stampEdited(doc: Doc, trace: Trace) {
  const now = Math.floor(Date.now() / 1000)
  const lag = trace.size > LARGE ? LARGE_LAG : 1
  const isOld = ({ rec: { editInfo, sectionStatusInfo } }: DocNode) => {
    const edited = editInfo?.lastEditedAt ?? 0
    // a status tells by the second whether its design changed since, and this is later
    if (sectionStatusInfo && edited <= (sectionStatusInfo.lastUpdateUnixTimestamp ?? 0)) return true
    const age = now - edited
    return age < 0 || age >= (sectionStatusInfo ? 1 : lag)
  }
  for (const design of touchedDesigns(trace, isOld)) stamp(doc, design, now)
}

/** Undo has put old stamps back; a status set since then must see the design as changed now. */
function restampEdited(doc: Doc, trace: Trace) {
  const now = Math.floor(Date.now() / 1000)
  const stamped: DocNode[] = []
  trace.forEach(({ before, removed }, node) => {
    if (before.editInfo && !removed) stamped.push(node)
  })
  for (const design of stamped) {
    const { sectionStatusInfo: status, editInfo } = design.rec
    const before = trace.get(design)!.before.editInfo!
    if (!status || sameValue(before, editInfo)) continue
    if ((status.lastUpdateUnixTimestamp ?? 0) > (before.lastEditedAt ?? 0)) stamp(doc, design, now)
  }
}

/** Marks the designs with a status around layers that look different, though only what they show was changed. */
export function stampAround(doc: Doc, layers: Iterable<DocNode>) {
  const designs = new Set<DocNode>()
  for (const layer of layers) addDesigns(designs, layer, ({ rec }) => !!rec.sectionStatusInfo)
  const now = Math.floor(Date.now() / 1000)
  for (const design of designs) stamp(doc, design, now)
}

function stamp(doc: Doc, design: DocNode, now: number) {
  const { editInfo, sectionStatusInfo } = design.rec
  // in the second in which it got its status, or by a clock behind the one that gave it, an edit still comes later
  const lastEditedAt = Math.max(now, (sectionStatusInfo?.lastUpdateUnixTimestamp ?? -1) + 1)
  if (editInfo?.lastEditedAt === lastEditedAt) return
  const stamped = { ...editInfo, lastEditedAt }
  // a status says whether its design changed since
  if (design.rec.sectionStatusInfo) doc.assign(design, { editInfo: stamped })
  else doc.keepStamp(design, stamped)
}
