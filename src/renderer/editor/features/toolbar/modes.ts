import type { EditorCommand } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import {
  DESIGN_FILE_MODES,
  isSocialFile,
  modeOf,
  SOCIAL_FILE_MODES,
  setMode,
} from '../../controller/modes.ts'
import type { EditorMode } from '../../controller/ui-state.ts'
import type { PlaceName } from '../../places.ts'
import { componentIn } from '../../registry.ts'

/** A mode is offered once something stands in a place of its own. */
const MODE_PLACE: Readonly<Partial<Record<EditorMode, PlaceName>>> = {
  draw: 'tool.draw-settings',
  motion: 'over.motion',
  dev: 'right.dev',
  social: 'right.social',
}

export function offeredModes(ed: EditorController): readonly EditorMode[] {
  const modes = isSocialFile(ed) ? SOCIAL_FILE_MODES : DESIGN_FILE_MODES
  return modes.filter((mode) => {
    const place = MODE_PLACE[mode]
    return !place || componentIn(place)
  })
}

/** Goes into a mode, and from there back to designing. */
const toggle = (id: string, label: string, mode: EditorMode): EditorCommand => ({
  id,
  label,
  enabled: (ed) => offeredModes(ed).includes(mode),
  checked: (ed) => modeOf(ed) === mode,
  run: (ed) => setMode(ed, modeOf(ed) === mode ? 'design' : mode),
})

export const modeCommands: readonly EditorCommand[] = [
  toggle('view.switch-to-draw', 'Switch to Draw', 'draw'),
  toggle('view.switch-to-motion', 'Switch to Motion', 'motion'),
  toggle('view.dev-mode', 'Dev Mode', 'dev'),
]
