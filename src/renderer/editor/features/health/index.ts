import type { Feature } from '../../registry.ts'
import { EngineHealth } from './EngineHealth.tsx'

export const feature: Feature = { places: { 'view.health': EngineHealth } }
