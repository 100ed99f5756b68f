import { findArgumentProblem, removeMissingArguments } from '../../src/shared/calls/arguments.ts'
import { isLibraryCopy } from '../doc/layer-tree.ts'
import { InvalidValueError } from '../doc/record-values.ts'
import {
  CMD_CHECKED,
  CMD_ENABLED,
  type CommandName,
  type CommandResult,
  E_BUSY,
  E_INVALID,
  E_READONLY,
  E_UNSUPPORTED,
  OK,
} from '../engine.ts'
import { type Command, hooks } from '../hooks.ts'
import { type EngineInstance, FailedWithStatus, Refused } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { styleTargetOf } from '../text/style-range.ts'

/**
 * Runs a command on the layers in `args.refs`, or on the selection. Its changes become part of the open undo step, or
 * else form a new one.
 */
export function runCommand(
  engine: EngineInstance,
  name: CommandName,
  args: Record<string, unknown> = {},
): CommandResult {
  const command = hooks.commands[name]
  if (!command) return { status: E_UNSUPPORTED, created: [] }
  let refs = layerIdsForCommand(engine, args)
  const writes = command.label !== undefined
  if (writes && !mayRunCommand(engine, command)) return { status: E_READONLY, created: [] }
  if (writes && engine.steps.open === 'gesture') return { status: E_BUSY, created: [] }
  args = removeMissingArguments(command.args, args)
  const { refs: _layers, ref: _layer, ...others } = args
  const wrong = findArgumentProblem(command.args, others)
  if (wrong) return { status: E_INVALID, created: [], error: { code: 'wrong-arguments', name: wrong } }
  const layers = writes ? engine.layers(refs) : []
  if (writes && !command.dev && !command.copies && refs.length && layers.every(isLibraryCopy))
    return { status: E_READONLY, created: [] }
  if (layers.some(isOnNoPage)) {
    const lost = new Set(layers.filter(isOnNoPage).map(({ id }) => id))
    refs = refs.filter((ref) => !lost.has(ref))
    // don't run the command without layers, as some commands then do something else
    if (!refs.length) return { status: E_INVALID, created: [], error: { code: 'nothing-to-apply' } }
  }
  const own = refs === engine.shownSelection ? engine.mode?.commands?.[name] : undefined
  if (own) {
    own()
    return { status: OK, created: [] }
  }
  const { mode } = engine
  const before = engine.shownSelection
  for (const layer of layers) engine.completeLayoutAround(layer)
  const run = () => command.run(engine, args, refs) ?? []
  const write = () => engine.steps.run(command.label!, run)
  try {
    const created = !writes ? run() : command.shown ? engine.asShown(write) : write()
    // if the command has selected a new layer, such as a copy or group, stop editing the current text or path;
    // otherwise key presses would still go there
    if (mode && engine.mode === mode) {
      const now = engine.shownSelection
      if (now.length > 0 && !now.some((ref) => before.includes(ref))) engine.leaveMode()
    }
    return { status: OK, created: [...created] }
  } catch (error) {
    if (error instanceof Refused) return { status: E_INVALID, created: [], error: error.refusal }
    if (error instanceof FailedWithStatus) return { status: error.status, created: [] }
    if (error instanceof InvalidValueError) {
      engine.lastError = error.message
      return { status: E_INVALID, created: [], error: { code: 'wrong-arguments', name: error.message } }
    }
    throw error
  } finally {
    // a text range that was set for this command must not apply to the next one
    if (writes) styleTargetOf(engine.doc).once = null
  }
}

/** Whether a layer isn't on any page, because another user has deleted one of its ancestors. */
const isOnNoPage = ({ containingInstance, node }: Layer): boolean =>
  containingInstance ? isOnNoPage(containingInstance) : !node.page

export function commandStateFlags(engine: EngineInstance, name: CommandName): number {
  const command = hooks.commands[name]
  if (!command || (command.label !== undefined && !mayRunCommand(engine, command))) return 0
  const refs = engine.selection
  let state = !command.enabled || command.enabled(engine, refs) ? CMD_ENABLED : 0
  if (command.checked?.(engine, refs)) state |= CMD_CHECKED
  return state
}

const mayRunCommand = (it: EngineInstance, { dev }: Command) =>
  !it.readOnly || (it.canWriteAnnotations && (typeof dev === 'function' ? dev(it) : dev === true))

/** Returns the layers that a command applies to: `refs`, or a single `ref`, or the selection. */
export function layerIdsForCommand(engine: EngineInstance, args: Record<string, unknown>): readonly string[] {
  if (Array.isArray(args.refs))
    return [...new Set(args.refs)].filter((ref): ref is string => typeof ref === 'string')
  if (typeof args.ref === 'string') return [args.ref]
  return engine.selection
}
