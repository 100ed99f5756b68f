import { CMD_ENABLED, type CommandName, E_INVALID, OK } from '../../../../engine/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { tellRefusal } from '../controller/refusals.ts'
import type { EditorCommand } from './types.ts'

/** Runs one of the engine's commands; a refusal is told. */
export function runEngine(ed: EditorController, name: CommandName, args?: Record<string, unknown>): boolean {
  const status = ed.engine.command(name, args)
  const { refusal } = ed.engine
  // an agent reads it in the answer
  if (status === E_INVALID && refusal && !ed.store.aside) tellRefusal(refusal)
  return status === OK
}

export const engineAllows = (ed: EditorController, name: CommandName): boolean =>
  (ed.engine.commandState(name) & CMD_ENABLED) !== 0

/** Not where layers are only looked at: in Dev Mode, and in files that are shared for viewing. */
export const mayDraw = (ed: EditorController): boolean => engineAllows(ed, 'CREATE_PAGE')

/** These move or change what the person sees, or take back what somebody did. */
export const PERSONS_OWN: ReadonlySet<CommandName> = new Set<CommandName>([
  ...(['UNDO', 'REDO', 'ZOOM_IN', 'ZOOM_OUT', 'ZOOM_TO_100', 'ZOOM_TO_FIT', 'ZOOM_TO_SELECTION'] as const),
  ...([
    'ZOOM_TO_NEXT_FRAME',
    'ZOOM_TO_PREVIOUS_FRAME',
    'GO_TO_MAIN_COMPONENT',
    'RETURN_TO_INSTANCE',
  ] as const),
  ...(['SHOW_ROTATION_ORIGIN', 'SELECT_GRID_TRACKS', 'SET_SPELLING_MARKS', 'PLACE_IMAGES'] as const),
])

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
    ...(!PERSONS_OWN.has(name) && { agents: 'write' as const }),
    ...more,
  }
}
