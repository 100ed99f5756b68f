import type { Feature } from '../../registry.ts'
import { MinimizedPanels } from './MinimizedPanels.tsx'
import { minimizePanelsInNarrowWindow } from './narrow-window.ts'

/** Minimised panels. The header and the zoom menu aren't registered here, because the right panels contain them. */
export const feature: Feature = {
  places: { 'view.minimized-panels': MinimizedPanels },
  attach: minimizePanelsInNarrowWindow,
}
