import type { Feature } from '../../registry.ts'
import { Actions } from './ActionsMenu.tsx'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** On which the menu opens. */
    actionsTab?: 'plugins'
  }
}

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
