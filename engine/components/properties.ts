import { toPlainPropValue } from '../../src/shared/components/properties.ts'
import {
  type DefLike,
  findToggleValues,
  findVariantWithValue,
  variantProperties,
} from '../../src/shared/components/variants.ts'
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import type { ComponentPropAssignment, ComponentPropDef } from '../../src/shared/schema/index.ts'
import { evaluateExpression } from '../../src/shared/variables/expressions.ts'
import { variableIdOfBinding } from '../../src/shared/variables/records.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import type { BindingContext } from '../variables/resolved-fields.ts'
import { type ComponentData, componentSetOf, variantsIn } from './main-components.ts'

/**
 * Returns the value that an instance sets for a property. A variable is resolved with the modes that apply to the
 * instance (`valueContext`).
 */
export function resolvePropertyValue(
  def: Pick<ComponentPropDef, 'type'>,
  { value, varValue }: ComponentPropAssignment,
  valueContext: BindingContext,
): unknown {
  if (varValue && (varValue.dataType === 'ALIAS' || !value)) {
    const shown = evaluateExpression(varValue, valueContext)
    if (shown !== null) return shown
  }
  return toPlainPropValue(def.type ?? 'TEXT', value)
}

/**
 * Returns the default value of a property. If it is bound to a variable, the plain value is only used when the variable
 * is missing.
 */
export function defaultPropertyValue(def: ComponentPropDef, valueContext: BindingContext): unknown {
  const plain = toPlainPropValue(def.type ?? 'TEXT', def.initialValue)
  const { varValue } = def
  return varValue && (plain === undefined || variableIdOfBinding(varValue))
    ? (evaluateExpression(varValue, valueContext) ?? plain)
    : plain
}

/**
 * Returns the property values that an instance sets for a component, by property id. Values that were set for another
 * component apply to the property with the same name and type.
 */
export function matchPropertyAssignments(
  main: ComponentData,
  assignments: readonly ComponentPropAssignment[] | undefined,
): Map<string, ComponentPropAssignment> {
  const found = new Map<string, ComponentPropAssignment>()
  if (!assignments?.length) return found
  const { propertyDefs, registry } = main
  const matched: [string, ComponentPropAssignment][] = []
  for (const assignment of assignments) {
    const id = idText(assignment.defID)
    if (!id) continue
    if (propertyDefs.has(id)) {
      found.set(id, assignment)
      continue
    }
    const theirs = registry.propertyDefinition(id)
    if (!theirs) continue
    for (const [own, def] of propertyDefs)
      if (def.name === theirs.name && def.type === theirs.type) matched.push([own, assignment])
  }
  for (const [id, assignment] of matched) if (!found.has(id)) found.set(id, assignment)
  return found
}

/**
 * Returns the variant that an instance shows. Variables that are bound to variant properties can select another one
 * than `node`.
 */
export function variantSelectedByVariables(
  node: DocNode,
  assignments: readonly ComponentPropAssignment[] | undefined,
  valueContext: BindingContext,
): DocNode {
  const set = assignments?.length ? componentSetOf(node) : null
  if (!assignments || !set || !isComponentSet(set)) return node
  const defs = set.rec.componentPropDefs ?? []
  let shown = node
  for (const assignment of assignments) {
    const def = defs.find((each) => idText(each.id) === idText(assignment.defID))
    if (def?.type !== 'VARIANT' || !assignment.varValue) continue
    const value = evaluateExpression(assignment.varValue, valueContext)
    if (value === null) continue
    const variants = variantsIn(set).map(({ rec }) => rec)
    const name = def.name ?? ''
    const text =
      typeof value === 'boolean' ? variantValueForBoolean(value, set, variants, name) : String(value)
    const best = findVariantWithValue(shown.rec, variants, defs as readonly DefLike[], name, text)
    const found = best && variantsIn(set).find(({ rec }) => rec === best)
    if (found) shown = found
  }
  return shown
}

/**
 * Converts a boolean to a value of a variant property. If the property has two values that form a toggle, such as "On"
 * and "Off", returns one of these, otherwise "True" or "False".
 */
function variantValueForBoolean(
  isOn: boolean,
  set: DocNode,
  variants: readonly DocNode['rec'][],
  propertyName: string,
): string {
  const property = variantProperties(set.rec, variants).find((each) => each.name === propertyName)
  const { on, off } = findToggleValues(property?.values ?? []) ?? { on: 'True', off: 'False' }
  return isOn ? on : off
}
