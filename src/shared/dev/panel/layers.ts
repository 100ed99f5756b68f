import type { GuidText } from '../../schema/index.ts'

/** The read-only list of layers and pages beside a design that developers look at. */

interface Listed {
  parent: GuidText | null
  /** Front-most first. */
  children: readonly GuidText[]
}
export interface ListedRow {
  id: GuidText
  depth: number
  /** Null for layers without any inside. */
  open: boolean | null
  selected: boolean
  /** It lies in a selected layer. */
  within: boolean
}

export function layerRows(
  { roots, nodes }: { roots: readonly GuidText[]; nodes: ReadonlyMap<GuidText, Listed> },
  expanded: ReadonlySet<GuidText>,
  selection: ReadonlySet<GuidText>,
): ListedRow[] {
  const rows: ListedRow[] = []
  const list = (ids: readonly GuidText[], depth: number, inSelected: boolean) => {
    for (const id of ids) {
      const node = nodes.get(id)
      if (!node) continue
      const selected = selection.has(id)
      const open = node.children.length ? expanded.has(id) : null
      rows.push({ id, depth, open, selected, within: inSelected && !selected })
      if (open) list(node.children, depth + 1, inSelected || selected)
    }
  }
  list(roots, 0, false)
  return rows
}

/** The open layers once more are selected: those show, and nothing closes. */
export function openedFor(
  expanded: ReadonlySet<GuidText>,
  selection: readonly GuidText[],
  parentOf: (id: GuidText) => GuidText | null,
): ReadonlySet<GuidText> {
  const opened = new Set(expanded)
  for (const id of selection) {
    const seen = new Set([id])
    for (let above = parentOf(id); above !== null && !seen.has(above); above = parentOf(above)) {
      seen.add(above)
      opened.add(above)
    }
  }
  return opened.size === expanded.size ? expanded : opened
}

/** The selection after a press on a row; `adding` with Shift, Command or Ctrl held. */
export function pressedSelection(selection: readonly GuidText[], id: GuidText, adding: boolean): GuidText[] {
  if (!adding) return [id]
  return selection.includes(id) ? selection.filter((each) => each !== id) : [...selection, id]
}

export function pagesNamed<Page extends { name: string }>(pages: readonly Page[], query: string): Page[] {
  const wanted = query.trim().toLowerCase()
  return pages.filter(({ name }) => name.toLowerCase().includes(wanted))
}
