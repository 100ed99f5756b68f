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
import { componentForSlot } from '../../registry.ts'
import type { SlotName } from '../../screen-slots.ts'

/**
 * The interface slot that each mode needs. A mode is only available if a feature provides a component for its slot.
 * Modes that aren't listed here are always available.
 */
const MODE_SLOTS: Readonly<Partial<Record<EditorMode, SlotName>>> = {
  draw: 'tool.draw-settings',
  motion: 'over.motion',
  dev: 'right.dev',
  social: 'right.social',
}

export function availableModes(ed: EditorController): readonly EditorMode[] {
  const modes = isSocialFile(ed) ? SOCIAL_FILE_MODES : DESIGN_FILE_MODES
  return modes.filter((mode) => {
    const place = MODE_SLOTS[mode]
    return !place || componentForSlot(place)
  })
}

/** Creates a command that switches to a mode, or back to the Design mode if that mode is already active. */
const modeToggleCommand = (id: string, label: string, mode: EditorMode): EditorCommand => ({
  id,
  label,
  enabled: (ed) => availableModes(ed).includes(mode),
  checked: (ed) => modeOf(ed) === mode,
  run: (ed) => setMode(ed, modeOf(ed) === mode ? 'design' : mode),
})

export const modeCommands: readonly EditorCommand[] = [
  modeToggleCommand('view.switch-to-draw', 'Switch to Draw', 'draw'),
  modeToggleCommand('view.switch-to-motion', 'Switch to Motion', 'motion'),
  modeToggleCommand('view.dev-mode', 'Dev Mode', 'dev'),
]
