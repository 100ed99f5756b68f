import type { Feature } from '../../registry.ts'
import { Actions } from './ActionsMenu.tsx'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** The tab that is active when the Actions menu opens. Absent means the list of actions. */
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
