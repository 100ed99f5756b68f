import type { Feature } from '../../registry.ts'
import { Assets } from './Assets.tsx'
import { dropInto } from './place.ts'

export const feature: Feature = {
  places: { 'tab.assets': Assets },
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
    dropInto(ed, view)
    return undefined
  },
}
