import { splitName, tableOrder } from '../../../../shared/variables/names.ts'
import { matcherOf } from '../../panel/variables/list-rows.ts'
import type { EditorVariable } from '../../variables/index.ts'

/** A line of the table: a group's heading or a variable. */
export type TableLine = { heading: string } | { variable: EditorVariable }

export interface TableLines {
  lines: readonly TableLine[]
  /** The variables shown, by id. */
  order: readonly string[]
  /** Where each variable's line is. */
  at: ReadonlyMap<string, number>
}

/** What the table shows of a collection: all of it or one group, and of that what the search finds. */
export function tableLines(variables: readonly EditorVariable[], group: string, query: string): TableLines {
  const matches = matcherOf(query)
  const inside = group ? variables.filter(({ name }) => name.startsWith(`${group}/`)) : variables
  const lines: TableLine[] = []
  const order: string[] = []
  const at = new Map<string, number>()
  let heading = ''
  for (const variable of tableOrder(inside.filter(({ name }) => matches(name)))) {
    const { group: own } = splitName(variable.name)
    if (own !== heading) lines.push({ heading: own })
    heading = own
    at.set(variable.id, lines.length)
    order.push(variable.id)
    lines.push({ variable })
  }
  return { lines, order, at }
}
