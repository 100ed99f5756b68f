/*
 * Registers the assets panel as a tab, adds a command that opens this tab, and hands the editor's
 * view to setDropTarget when the feature is attached.
 */
import type { Feature } from '../../registry.ts'
import { AssetsPanel } from './AssetsPanel.tsx'
import { setDropTarget } from './drag-asset.ts'

export const feature: Feature = {
  places: { 'tab.assets': AssetsPanel },
  commands: [
    {
      id: 'view.assets-panel',
      label: 'Assets',
      run: (ed) =>
        ed.ui.set({
          railTab: 'assets',
          find: null,
          variablesOpen: false,
          uiHidden: false,
          uiMinimized: false,
        }),
    },
  ],
  attach(ed, { view }) {
    setDropTarget(ed, view)
    return undefined
  },
}
