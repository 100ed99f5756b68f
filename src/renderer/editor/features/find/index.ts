/*
 * Adds the Find panel to the editor as a tab, with commands that open it and step through the
 * results of the same per-file finder.
 */
import type { EditorCommand } from '../../commands/types.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { FindPanel } from './FindPanel.tsx'
import { finderOf } from './finder.ts'

const findStepCommand = (id: string, label: string, by: 1 | -1): EditorCommand => ({
  id,
  label,
  // Closing the panel sets `find` to null, which disables stepping even if the finder still holds
  // results.
  enabled: (ed: EditorController) => ed.ui.get().find != null && finderOf(ed).get().results.length > 0,
  // Stepping wraps around: from the last of three results, 1 gives (2 + 1 + 3) % 3 = 0.
  run: (ed) => finderOf(ed).step(by),
})

export const feature: Feature = {
  places: { 'tab.find': FindPanel },
  commands: [
    { id: 'edit.find', label: 'Find…', run: (ed) => finderOf(ed).open() },
    findStepCommand('edit.find-next', 'Find next', 1),
    findStepCommand('edit.find-previous', 'Find previous', -1),
  ],
}
