import type { Feature } from '../../registry.ts'
import { MainMenu } from './MainMenu.tsx'

export const feature: Feature = { places: { 'rail.menu': MainMenu } }
