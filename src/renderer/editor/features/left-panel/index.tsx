import type { Feature } from '../../registry.ts'
import { LeftPanel } from './LeftPanel.tsx'
import { RailTabs } from './Rail.tsx'

export const feature: Feature = {
  places: { 'rail.tabs': RailTabs, 'left.panel': LeftPanel },
}
