/*
 * Registers `syncTabWithFile` as the function that attaches this feature.
 */
import type { Feature } from '../../registry.ts'
import { syncTabWithFile } from './tab.ts'

export const feature: Feature = { attach: syncTabWithFile }
