import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import { sameData } from '../controller/canvas-facades.ts'
import type { EditorController } from '../controller/controller.ts'
import { writeEach } from './handlers.ts'

/** Paints and effects of several layers whose values come from variables: each layer shows those of its own mode. */

type ListField = 'fillPaints' | 'strokePaints' | 'effects'
type Item = NonNullable<EngineNodeChange[ListField]>[number]
type Values = Readonly<Record<string, unknown>>

/** Where a paint's or an effect's variables put their values. */
const bound = (item: Values): string[] =>
  Object.keys(item).filter((name) => name.endsWith('Var') && name !== 'stopsVar' && item[name])

/** `item` with the values that its variables have in `own`; without any for null. */
function withValuesOf(item: Values, own: Values | null): Values {
  const next: Record<string, unknown> = { ...item }
  for (const name of bound(item)) {
    const member = name.slice(0, -'Var'.length)
    if (member === 'x' || member === 'y')
      next.offset = { ...(next.offset as object), [member]: (own?.offset as Values | undefined)?.[member] }
    else next[member] = own?.[member]
  }
  const stopsVar = item.stopsVar as readonly Values[] | undefined
  if (!stopsVar) return next
  const colored = (list: unknown, theirs: unknown) =>
    (list as readonly Values[] | undefined)?.map((stop, i) =>
      stopsVar[i]?.colorVar
        ? { ...stop, color: (theirs as readonly Values[] | undefined)?.[i]?.color }
        : stop,
    )
  next.stops = colored(item.stops, own?.stops)
  next.stopsVar = colored(stopsVar, own?.stopsVar)
  return next
}

const isBound = (item: Values) => item.stopsVar !== undefined || bound(item).length > 0

/** Whether two lists are the same but for what their variables are at the moment. */
export const sameBound = <T extends Item>(a: readonly T[], b: readonly T[]): boolean =>
  sameData(a, b) ||
  (a.length === b.length &&
    sameData(
      a.map((item) => withValuesOf(item as Values, null)),
      b.map((item) => withValuesOf(item as Values, null)),
    ))

const sameVariables = (a: Values, b: Values) =>
  bound(a).every((name) => sameData(a[name], b[name])) &&
  sameData(
    (a.stopsVar as readonly Values[] | undefined)?.map(({ colorVar }) => colorVar ?? null),
    (b.stopsVar as readonly Values[] | undefined)?.map(({ colorVar }) => colorVar ?? null),
  )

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
  if (refs.length < 2 || !list.some((item) => isBound(item as Values)))
    return void ed.engine.setProps(refs, { [field]: list })
  writeEach(ed, refs, (node) => {
    const own = (node[field] ?? []) as readonly Item[]
    const next = list.map((item) => {
      const theirs = own.find((each) => sameVariables(item as Values, each as Values))
      return theirs ? withValuesOf(item as Values, theirs as Values) : item
    })
    return { [field]: next }
  })
}
