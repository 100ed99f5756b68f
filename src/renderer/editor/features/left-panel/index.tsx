/*
 * Puts the tabs and the panel in their places, and adds a command that resets UI state to show the
 * file tab.
 */
import type { Feature } from '../../registry.ts'
import { LeftPanel } from './LeftPanel.tsx'
import { RailTabs } from './RailTabs.tsx'

export const feature: Feature = {
  places: { 'rail.tabs': RailTabs, 'left.panel': LeftPanel },
  commands: [
    {
      id: 'view.layers-panel',
      label: 'Layers',
      run: (ed) =>
        ed.ui.set({ railTab: 'file', find: null, variablesOpen: false, uiHidden: false, uiMinimized: false }),
    },
  ],
}
