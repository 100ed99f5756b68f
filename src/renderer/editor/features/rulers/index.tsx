import { engineCommand, runEngine } from '../../commands/index.ts'
import type { Feature } from '../../registry.ts'
import { Rulers } from './Rulers.tsx'

export const feature: Feature = {
  places: { 'view.rulers': Rulers },
  commands: [
    {
      id: 'canvas.remove-guide',
      label: 'Remove guide',
      run(ed) {
        const guide = ed.ui.get().contextMenu?.guide
        runEngine(ed, 'REMOVE_GUIDE', guide ? { guide } : {})
      },
    },
    engineCommand(
      'canvas.remove-horizontal-guides',
      'Remove all horizontal guides',
      'REMOVE_HORIZONTAL_GUIDES',
    ),
    engineCommand('canvas.remove-vertical-guides', 'Remove all vertical guides', 'REMOVE_VERTICAL_GUIDES'),
  ],
}
