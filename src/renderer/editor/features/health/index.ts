/*
 * Registers the health view and, if the page's URL selects the recovery mode, shrinks the engine's
 * caches when the feature attaches.
 */
import { shrinkCaches } from '../../../../../engine/index.ts'
import type { Feature } from '../../registry.ts'
import { EngineHealthMonitor } from './EngineHealthMonitor.tsx'
import { HeapMemoryMode, heapModeOf } from './memory.ts'

export const feature: Feature = {
  places: { 'view.health': EngineHealthMonitor },
  attach() {
    if (heapModeOf(location.search) === HeapMemoryMode.RECOVERY) shrinkCaches()
    return undefined
  },
}
