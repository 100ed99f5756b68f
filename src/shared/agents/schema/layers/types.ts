import type { EngineNodeChange } from '../../../schema/index.ts'

type Kind = Pick<EngineNodeChange, 'type' | 'resizeToFit' | 'isStateGroup'>

const KINDS: Readonly<Record<string, string>> = {
  ROUNDED_RECTANGLE: 'RECTANGLE',
  SYMBOL: 'COMPONENT',
  REGULAR_POLYGON: 'POLYGON',
}

/** Returns the name that agents use for a layer's type. */
export function layerTypeForAgents({ type = 'NONE', resizeToFit, isStateGroup }: Kind): string {
  if (type === 'FRAME') return resizeToFit ? 'GROUP' : isStateGroup ? 'COMPONENT_SET' : type
  return Object.hasOwn(KINDS, type) ? KINDS[type]! : type
}
