import type { Feature } from '../../registry.ts'
import { PrototypePanel } from './PrototypePanel.tsx'

/** What screens do when they are clicked: the right panel's tab beside the design. */
export const feature: Feature = {
  panel: { prototype: PrototypePanel },
  tools: async () => (await import('./tools/index.ts')).tools,
}
