import { type CommandName, OK, type Refusal } from '../../../../engine/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { showRefusal } from '../controller/refusals.ts'

/**
 * The result of an engine command. Collections, variables, styles and components can only be changed by such commands,
 * so the same rules apply to panels, agents and plugins.
 */
export interface CommandResult {
  ok: boolean
  /** Ids of what the command created, the most important one first. */
  created: string[]
  refusal?: Refusal
}

export function runEngineCommand(
  ed: EditorController,
  name: CommandName,
  args: Record<string, unknown>,
): CommandResult {
  if (ed.engine.destroyed) return { ok: false, created: [] }
  const { status, created, error } = ed.engine.runCommand(name, args)
  return { ok: status === OK, created, ...(error && { refusal: error }) }
}

/** Runs a command of the engine, and returns whether it was successful. */
export const tryEngineCommand = (
  ed: EditorController,
  name: CommandName,
  args: Record<string, unknown>,
): boolean => runEngineCommand(ed, name, args).ok

/**
 * Runs an engine command and returns whether it was successful. If the engine refuses the command, shows the reason to
 * the user.
 */
export function runCommandOrShowError(
  ed: EditorController,
  name: CommandName,
  args: Record<string, unknown>,
): boolean {
  const { ok, refusal } = runEngineCommand(ed, name, args)
  if (refusal) showRefusal(refusal)
  return ok
}

/**
 * Shows an error message if a command was refused. `messagesByCode` has the messages by error code. If it lacks the
 * code of this refusal, nothing is shown.
 */
export function showErrorIfRefused(
  result: CommandResult,
  messagesByCode: Readonly<Record<string, () => string>>,
): CommandResult {
  const sentence = result.refusal && messagesByCode[result.refusal.code]
  if (sentence) showToast({ kind: 'error', message: sentence() })
  return result
}
