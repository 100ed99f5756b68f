import { isPrototyping } from '../../controller/view-options.ts'
import type { Feature } from '../../registry.ts'
import { PrototypePanel } from './PrototypePanel.tsx'

/** The Prototype tab of the right panel, which defines how screens react to clicks and other input. */
export const feature: Feature = {
  panel: { prototype: PrototypePanel },
  commands: [
    {
      id: 'view.prototyping-info',
      label: 'Prototyping info',
      enabled: (ed) => isPrototyping(ed.ui.get()),
      checked: (ed) => ed.ui.get().prototypingInfo !== false,
      run: (ed) => ed.ui.set((ui) => ({ prototypingInfo: ui.prototypingInfo === false })),
    },
  ],
  tools: async () => (await import('./tools/index.ts')).tools,
}
