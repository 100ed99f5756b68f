/*
 * Connects the engine calls for transactions, agent writes, undo history and commands to the
 * engine's steps and command runner. While a program acts, the engine has a program context with
 * its own page and layers. `beginAside` sets it within an open run and `actorBegin` sets it for an
 * agent write, and the matching end calls clear it. Calls that can't proceed return a status such
 * as `E_BUSY` or `E_READONLY`.
 */
import type { CommandName } from '../commands/command-ids.ts'
import { formatErrorMessage } from '../commands/refusals.ts'
import { commandStateFlags, runCommand } from '../commands/run.ts'
import { pageOf } from '../doc/layer-tree.ts'
import { E_BUSY, E_INVALID, E_READONLY, OK } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { decodeUndoHistory, encodeStepsInAdvance, encodeUndoHistory } from '../steps/saved-history.ts'
import type { CallTable } from './run-call.ts'

/** Runs an animation command without the selection, because these commands name their layers in their arguments. */
const runWithoutSelection = (engine: EngineInstance, name: CommandName, args: Record<string, unknown>) =>
  runCommand(engine, name, { ...args, refs: [] })

/**
 * Returns the page that shows the first of these layers. For a layer inside an instance, that is the instance's page,
 * not the component's.
 */
function pageShowing(engine: EngineInstance, layerIds: readonly string[]): string | null {
  // Ids without a layer are skipped. If none is left, the current page is used.
  const [layer] = engine.layers(layerIds)
  return (layer && pageOf(layer)?.key) ?? engine.pageKey
}

/**
 * Clears the context set within a run and returns the layers selected at that point. In an agent
 * write it does nothing and returns an empty list, because `actorEnd` clears that context.
 */
function endProgramContext(engine: EngineInstance): string[] {
  if (!engine.isProgramActing || engine.steps.open !== 'run') return []
  const refs = [...engine.selection]
  engine.setProgramContext(null)
  return refs
}

export const stepCalls = {
  txnBegin: (engine, label) =>
    engine.readOnly && !engine.canWriteAnnotations ? E_READONLY : engine.steps.txnBegin(label),
  txnBeginRun: (engine, label, join) =>
    engine.readOnly && !engine.canWriteAnnotations ? E_READONLY : engine.steps.txnBeginRun(label, join),
  txnBeginAmend: (engine, label) =>
    engine.readOnly && !engine.canWriteAnnotations ? E_READONLY : engine.steps.txnBeginAmend(label),
  txnCommit(engine) {
    // Must come before the commit, because it does nothing unless the run is still open.
    endProgramContext(engine)
    return engine.steps.txnCommit()
  },
  txnCancel(engine) {
    endProgramContext(engine)
    return engine.steps.txnCancel()
  },
  beginAside(engine, { refs, page }) {
    // Contexts don't nest: a second one is refused until the first has ended.
    if (engine.isProgramActing || engine.steps.open !== 'run') return E_BUSY
    engine.setProgramContext({ page: page ?? pageShowing(engine, refs), refs })
    return OK
  },
  endAside: endProgramContext,

  // agents may write in Dev Mode too, where the user can't edit the design
  actorBegin(engine, actorId, options) {
    if (!engine.canWriteAnnotations) return E_READONLY
    const status = engine.steps.beginAgentWrite(actorId, options)
    // The context is set only after the write has begun, so a refused write leaves the current
    // context alone.
    if (status !== OK) return status
    const refs = options.refs ?? []
    const page = options.page ?? pageShowing(engine, refs)
    engine.setProgramContext({ page, refs })
    return OK
  },
  actorEnd(engine, shouldCancel) {
    if (engine.steps.open !== 'actor') return E_INVALID
    const status = engine.steps.endAgentWrite(shouldCancel)
    // Clears the context whatever the status is, so a failed end doesn't leave the program's page
    // and layers in place.
    engine.setProgramContext(null)
    return status
  },
  actorInfo: (engine, actor) => engine.steps.agentUndoState(actor),
  actorUndo(engine, actorId, isRedo) {
    if (!engine.canWriteAnnotations) return E_READONLY
    // An open step of any kind blocks this undo.
    if (engine.steps.open) return E_BUSY
    return engine.steps.undo(actorId, isRedo) ? OK : E_INVALID
  },
  actorForget: (engine, actor) => engine.steps.clearAgentHistory(actor),

  forgetUndoHistory: (engine) => engine.steps.restoreHistory([], []),
  exportUndoHistory: ({ doc, steps }) =>
    encodeUndoHistory(doc, steps.history(), steps.history(true), steps.changedByOthers),
  prepareUndoHistory: (engine, ms) =>
    encodeStepsInAdvance(
      engine.doc,
      [engine.steps.history(), engine.steps.history(true)],
      performance.now() + ms,
    ),
  // Returns false and keeps the current history if the bytes can't be decoded or a step is open.
  importUndoHistory(engine, bytes) {
    const history = decodeUndoHistory(engine.doc, bytes)
    if (!history || engine.steps.open) return false
    engine.steps.restoreHistory(history.undo, history.redo, history.theirs)
    return true
  },

  command: (engine, name, args) => runCommand(engine, name, args).status,
  runCommand,
  commandState: commandStateFlags,
  runDrawCommand: (engine, name, args) => runCommand(engine, name, args).status,
  runMotionCommand: (engine, name, args) => runWithoutSelection(engine, name, args).status,
  runMotionCommandCreating(engine, name, args) {
    const { status, created, error } = runWithoutSelection(engine, name, args)
    // `error` is left out entirely when the command succeeds, and is otherwise formatted as a
    // message.
    return { status, created, ...(error && { error: formatErrorMessage(error) }) }
  },
  undo: (engine) => runCommand(engine, 'UNDO').status === OK,
  redo: (engine) => runCommand(engine, 'REDO').status === OK,
} satisfies CallTable
