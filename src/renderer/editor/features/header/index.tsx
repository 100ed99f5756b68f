import type { Feature } from '../../registry.ts'
import { minimizeWhenCramped } from './cramped.ts'
import { MinimizedPanels } from './MinimizedPanels.tsx'

/** The panels at the right place the header and the zoom menu themselves. */
export const feature: Feature = {
  places: { 'view.minimized-panels': MinimizedPanels },
  attach: minimizeWhenCramped,
}
