/*
 * Registers the mode commands and puts the bottom toolbar into the 'over.toolbar' place.
 */
import type { Feature } from '../../registry.ts'
import { BottomToolbar } from './BottomToolbar.tsx'
import { modeCommands } from './modes.ts'

export const feature: Feature = { commands: modeCommands, places: { 'over.toolbar': BottomToolbar } }
