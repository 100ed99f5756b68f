import type { Feature } from '../../registry.ts'
import { Actions } from './ActionsMenu.tsx'

export const feature: Feature = {
  places: { 'over.actions': Actions },
  commands: [
    {
      id: 'tool.actions',
      label: 'Actions…',
      run: (ed) => ed.ui.set({ actionsOpen: !ed.ui.get().actionsOpen, contextMenu: null }),
    },
  ],
}
