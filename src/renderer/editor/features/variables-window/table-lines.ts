import {
  buildGroupTree,
  groupInLists,
  type NameGroup,
  sortByGroup,
} from '../../../../shared/variables/names.ts'
import { createNameMatcher } from '../../panel/variables/asset-list.ts'
import type { EditorVariable } from '../../variables/index.ts'

/** A row of the table that shows a variable. */
export interface TableRow {
  variable: EditorVariable
  group: string
}
export type TableLine = { heading: string } | TableRow

export interface TableLines {
  lines: readonly TableLine[]
  /** The ids of the variables in the table, from top to bottom. */
  order: readonly string[]
}

/**
 * Caches the table row of each variable. If one of thousands of variables is renamed, only the row of this variable is
 * created again.
 */
const rowByVariable = new WeakMap<EditorVariable, TableRow>()
function cachedRowOf(variable: EditorVariable): TableRow {
  let row = rowByVariable.get(variable)
  if (!row) rowByVariable.set(variable, (row = { variable, group: groupInLists(variable.name) }))
  return row
}

/**
 * Returns the rows of a collection's variables in the order of the table: the variables of a group come before its
 * subgroups.
 */
export const sortedTableRows = (variables: readonly EditorVariable[]): TableRow[] =>
  sortByGroup(variables, (variable) => cachedRowOf(variable).group).map(cachedRowOf)

/** Returns the tree of groups in these rows, with the number of variables in each group. */
export function groupTreeOf(rows: readonly TableRow[]): NameGroup[] {
  const countByPath = new Map<string, number>()
  for (const { group } of rows) countByPath.set(group, (countByPath.get(group) ?? 0) + 1)
  const counted = (group: NameGroup): NameGroup => {
    const children = group.children.map(counted)
    const count = children.reduce((sum, child) => sum + child.count, countByPath.get(group.path) ?? 0)
    return { ...group, children, count }
  }
  return buildGroupTree([...countByPath.keys()].filter(Boolean).map((path) => `${path}/`)).map(counted)
}

/**
 * Returns the lines that the table shows: the variables that match the search, below the headings of their groups.
 * `shownGroup` limits them to one group; if it is empty, all groups are included.
 */
export function buildTableLines(rows: readonly TableRow[], shownGroup: string, query: string): TableLines {
  const matches = query.trim() ? createNameMatcher(query) : () => true
  const lines: TableLine[] = []
  const order: string[] = []
  let heading = ''
  for (const row of rows) {
    const { variable, group } = row
    if (shownGroup && group !== shownGroup && !group.startsWith(`${shownGroup}/`)) continue
    if (!matches(variable.name)) continue
    if (group !== heading) lines.push({ heading: group })
    heading = group
    order.push(variable.id)
    lines.push(row)
  }
  return { lines, order }
}

/** Returns the index of a variable's line, or -1 if the table doesn't show it. */
export const lineIndexOf = ({ lines }: TableLines, wanted: { id: string } | null): number =>
  wanted ? lines.findIndex((line) => 'variable' in line && line.variable.id === wanted.id) : -1
