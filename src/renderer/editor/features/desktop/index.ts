import type { Feature } from '../../registry.ts'
import { attachDesktop } from './desktop.ts'

export const feature: Feature = { attach: attachDesktop }
