/*
 * Registers the rulers and the commands that remove guides. The guides themselves belong to the
 * engine, so each command ends in an engine command.
 */
import { createEngineCommand, runEngineCommand } from '../../commands/index.ts'
import type { Feature } from '../../registry.ts'
import { Rulers } from './Rulers.tsx'

export const feature: Feature = {
  places: { 'view.rulers': Rulers },
  commands: [
    {
      id: 'canvas.remove-guide',
      label: 'Remove guide',
      run(ed) {
        // The guide is the one stored with the context menu. Without it, the engine command gets
        // empty arguments.
        const guide = ed.ui.get().contextMenu?.guide
        runEngineCommand(ed, 'REMOVE_GUIDE', guide ? { guide } : {})
      },
    },
    createEngineCommand(
      'canvas.remove-horizontal-guides',
      'Remove all horizontal guides',
      'REMOVE_HORIZONTAL_GUIDES',
    ),
    createEngineCommand(
      'canvas.remove-vertical-guides',
      'Remove all vertical guides',
      'REMOVE_VERTICAL_GUIDES',
    ),
  ],
}
