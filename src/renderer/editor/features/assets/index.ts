import type { Feature } from '../../registry.ts'
import { AssetsPanel } from './Assets.tsx'
import { setDropTarget } from './place.ts'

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
