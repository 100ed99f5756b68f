import type { Feature } from '../../registry.ts'
import { attachToTab } from './tab.ts'

export const feature: Feature = { attach: attachToTab }
