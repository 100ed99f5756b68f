import type { Feature } from '../../registry.ts'
import { minimizePanelsInNarrowWindow } from './cramped.ts'
import { MinimizedPanels } from './MinimizedPanels.tsx'

/** Minimised panels. The header and the zoom menu aren't registered here, because the right panels contain them. */
export const feature: Feature = {
  places: { 'view.minimized-panels': MinimizedPanels },
  attach: minimizePanelsInNarrowWindow,
}
