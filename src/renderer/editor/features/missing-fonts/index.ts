/*
 * Places the missing fonts button at 'rail.missing-fonts'.
 */
import type { Feature } from '../../registry.ts'
import { MissingFontsButton } from './MissingFontsButton.tsx'

export const feature: Feature = { places: { 'rail.missing-fonts': MissingFontsButton } }
