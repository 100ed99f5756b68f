import { CMD_ENABLED, type CommandName, E_INVALID, OK } from '../../../../engine/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { showRefusal } from '../controller/refusals.ts'
import type { EditorCommand } from './types.ts'

/** Runs an engine command, and shows the user the reason if the engine rejects it. Returns whether it succeeded. */
export function runEngineCommand(
  ed: EditorController,
  name: CommandName,
  args?: Record<string, unknown>,
): boolean {
  const status = ed.engine.command(name, args)
  const { refusal } = ed.engine
  // Agents receive the reason as part of the tool's result, so don't show it to the user.
  if (status === E_INVALID && refusal && !ed.store.isAgentWriting) showRefusal(refusal)
  return status === OK
}

export const isEngineCommandEnabled = (ed: EditorController, name: CommandName): boolean =>
  (ed.engine.commandState(name) & CMD_ENABLED) !== 0

/** Whether the user may draw layers. This isn't possible in Dev Mode and in files that are shared only for viewing. */
export const canDrawLayers = (ed: EditorController): boolean => isEngineCommandEnabled(ed, 'CREATE_PAGE')

/** Engine commands that agents can't run, because they change the user's view or undo changes. */
export const USER_ONLY_COMMANDS: ReadonlySet<CommandName> = new Set<CommandName>([
  ...(['UNDO', 'REDO', 'ZOOM_IN', 'ZOOM_OUT', 'ZOOM_TO_100', 'ZOOM_TO_FIT', 'ZOOM_TO_SELECTION'] as const),
  ...([
    'ZOOM_TO_NEXT_FRAME',
    'ZOOM_TO_PREVIOUS_FRAME',
    'GO_TO_MAIN_COMPONENT',
    'RETURN_TO_INSTANCE',
  ] as const),
  ...(['SHOW_ROTATION_ORIGIN', 'SELECT_GRID_TRACKS', 'SET_SPELLING_MARKS', 'PLACE_IMAGES'] as const),
])

type EngineCommandOptions = Omit<Partial<EditorCommand>, 'enabled'> & {
  /** A condition in addition to that of the engine. */
  when?(ed: EditorController): boolean
  args?: Record<string, unknown>
}

/** Creates an editor command that runs an engine command. */
export function createEngineCommand(
  id: string,
  label: string,
  engineCommand: CommandName,
  { when, args, ...more }: EngineCommandOptions = {},
): EditorCommand {
  return {
    id,
    label,
    // Check `when` first: it is fast even for a large selection, because it uses stored information about the selected
    // layers.
    enabled: (ed) => (!when || when(ed)) && isEngineCommandEnabled(ed, engineCommand),
    run: (ed) => void runEngineCommand(ed, engineCommand, args),
    ...(!USER_ONLY_COMMANDS.has(engineCommand) && { agents: 'write' as const }),
    ...more,
  }
}
