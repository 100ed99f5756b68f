import { groupTree, listedGroup, type NameGroup, tableOrder } from '../../../../shared/variables/names.ts'
import { matcherOf } from '../../panel/variables/list-rows.ts'
import type { EditorVariable } from '../../variables/index.ts'

/** A variable's line of the table. */
export interface TableRow {
  variable: EditorVariable
  group: string
}
export type TableLine = { heading: string } | TableRow

export interface TableLines {
  lines: readonly TableLine[]
  /** The variables shown, by id. */
  order: readonly string[]
}

/** A rename among thousands makes one row anew. */
const rows = new WeakMap<EditorVariable, TableRow>()
function rowOf(variable: EditorVariable): TableRow {
  let row = rows.get(variable)
  if (!row) rows.set(variable, (row = { variable, group: listedGroup(variable.name) }))
  return row
}

/** A collection's variables as the table lists them. */
export const inTable = (variables: readonly EditorVariable[]): TableRow[] =>
  tableOrder(variables, (variable) => rowOf(variable).group).map(rowOf)

/** The tree of their groups. */
export function groupsIn(all: readonly TableRow[]): NameGroup[] {
  const held = new Map<string, number>()
  for (const { group } of all) held.set(group, (held.get(group) ?? 0) + 1)
  const counted = (group: NameGroup): NameGroup => {
    const children = group.children.map(counted)
    const count = children.reduce((sum, child) => sum + child.count, held.get(group.path) ?? 0)
    return { ...group, children, count }
  }
  return groupTree([...held.keys()].filter(Boolean).map((path) => `${path}/`)).map(counted)
}

/** What the table shows: all of it or one group, and of that what the search finds. */
export function tableLines(all: readonly TableRow[], shown: string, query: string): TableLines {
  const matches = query.trim() ? matcherOf(query) : () => true
  const lines: TableLine[] = []
  const order: string[] = []
  let heading = ''
  for (const row of all) {
    const { variable, group } = row
    if (shown && group !== shown && !group.startsWith(`${shown}/`)) continue
    if (!matches(variable.name)) continue
    if (group !== heading) lines.push({ heading: group })
    heading = group
    order.push(variable.id)
    lines.push(row)
  }
  return { lines, order }
}

/** -1 for a variable that isn't shown. */
export const lineOf = ({ lines }: TableLines, wanted: { id: string } | null): number =>
  wanted ? lines.findIndex((line) => 'variable' in line && line.variable.id === wanted.id) : -1
