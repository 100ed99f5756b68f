import type { Feature } from '../../registry.ts'
import { VariablesWindow } from './LocalVariables.tsx'

export const feature: Feature = { places: { 'over.variables': VariablesWindow } }
