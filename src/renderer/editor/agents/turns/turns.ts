import { E_BUSY, E_READONLY, type EngineEvents, OK, type Status } from '../../../../../engine/index.ts'
import { isText } from '../../../../shared/document/kinds.ts'
import type { EditorController } from '../../controller/controller.ts'
import { pageOfLayer } from '../presence/bounds.ts'

/** The person's hand is at work: whoever writes tries again when it is done. */
export class EngineBusy extends Error {
  override readonly name = 'EngineBusy'
  constructor() {
    super('The person is changing something on the canvas. Try again.')
  }
}

/** `running`: the answer still comes. `none`: it changed nothing. `stale`: others have changed all that it did. */
export type TurnState = 'running' | 'none' | 'applied' | 'undone' | 'stale'

/** What one answer of an agent did to the document. */
export interface TurnRecord {
  readonly id: string
  readonly label: string
  /** The engine's number of whoever writes; the person has 0. */
  readonly actor: number
  /** Where it works; null until it chose a page. */
  page: string | null
  /** How many of its writes left something to undo. */
  steps: number
  state: TurnState
  /** Its layers that others changed since. */
  overwritten: readonly string[]
}

export interface WriteOptions {
  /** The layers that it is about: selection-bound commands act on them. */
  refs?: readonly string[]
  page?: string | null
  signal?: AbortSignal
}

type Editor = Pick<EditorController, 'engine' | 'asActor' | 'runBeforeCommit' | 'whenFree'>

const OVER = 'This answer is over: nothing more is written.'
const READ_ONLY = 'The file is read-only.'
export const WRITING =
  'Nothing was changed: the user is writing in a text that this would take away. Ask them, or try again later.'

/** One thing that the person asked of an AI, which may write several times. */
export interface Action {
  readonly actor: number
  isBegun: boolean
}

/**
 * Agents write while the person works on. All that one answer changes is a step of its own, which the chat takes back
 * and brings again without touching the person's history.
 */
export class AgentTurns {
  readonly #turns = new Map<string, TurnRecord & { refs: Set<string> }>()
  readonly #over = new Set<string>()
  readonly #outside = new Map<string, number>()
  readonly #listeners = new Set<(record: TurnRecord) => void>()
  readonly #offs: (() => void)[]
  #next = 1

  constructor(private readonly ed: Editor) {
    const { engine } = ed
    this.#offs = [
      engine.on('DOCUMENT_CHANGED', (event) => {
        if (event.kind !== 'SYSTEM') this.#changed(event)
      }),
      // colleagues' work is somebody's work too
      engine.on('PEER_CHANGED', (event) => this.#changed({ ...event, actor: 0 })),
    ]
  }

  dispose(): void {
    for (const off of this.#offs.splice(0)) off()
    this.#listeners.clear()
  }

  onChange(listener: (record: TurnRecord) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  get = (turnId: string): TurnRecord | undefined => this.#turns.get(turnId)

  start(turnId: string, client: string): TurnRecord {
    const known = this.#turns.get(turnId)
    if (known) return known
    const record = {
      id: turnId,
      label: client,
      actor: this.#next++,
      page: null,
      steps: 0,
      state: 'running' as const,
      overwritten: [],
      refs: new Set<string>(),
    }
    this.#turns.set(turnId, record)
    return record
  }

  /** When nobody's hand is at work; also when the file was closed. */
  async idle(): Promise<void> {
    await this.ed.whenFree()
  }

  /** One write of an answer or, without a turn, of somebody's own agent: its steps join the person's history. */
  write<T>(turnId: string | null, client: string, fn: () => T, options: WriteOptions = {}): T {
    if (options.signal?.aborted || (turnId && this.#over.has(turnId))) throw new Error(OVER)
    const record = turnId ? this.start(turnId, client) : null
    const actor = record?.actor ?? this.#outsideActor(client)
    const begin = {
      label: record?.label ?? client,
      merge: record !== null,
      undoTo: record ? actor : 0,
    }
    const leavesText = this.#besideWriting()
    const result = this.#run(actor, begin, options, () => {
      const made = fn()
      this.ed.runBeforeCommit()
      if (!leavesText()) throw new Error(WRITING)
      return made
    })
    if (record && this.ed.engine.actorInfo(actor).canUndo) record.steps++
    return result
  }

  /** Whether the text that the person writes in just now is still at its place: else what they type next is lost. */
  #besideWriting(): () => boolean {
    const { engine } = this.ed
    const text = engine.textEdit?.ref
    if (!text) return () => true
    const page = pageOfLayer(engine, text)
    return () => isText(engine.readNode(text, { fields: [] })?.type) && pageOfLayer(engine, text) === page
  }

  newAction = (): Action => ({ actor: this.#next++, isBegun: false })

  /**
   * One step of the person's own history, for what they asked of an AI. All that an action writes is one step, as long
   * as nothing else is done in between, by the person or for them.
   */
  writeAction<T>(
    label: string,
    fn: () => T,
    refs: readonly string[] = [],
    action: Action = this.newAction(),
  ): T {
    const result = this.#run(action.actor, { label, merge: action.isBegun, undoTo: 0 }, { refs }, fn)
    action.isBegun = true
    return result
  }

  /**
   * Takes back what an AI had begun when the person went on working. It is no step: their own stays the newest, and an
   * undo of it brings none of the AI's words back.
   */
  putBack(label: string, fn: () => void, { actor } = this.newAction()): void {
    this.#run(actor, { label, merge: false, undoTo: actor }, {}, fn)
    this.ed.engine.actorForget(actor)
  }

  #run<T>(
    actor: number,
    begin: { label: string; merge: boolean; undoTo: number },
    { refs = [], page = null }: WriteOptions,
    fn: () => T,
  ): T {
    const { engine } = this.ed
    const status = engine.actorBegin(actor, {
      ...begin,
      refs: [...refs],
      page: refs.length > 0 ? null : page,
    })
    if (status === E_BUSY) throw new EngineBusy()
    if (status !== OK) throw new Error(status === E_READONLY ? READ_ONLY : refused(status))
    let isDone = false
    let ended: Status = OK
    let result: T
    try {
      result = this.ed.asActor(fn)
      isDone = true
    } finally {
      ended = engine.actorEnd(!isDone)
    }
    // what can't be brought to its end is taken back whole
    if (ended !== OK) throw new Error(refused(ended))
    return result
  }

  #outsideActor(client: string): number {
    const known = this.#outside.get(client) ?? this.#next++
    this.#outside.set(client, known)
    return known
  }

  // ---------------------------------------------------------------- after the answer

  /** The answer is over: it can write no more. */
  finish(turnId: string): TurnRecord | undefined {
    this.#over.add(turnId)
    const record = this.#turns.get(turnId)
    if (record?.state !== 'running') return record
    const { canUndo, canRedo, overwritten } = this.ed.engine.actorInfo(record.actor)
    record.overwritten = overwritten
    record.state = record.steps === 0 && !canUndo && !canRedo ? 'none' : this.#stateOf(record)
    this.#tell(record)
    return record
  }

  /** The engine's status; false when there is nothing to take back. */
  undo = (turnId: string): Status | false => this.#move(turnId, 'applied', false)
  redo = (turnId: string): Status | false => this.#move(turnId, 'undone', true)

  #move(turnId: string, from: TurnState, redo: boolean): Status | false {
    const record = this.#turns.get(turnId)
    if (record?.state !== from) return false
    const status = this.ed.engine.actorUndo(record.actor, redo)
    if (status === OK) this.#refresh(record)
    return status
  }

  /** Its chat is gone: nobody takes the changes back any more. */
  forget(turnId: string): void {
    const record = this.#turns.get(turnId)
    if (!record || record.state === 'running') return
    this.#turns.delete(turnId)
    this.ed.engine.actorForget(record.actor)
  }

  #stateOf({ actor, state }: TurnRecord): TurnState {
    const { canUndo, canRedo } = this.ed.engine.actorInfo(actor)
    if (canRedo && !canUndo) return 'undone'
    if (canUndo) return 'applied'
    return state === 'none' ? 'none' : 'stale'
  }

  /** Only the turns that the change is about are looked at: one with thousands of layers takes its time. */
  #changed({ actor = 0, refs }: Pick<EngineEvents['DOCUMENT_CHANGED'], 'actor' | 'refs'>) {
    for (const record of this.#turns.values()) {
      if (record.actor === actor) for (const ref of refs) record.refs.add(ref)
      else if (refs.some((ref) => record.refs.has(ref))) this.#refresh(record)
    }
  }

  #refresh(record: TurnRecord) {
    const { overwritten } = this.ed.engine.actorInfo(record.actor)
    const isOpen = record.state === 'running' || record.state === 'none'
    const state = isOpen ? record.state : this.#stateOf(record)
    if (state === record.state && overwritten.length === record.overwritten.length) return
    record.state = state
    record.overwritten = overwritten
    if (state !== 'running') this.#tell(record)
  }

  #tell(record: TurnRecord) {
    for (const listener of [...this.#listeners]) listener(record)
  }
}

const refused = (status: Status) => `The engine refused the write (status ${status}).`
