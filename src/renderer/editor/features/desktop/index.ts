import type { Feature } from '../../registry.ts'
import { attachToTab } from './desktop.ts'

export const feature: Feature = { attach: attachToTab }
