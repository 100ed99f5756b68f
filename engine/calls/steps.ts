import type { CommandName } from '../commands/command-ids.ts'
import { formatRefusal } from '../commands/refusals.ts'
import { commandStateFlags, runCommand } from '../commands/run.ts'
import { pageOf } from '../doc/layer-tree.ts'
import { E_BUSY, E_INVALID, E_READONLY, OK } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { decodeUndoHistory, encodeStepsInAdvance, encodeUndoHistory } from '../steps/saved-history.ts'
import type { CallTable } from './run-call.ts'

/** Runs a motion command. These commands apply to the layers in their arguments and ignore the selection. */
const runWithoutSelection = (it: EngineInstance, name: CommandName, args: Record<string, unknown>) =>
  runCommand(it, name, { ...args, refs: [] })

/**
 * Returns the page that shows the first of these layers. For a layer inside an instance, that is the instance's page,
 * not the component's.
 */
function pageShowing(it: EngineInstance, refs: readonly string[]): string | null {
  const [layer] = it.layers(refs)
  return (layer && pageOf(layer)?.key) ?? it.pageKey
}

function endProgramContext(it: EngineInstance): string[] {
  if (!it.isProgramActing || it.steps.open !== 'run') return []
  const refs = [...it.selection]
  it.setProgramContext(null)
  return refs
}

export const stepCalls = {
  txnBegin: (it, label) => (it.readOnly && !it.canWriteAnnotations ? E_READONLY : it.steps.txnBegin(label)),
  txnBeginRun: (it, label, join) =>
    it.readOnly && !it.canWriteAnnotations ? E_READONLY : it.steps.txnBeginRun(label, join),
  txnBeginAmend: (it, label) =>
    it.readOnly && !it.canWriteAnnotations ? E_READONLY : it.steps.txnBeginAmend(label),
  txnCommit(it) {
    endProgramContext(it)
    return it.steps.txnCommit()
  },
  txnCancel(it) {
    endProgramContext(it)
    return it.steps.txnCancel()
  },
  beginAside(it, { refs, page }) {
    if (it.isProgramActing || it.steps.open !== 'run') return E_BUSY
    it.setProgramContext({ page: page ?? pageShowing(it, refs), refs })
    return OK
  },
  endAside: endProgramContext,

  // agents may write even if the user only views the file
  actorBegin(it, actor, options) {
    if (!it.canWriteAnnotations) return E_READONLY
    const status = it.steps.beginAgentWrite(actor, options)
    if (status !== OK) return status
    const refs = options.refs ?? []
    const page = options.page ?? pageShowing(it, refs)
    it.setProgramContext({ page, refs })
    return OK
  },
  actorEnd(it, cancel) {
    if (it.steps.open !== 'actor') return E_INVALID
    const status = it.steps.endAgentWrite(cancel)
    it.setProgramContext(null)
    return status
  },
  actorInfo: (it, actor) => it.steps.agentUndoState(actor),
  actorUndo(it, actor, redo) {
    if (!it.canWriteAnnotations) return E_READONLY
    if (it.steps.open) return E_BUSY
    return it.steps.undo(actor, redo) ? OK : E_INVALID
  },
  actorForget: (it, actor) => it.steps.clearAgentHistory(actor),

  forgetUndoHistory: (it) => it.steps.restoreHistory([], []),
  exportUndoHistory: ({ doc, steps }) =>
    encodeUndoHistory(doc, steps.history(), steps.history(true), steps.changedByOthers),
  prepareUndoHistory: (it, ms) =>
    encodeStepsInAdvance(it.doc, [it.steps.history(), it.steps.history(true)], performance.now() + ms),
  importUndoHistory(it, bytes) {
    const history = decodeUndoHistory(it.doc, bytes)
    if (!history || it.steps.open) return false
    it.steps.restoreHistory(history.undo, history.redo, history.theirs)
    return true
  },

  command: (it, name, args) => runCommand(it, name, args).status,
  runCommand,
  commandState: commandStateFlags,
  runDrawCommand: (it, name, args) => runCommand(it, name, args).status,
  runMotionCommand: (it, name, args) => runWithoutSelection(it, name, args).status,
  runMotionCommandCreating(it, name, args) {
    const { status, created, error } = runWithoutSelection(it, name, args)
    return { status, created, ...(error && { error: formatRefusal(error) }) }
  },
  undo: (it) => runCommand(it, 'UNDO').status === OK,
  redo: (it) => runCommand(it, 'REDO').status === OK,
} satisfies CallTable
