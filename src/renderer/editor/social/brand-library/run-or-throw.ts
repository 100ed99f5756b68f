import type { CommandName } from '../../../../../engine/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { refusalText } from '../../controller/refusals.ts'
import { runEngineCommand } from '../../variables/engine-commands.ts'

/**
 * Runs a command of the engine, and returns the ids of what it created. Throws an error if the command is refused, so
 * that the undo step to which it belongs is rolled back.
 */
export function runCommandOrThrow(
  ed: EditorController,
  command: CommandName,
  args: Record<string, unknown>,
): string[] {
  const { ok, created, refusal } = runEngineCommand(ed, command, args)
  if (ok) return created
  throw new Error(refusal ? refusalText(refusal) : `The engine refused ${command}`)
}
