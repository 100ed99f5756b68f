import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import { isEquivalentEngineValue } from '../controller/canvas-facades.ts'
import type { EditorController } from '../controller/controller.ts'
import { writeLayerFields } from './handlers.ts'

/**
 * Writes paints and effects with variables to several layers. A variable can have a different value in each layer,
 * because the value depends on the layer's mode.
 */

type ListField = 'fillPaints' | 'strokePaints' | 'effects'
type Item = NonNullable<EngineNodeChange[ListField]>[number]
type Values = Readonly<Record<string, unknown>>
/**
 * Returns the new value for a member that is bound to a variable. `member` is its name, such as "color", and `now` is
 * its current value.
 */
type ValueOfVariable = (member: string, variable: unknown, now: unknown) => unknown

/** Returns a copy of a paint or effect with new values for all members that are bound to variables. */
function replaceVariableValues<T extends Item>(item: T, valueOfVariable: ValueOfVariable): T {
  const values = item as Values
  const next: Record<string, unknown> = { ...values }
  for (const name in values) {
    if (!name.endsWith('Var') || name === 'stopsVar' || !values[name]) continue
    const member = name.slice(0, -'Var'.length)
    if (member === 'x' || member === 'y') {
      const offset = next.offset as Values | undefined
      next.offset = { ...offset, [member]: valueOfVariable(member, values[name], offset?.[member]) }
    } else next[member] = valueOfVariable(member, values[name], values[member])
  }
  const stops = (values.stops ?? []) as readonly Values[]
  const stopsVar = values.stopsVar as readonly Values[] | undefined
  if (!stopsVar) return next as T
  const colors = stopsVar.map(({ colorVar }, i) => {
    const now = stops[i]?.color
    return colorVar ? valueOfVariable('color', colorVar, now) : now
  })
  next.stops = stops.map((stop, i) => ({ ...stop, color: colors[i] }))
  next.stopsVar = stopsVar.map((stop, i) => ({ ...stop, color: colors[i] }))
  return next as T
}

const removeVariableValues = <T extends Item>(item: T): T => replaceVariableValues(item, () => null)

/** Whether two lists of paints or effects are equal, apart from the current values of their variables. */
export const isSameExceptVariableValues = <T extends Item>(a: readonly T[], b: readonly T[]): boolean =>
  isEquivalentEngineValue(a, b) ||
  (a.length === b.length && isEquivalentEngineValue(a.map(removeVariableValues), b.map(removeVariableValues)))

function variableValuesIn(list: readonly Item[]): Parameters<ValueOfVariable>[] {
  const found: Parameters<ValueOfVariable>[] = []
  for (const item of list) replaceVariableValues(item, (...each) => void found.push(each))
  return found
}

/**
 * Writes a list of paints or effects to several layers without detaching their variables. Each layer gets the values
 * that the variables have in the layer's mode. If a value was different, the engine would treat it as typed by the
 * user, and would remove the variable.
 */
export function writeListKeepingVariableValues(
  ed: EditorController,
  layerIds: readonly string[],
  field: ListField,
  list: readonly Item[],
): void {
  if (layerIds.length < 2 || variableValuesIn(list).length === 0)
    return void ed.engine.setProps(layerIds, { [field]: list })
  writeLayerFields(ed, layerIds, (node) => {
    const known = variableValuesIn(node[field] ?? [])
    const own: ValueOfVariable = (member, variable, now) => {
      const found = known.find(
        ([theirs, other]) => theirs === member && isEquivalentEngineValue(other, variable),
      )
      return found ? found[2] : now
    }
    return { [field]: list.map((item) => replaceVariableValues(item, own)) }
  })
}
