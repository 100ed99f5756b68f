/*
 * Places the main menu's button at the top-level place 'rail.menu'.
 */
import type { Feature } from '../../registry.ts'
import { MainMenuRailItem } from './MainMenu.tsx'

export const feature: Feature = { places: { 'rail.menu': MainMenuRailItem } }
