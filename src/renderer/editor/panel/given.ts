import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import { sameData } from '../controller/canvas-facades.ts'
import type { EditorController } from '../controller/controller.ts'
import { writeEach } from './handlers.ts'

/** Paints and effects of several layers whose values come from variables: each layer shows those of its own mode. */

type ListField = 'fillPaints' | 'strokePaints' | 'effects'
type Item = NonNullable<EngineNodeChange[ListField]>[number]
type Values = Readonly<Record<string, unknown>>
/** What a variable gives a member, such as "color", instead of what it has `now`. */
type Given = (member: string, variable: unknown, now: unknown) => unknown

/** An item with other values in the places of its variables. */
function withGiven<T extends Item>(item: T, given: Given): T {
  const values = item as Values
  const next: Record<string, unknown> = { ...values }
  for (const name in values) {
    if (!name.endsWith('Var') || name === 'stopsVar' || !values[name]) continue
    const member = name.slice(0, -'Var'.length)
    if (member === 'x' || member === 'y') {
      const offset = next.offset as Values | undefined
      next.offset = { ...offset, [member]: given(member, values[name], offset?.[member]) }
    } else next[member] = given(member, values[name], values[member])
  }
  const stops = (values.stops ?? []) as readonly Values[]
  const stopsVar = values.stopsVar as readonly Values[] | undefined
  if (!stopsVar) return next as T
  const colors = stopsVar.map(({ colorVar }, i) => {
    const now = stops[i]?.color
    return colorVar ? given('color', colorVar, now) : now
  })
  next.stops = stops.map((stop, i) => ({ ...stop, color: colors[i] }))
  next.stopsVar = stopsVar.map((stop, i) => ({ ...stop, color: colors[i] }))
  return next as T
}

const withoutGiven = <T extends Item>(item: T): T => withGiven(item, () => null)

/** Whether two lists are the same but for what their variables are at the moment. */
export const sameBound = <T extends Item>(a: readonly T[], b: readonly T[]): boolean =>
  sameData(a, b) || (a.length === b.length && sameData(a.map(withoutGiven), b.map(withoutGiven)))

function givenIn(list: readonly Item[]): Parameters<Given>[] {
  const found: Parameters<Given>[] = []
  for (const item of list) withGiven(item, (...each) => void found.push(each))
  return found
}

/**
 * Writes one list to several layers, to each in the values that it has for the variables: another one would count as
 * typed, and end the binding.
 */
export function setBoundList(
  ed: EditorController,
  refs: readonly string[],
  field: ListField,
  list: readonly Item[],
): void {
  if (refs.length < 2 || givenIn(list).length === 0) return void ed.engine.setProps(refs, { [field]: list })
  writeEach(ed, refs, (node) => {
    const known = givenIn(node[field] ?? [])
    const own: Given = (member, variable, now) => {
      const found = known.find(([theirs, other]) => theirs === member && sameData(other, variable))
      return found ? found[2] : now
    }
    return { [field]: list.map((item) => withGiven(item, own)) }
  })
}
