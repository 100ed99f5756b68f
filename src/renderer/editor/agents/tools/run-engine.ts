import {
  type CommandName,
  type CommandResult,
  E_INVALID,
  E_READONLY,
  E_UNSUPPORTED,
  ENGINE_COMMAND_DOCS,
  formatErrorMessage,
  OK,
  type Refusal,
} from '../../../../../engine/index.ts'
import { rejectCall, type ToolEnv } from '../calls/tool-env.ts'

const STATUS_MEANINGS: Readonly<Record<number, string>> = {
  [E_INVALID]: ': invalid arguments or nothing it applies to',
  [E_READONLY]: ': read-only',
  [E_UNSUPPORTED]: ': not supported',
}

export const refusedFor = (what: string, refusal: Refusal): string =>
  `${what} was refused by the engine: ${formatErrorMessage(refusal)}.`

/** Returns a message for the agent that says why a command has failed and which arguments it takes. */
export function explainFailedCommand(name: CommandName, { status, error }: CommandResult): string {
  const takes = ENGINE_COMMAND_DOCS[name]
  if (error) return refusedFor(name, error) + (takes ? ` Arguments: ${takes}.` : '')
  return `${name} was refused by the engine (status ${status}${STATUS_MEANINGS[status] ?? ''}). Arguments: ${takes || 'see list_commands'}.`
}

/**
 * Runs an engine command as part of a change, and returns the ids of everything that it has created, such as layers,
 * variables or styles. If the engine rejects the command, throws an error, which undoes the whole change.
 */
export function runEngineCommandOrThrow(
  { ed }: Pick<ToolEnv, 'ed'>,
  name: CommandName,
  args: Record<string, unknown>,
): string[] {
  const result = ed.engine.runCommand(name, args)
  return result.status === OK ? result.created : rejectCall(explainFailedCommand(name, result))
}
