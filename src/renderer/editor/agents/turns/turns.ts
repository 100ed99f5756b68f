import { E_BUSY, E_READONLY, type EngineEvents, OK, type Status } from '../../../../../engine/index.ts'
import { isText } from '../../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../../controller/controller.ts'
import { pageIdOfLayer } from '../presence/page-of-layer.ts'

/**
 * Thrown if an agent wants to change the document while the user is in the middle of an edit. The caller tries again
 * afterwards.
 */
export class EngineBusy extends Error {
  override readonly name = 'EngineBusy'
  constructor() {
    super('The person is changing something on the canvas. Try again.')
  }
}

/**
 * State of a response's changes. `none` means that it changed nothing, and `stale` that others have overwritten
 * everything it changed.
 */
export type TurnState = 'running' | 'none' | 'applied' | 'undone' | 'stale'

/** What one response of an agent has changed in the document. */
export interface TurnRecord {
  readonly id: string
  readonly label: string
  /** The engine's number for the author of a change. The user has 0. */
  readonly actor: number
  /** The page on which the agent works; null until it chooses one. */
  page: string | null
  /** How many undoable changes the response has made to the document. */
  steps: number
  state: TurnState
  /** The changed layers that others have changed again since. */
  overwritten: readonly string[]
}

export interface WriteOptions {
  /** The layers that a change is about. Commands that act on the selection use these layers. */
  refs?: readonly string[]
  page?: string | null
  signal?: AbortSignal
}

type Editor = Pick<EditorController, 'engine' | 'asActor' | 'runBeforeCommit' | 'whenFree'>

const RESPONSE_ENDED = 'This answer is over: nothing more is written.'
const READ_ONLY = 'The file is read-only.'
export const USER_IS_TYPING =
  'Nothing was changed: the user is writing in a text that this would take away. Ask them, or try again later.'

/** One use of an AI feature by the user. It may change the document several times. */
export interface AiAction {
  readonly actor: number
  isBegun: boolean
}

/**
 * Lets agents change the document while the user works in it. All changes of one response are a separate undo step: the
 * user can undo and redo them in the chat without affecting the ordinary undo history.
 */
export class AgentTurns {
  readonly #turns = new Map<string, TurnRecord & { refs: Set<string> }>()
  readonly #endedTurns = new Set<string>()
  readonly #outsideActors = new Map<string, number>()
  readonly #listeners = new Set<(record: TurnRecord) => void>()
  readonly #offs: (() => void)[]
  #nextActor = 1

  constructor(private readonly ed: Editor) {
    const { engine } = ed
    this.#offs = [
      engine.on('DOCUMENT_CHANGED', (event) => {
        if (event.kind !== 'SYSTEM') this.#changed(event)
      }),
      // Changes made by colleagues overwrite those of agents, too.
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

  getOrStartTurn(turnId: string, clientName: string): TurnRecord {
    const known = this.#turns.get(turnId)
    if (known) return known
    const record = {
      id: turnId,
      label: clientName,
      actor: this.#nextActor++,
      page: null,
      steps: 0,
      state: 'running' as const,
      overwritten: [],
      refs: new Set<string>(),
    }
    this.#turns.set(turnId, record)
    return record
  }

  /** Resolves when the user isn't in the middle of an edit, and also when the file was closed. */
  async idle(): Promise<void> {
    await this.ed.whenFree()
  }

  /**
   * Changes the document for an agent. Changes of a chat response, which has a `turnId`, are undone in the chat.
   * Without a `turnId`, they come from an agent outside the application and are steps in the user's undo history.
   */
  write<T>(turnId: string | null, client: string, fn: () => T, options: WriteOptions = {}): T {
    if (options.signal?.aborted || (turnId && this.#endedTurns.has(turnId))) throw new Error(RESPONSE_ENDED)
    const record = turnId ? this.getOrStartTurn(turnId, client) : null
    const actor = record?.actor ?? this.#actorOfOutsideAgent(client)
    const begin = {
      label: record?.label ?? client,
      merge: record !== null,
      undoTo: record ? actor : 0,
    }
    const leavesText = this.#createTypingCheck()
    const result = this.#run(actor, begin, options, () => {
      const made = fn()
      this.ed.runBeforeCommit()
      if (!leavesText()) throw new Error(USER_IS_TYPING)
      return made
    })
    if (record && this.ed.engine.actorInfo(actor).canUndo) record.steps++
    return result
  }

  /**
   * Remembers the text in which the user is typing, if any. Returns a function that checks whether this text still
   * exists on the same page. If an agent had removed it, the user's next characters would be lost.
   */
  #createTypingCheck(): () => boolean {
    const { engine } = this.ed
    const text = engine.textEdit?.ref
    if (!text) return () => true
    const page = pageIdOfLayer(engine, text)
    return () => isText(engine.readNode(text, { fields: [] })?.type) && pageIdOfLayer(engine, text) === page
  }

  newAction = (): AiAction => ({ actor: this.#nextActor++, isBegun: false })

  /**
   * Changes the document for an AI feature that the user has started. All changes of one `action` are a single step in
   * the user's undo history, unless something else was changed between them.
   */
  writeAction<T>(
    label: string,
    fn: () => T,
    refs: readonly string[] = [],
    action: AiAction = this.newAction(),
  ): T {
    const result = this.#run(action.actor, { label, merge: action.isBegun, undoTo: 0 }, { refs }, fn)
    action.isBegun = true
    return result
  }

  /**
   * Removes the unfinished changes of an AI feature, because the user has continued to work. This isn't an undo step.
   * When the user next undoes something, that is their own change, and the AI's changes don't come back.
   */
  discardAction(label: string, fn: () => void, { actor } = this.newAction()): void {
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
    if (status !== OK) throw new Error(status === E_READONLY ? READ_ONLY : describeRefusal(status))
    let isDone = false
    let ended: Status = OK
    let result: T
    try {
      result = this.ed.asActor(fn)
      isDone = true
    } finally {
      ended = engine.actorEnd(!isDone)
    }
    // If the engine can't complete the change, it has undone all of it.
    if (ended !== OK) throw new Error(describeRefusal(ended))
    return result
  }

  #actorOfOutsideAgent(client: string): number {
    const known = this.#outsideActors.get(client) ?? this.#nextActor++
    this.#outsideActors.set(client, known)
    return known
  }

  // ---------------------------------------------------------------- after a response

  /** Ends a response. It can't change the document anymore. */
  finishTurn(turnId: string): TurnRecord | undefined {
    this.#endedTurns.add(turnId)
    const record = this.#turns.get(turnId)
    if (record?.state !== 'running') return record
    const { canUndo, canRedo, overwritten } = this.ed.engine.actorInfo(record.actor)
    record.overwritten = overwritten
    record.state = record.steps === 0 && !canUndo && !canRedo ? 'none' : this.#stateOf(record)
    this.#notify(record)
    return record
  }

  /** Undoes the changes of a response. Returns the engine's status, or false if there is nothing to undo. */
  undo = (turnId: string): Status | false => this.#move(turnId, 'applied', false)
  redo = (turnId: string): Status | false => this.#move(turnId, 'undone', true)

  #move(turnId: string, from: TurnState, redo: boolean): Status | false {
    const record = this.#turns.get(turnId)
    if (record?.state !== from) return false
    const status = this.ed.engine.actorUndo(record.actor, redo)
    if (status === OK) this.#refreshState(record)
    return status
  }

  /** Deletes the record of a response whose chat was deleted. Its changes can then no longer be undone. */
  forgetTurn(turnId: string): void {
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

  /**
   * Updates the responses whose layers were changed. The others are skipped, because checking a response with thousands
   * of layers takes time.
   */
  #changed({ actor = 0, refs }: Pick<EngineEvents['DOCUMENT_CHANGED'], 'actor' | 'refs'>) {
    for (const record of this.#turns.values()) {
      if (record.actor === actor) for (const ref of refs) record.refs.add(ref)
      else if (refs.some((ref) => record.refs.has(ref))) this.#refreshState(record)
    }
  }

  #refreshState(record: TurnRecord) {
    const { overwritten } = this.ed.engine.actorInfo(record.actor)
    const isOpen = record.state === 'running' || record.state === 'none'
    const state = isOpen ? record.state : this.#stateOf(record)
    if (state === record.state && overwritten.length === record.overwritten.length) return
    record.state = state
    record.overwritten = overwritten
    if (state !== 'running') this.#notify(record)
  }

  #notify(record: TurnRecord) {
    for (const listener of [...this.#listeners]) listener(record)
  }
}

const describeRefusal = (status: Status) => `The engine refused the write (status ${status}).`
