import { changedFieldNames } from '../document/index.ts'
import type { NodeChange } from '../schema/index.ts'
import { STYLE_SLOT, STYLE_SLOTS, type StyleSlot, styleIdOf } from '../styles/styles.ts'
import { type Id, idText } from '../variables/values.ts'

/** The fields of a layer in which variables are bound: directly to properties, or inside fills, strokes and effects. */
export const VARIABLE_FIELDS = {
  params: 'parameterConsumptionMap',
  fill: 'fillPaints',
  stroke: 'strokePaints',
  effect: 'effects',
} as const satisfies Record<string, keyof NodeChange>
export type VariableSource = keyof typeof VARIABLE_FIELDS
export const VARIABLE_SOURCES = Object.keys(VARIABLE_FIELDS) as VariableSource[]

/**
 * The ids of the component, the styles and the variables that a layer uses. For a change of a layer, only the
 * references in the changed fields are included.
 */
export interface LayerReferences {
  /** The main component of an instance. Null for other layers. */
  symbol?: string | null
  styles: Partial<Record<StyleSlot, string | null>>
  vars: Partial<Record<VariableSource, readonly string[]>>
}

/** Returns the ids of the variables that are bound in the layer's field for `source`, without duplicates. */
export function boundVariableIdsOf(node: NodeChange, source: VariableSource): string[] {
  const bound: (Id | undefined)[] | undefined =
    source === 'params'
      ? node.parameterConsumptionMap?.entries?.map(({ variableData }) => variableData?.value?.alias?.guid)
      : node[VARIABLE_FIELDS[source]]?.map(({ colorVar }) => colorVar?.value?.alias?.guid)
  return [...new Set(bound?.flatMap((id) => idText(id) ?? []))]
}

/**
 * Returns the library assets that a layer uses. With `isFullRecord`, `node` is the complete layer, so fields that it
 * lacks count as empty. Otherwise `node` is a change, and only the assets in its changed fields are returned.
 */
export function layerReferencesOf(node: NodeChange, isFullRecord: boolean): LayerReferences {
  const changed = isFullRecord ? null : new Set(changedFieldNames(node))
  const has = (field: keyof NodeChange) => changed?.has(field) ?? true
  const refs: LayerReferences = { styles: {}, vars: {} }
  if (has('symbolData')) refs.symbol = idText(node.symbolData?.symbolID) ?? null
  for (const slot of STYLE_SLOTS) if (has(STYLE_SLOT[slot].field)) refs.styles[slot] = styleIdOf(node, slot)
  for (const source of VARIABLE_SOURCES)
    if (has(VARIABLE_FIELDS[source])) refs.vars[source] = boundVariableIdsOf(node, source)
  return refs
}
