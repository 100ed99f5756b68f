import type { Feature } from '../../registry.ts'
import { MinimizedPanels } from './MinimizedPanels.tsx'
import { RightHeader } from './RightHeader.tsx'
import { ZoomMenu } from './ZoomMenu.tsx'

export { RightHeader, ZoomMenu }

/** The right panel while no feature fills it. */
const HeaderOnly = () => <RightHeader zoom={<ZoomMenu />} />

export const feature: Feature = {
  places: { 'right.design': HeaderOnly, 'view.minimized-panels': MinimizedPanels },
}
