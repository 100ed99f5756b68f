import type { NodeChange } from '../../src/shared/schema/index.ts'
import { variableIdOfBinding } from '../../src/shared/variables/records.ts'
import type { EngineInstance } from '../instance.ts'
import { assetRegistryOf, type Variable } from '../variables/asset-registry.ts'

/** Returns the variables that determine a text's font family, including those reached through aliases. */
export function fontFamilyVariablesOf(
  engine: EngineInstance,
  { parameterConsumptionMap }: Partial<NodeChange>,
): Set<Variable> {
  const registry = assetRegistryOf(engine.doc)
  const found = new Set<Variable>()
  const read = (id: string | null | undefined) => {
    const variable = id ? registry.variable(id) : undefined
    if (!variable || found.has(variable)) return
    found.add(variable)
    for (const value of variable.values.values()) if (value.kind === 'alias') read(value.id)
  }
  for (const { variableField, variableData } of parameterConsumptionMap?.entries ?? [])
    if (variableField === 'FONT_FAMILY') read(variableIdOfBinding(variableData))
  return found
}

/** Returns the font families that a variable has in any of its modes. */
export const fontFamiliesIn = ({ values }: Variable): string[] =>
  [...values.values()].flatMap((value) =>
    value.kind === 'literal' && typeof value.value === 'string' && value.value ? [value.value] : [],
  )
