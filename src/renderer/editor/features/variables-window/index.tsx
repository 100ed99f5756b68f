import type { Feature } from '../../registry.ts'
import { LocalVariables } from './LocalVariables.tsx'

export const feature: Feature = { places: { 'over.variables': LocalVariables } }
