import { CMD_ENABLED, type CommandName, E_INVALID, OK } from '../../../../engine/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { tellRefusal } from '../controller/refusals.ts'
import type { EditorCommand } from './types.ts'

/** Runs one of the engine's commands; a refusal is told. */
export function runEngine(ed: EditorController, name: CommandName, args?: Record<string, unknown>): boolean {
  const status = ed.engine.command(name, args)
  const { refusal } = ed.engine
  if (status === E_INVALID && refusal) tellRefusal(refusal)
  return status === OK
}

export const engineAllows = (ed: EditorController, name: CommandName): boolean =>
  (ed.engine.commandState(name) & CMD_ENABLED) !== 0

type More = Omit<Partial<EditorCommand>, 'enabled'> & {
  /** What must hold besides the engine's own condition. */
  when?(ed: EditorController): boolean
  args?: Record<string, unknown>
}

/** A command that is one of the engine's. */
export function engineCommand(
  id: string,
  label: string,
  name: CommandName,
  { when, args, ...more }: More = {},
): EditorCommand {
  return {
    id,
    label,
    // what the selection's kept facts rule out costs nothing, however many layers are selected
    enabled: (ed) => (!when || when(ed)) && engineAllows(ed, name),
    run: (ed) => void runEngine(ed, name, args),
    ...more,
  }
}
