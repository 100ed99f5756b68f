import type { Feature } from '../../registry.ts'
import { VariablesWindow } from './VariablesWindow.tsx'

export const feature: Feature = { places: { 'over.variables': VariablesWindow } }
