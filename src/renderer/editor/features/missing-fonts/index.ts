import type { Feature } from '../../registry.ts'
import { MissingFontsButton } from './MissingFonts.tsx'

export const feature: Feature = { places: { 'rail.missing-fonts': MissingFontsButton } }
