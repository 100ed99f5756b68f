import { fieldsOfChange } from '../document/index.ts'
import type { NodeChange } from '../schema/index.ts'
import { STYLE_SLOT, STYLE_SLOTS, type StyleSlot, styleIdOf } from '../styles/styles.ts'
import { type Id, idText } from '../variables/values.ts'

/** Where variables are bound: to plain properties, or inside paints and effects. */
export const VARIABLE_FIELDS = {
  params: 'parameterConsumptionMap',
  fill: 'fillPaints',
  stroke: 'strokePaints',
  effect: 'effects',
} as const satisfies Record<string, keyof NodeChange>
export type VariableSource = keyof typeof VARIABLE_FIELDS
export const VARIABLE_SOURCES = Object.keys(VARIABLE_FIELDS) as VariableSource[]

/** What a layer refers to, by the nodes' ids. Of a changed layer only what the change carries. */
export interface NodeRefs {
  /** The main component of an instance. */
  symbol?: string | null
  styles: Partial<Record<StyleSlot, string | null>>
  vars: Partial<Record<VariableSource, readonly string[]>>
}

/** The variables bound in one place of a layer, each once. */
export function varsOf(node: NodeChange, source: VariableSource): string[] {
  const bound: (Id | undefined)[] | undefined =
    source === 'params'
      ? node.parameterConsumptionMap?.entries?.map(({ variableData }) => variableData?.value?.alias?.guid)
      : node[VARIABLE_FIELDS[source]]?.map(({ colorVar }) => colorVar?.value?.alias?.guid)
  return [...new Set(bound?.flatMap((id) => idText(id) ?? []))]
}

/** `all`: the layer is new, or was read whole. */
export function refsIn(node: NodeChange, all: boolean): NodeRefs {
  const changed = all ? null : new Set(fieldsOfChange(node))
  const has = (field: keyof NodeChange) => changed?.has(field) ?? true
  const refs: NodeRefs = { styles: {}, vars: {} }
  if (has('symbolData')) refs.symbol = idText(node.symbolData?.symbolID) ?? null
  for (const slot of STYLE_SLOTS) if (has(STYLE_SLOT[slot].field)) refs.styles[slot] = styleIdOf(node, slot)
  for (const source of VARIABLE_SOURCES)
    if (has(VARIABLE_FIELDS[source])) refs.vars[source] = varsOf(node, source)
  return refs
}
