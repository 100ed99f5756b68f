import { t } from '../../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../../shared/store/index.ts'
import type { StyleKind } from '../../../../shared/styles/styles.ts'
import { isScopeAllowed } from '../../../../shared/variables/fields.ts'
import { sortByGroup, splitName } from '../../../../shared/variables/names.ts'
import type { VarType } from '../../../../shared/variables/values.ts'
import type { LibrarySource } from '../../libraries/remote-assets.ts'
import type { AssetLists, EditorVariable, StyleRecord } from '../../variables/variable-index.ts'

export interface LiteralChoice {
  id: string
  label: string
  checked: boolean
  run: () => void
}

/** An item that can be chosen in the list. `remote` is set for variables and styles of a library. */
export type ListItem =
  | { kind: 'literal'; id: string; choice: LiteralChoice }
  | { kind: 'variable'; id: string; variable: EditorVariable & { remote?: LibrarySource } }
  | { kind: 'style'; id: string; style: StyleRecord & { remote?: LibrarySource } }

/** A line of the list: a library's name, a heading, or items. As a grid, the list has several items in a line. */
export type ListLine =
  { library: string } | { head: string; group: string } | { items: readonly ListItem[]; tiles: boolean }

/** The variables and styles of the file or, if `libraryName` is set, of a library. */
export interface AssetSource extends AssetLists {
  libraryName?: string
}

export interface AssetFilter {
  types: readonly VarType[]
  scope?: string | null
  styleKind?: StyleKind
  literals?: readonly LiteralChoice[]
  /** Id of a variable to leave out, because a variable can't refer to itself. */
  except?: string
}

type Matches = (name: string) => boolean

/** Returns a function that checks whether a name contains every word of the query. */
export function createNameMatcher(query: string): Matches {
  const words = normalizeForSearch(query).split(/\s+/).filter(Boolean)
  if (words.length === 0) return () => true
  return (name) => {
    const text = normalizeForSearch(name)
    return words.every((word) => text.includes(word))
  }
}

const TILES_IN_LINE = 8

/** Returns the lines of the list, with a heading for each group of variables and each folder of styles. */
export function assetListLines(
  sources: readonly AssetSource[],
  filter: AssetFilter,
  query: string,
  showColorsAsTiles: boolean,
): ListLine[] {
  const matches = createNameMatcher(query)
  const literals = (filter.literals ?? []).filter(({ label }) => matches(label))
  const lines: ListLine[] = literals.map((choice) => ({
    items: [{ kind: 'literal', id: choice.id, choice }],
    tiles: false,
  }))
  for (const source of sources) {
    const own = [
      ...styleLines(source, filter, matches, showColorsAsTiles),
      ...variableLines(source, filter, matches, showColorsAsTiles),
    ]
    if (own.length > 0 && source.libraryName) lines.push({ library: source.libraryName })
    lines.push(...own)
  }
  return lines
}

function linesWithHeading(
  heading: string,
  groupName: string,
  items: readonly ListItem[],
  asTiles: boolean,
): ListLine[] {
  if (items.length === 0) return []
  const lines: ListLine[] = heading || groupName ? [{ head: heading, group: groupName }] : []
  const step = asTiles ? TILES_IN_LINE : 1
  for (let at = 0; at < items.length; at += step)
    lines.push({ items: items.slice(at, at + step), tiles: asTiles })
  return lines
}

function styleLines(
  source: AssetSource,
  filter: AssetFilter,
  matches: Matches,
  showColorsAsTiles: boolean,
): ListLine[] {
  const { styleKind, types } = filter
  const styles = source.styles.filter(({ kind, name }) => kind === styleKind && matches(name))
  const lines: ListLine[] = []
  // styles keep the order that the user gave them, so a folder can occur more than once
  for (let at = 0; at < styles.length; ) {
    const { group } = splitName(styles[at]?.name ?? '')
    let end = at + 1
    while (end < styles.length && splitName(styles[end]?.name ?? '').group === group) end++
    const items = styles.slice(at, end).map((style): ListItem => ({ kind: 'style', id: style.id, style }))
    lines.push(
      ...linesWithHeading(
        types.length > 0 ? t('Styles') : '',
        group,
        items,
        showColorsAsTiles && styleKind === 'FILL',
      ),
    )
    at = end
  }
  return lines
}

function variableLines(
  source: AssetSource,
  filter: AssetFilter,
  matches: Matches,
  showColorsAsTiles: boolean,
): ListLine[] {
  const { types, scope = null, except } = filter
  if (types.length === 0) return []
  const inCollection = new Map<string, EditorVariable[]>()
  for (const variable of source.variables) {
    const { id, type, scopes, name, collection } = variable
    if (id === except || !types.includes(type) || !isScopeAllowed(scopes, scope) || !matches(name)) continue
    const known = inCollection.get(collection)
    if (known) known.push(variable)
    else inCollection.set(collection, [variable])
  }
  return source.collections.flatMap((collection) => {
    const groups = new Map<string, EditorVariable[]>()
    for (const variable of sortByGroup(inCollection.get(collection.id) ?? [])) {
      const { group } = splitName(variable.name)
      const list = groups.get(group)
      if (list) list.push(variable)
      else groups.set(group, [variable])
    }
    return [...groups].flatMap(([group, list]) => {
      const items = list.map((variable): ListItem => ({ kind: 'variable', id: variable.id, variable }))
      const isTile = (_: ListItem, at: number) => showColorsAsTiles && list[at]?.type === 'COLOR'
      const tiles = items.filter(isTile)
      const rows = items.filter((item, at) => !isTile(item, at))
      return [
        ...linesWithHeading(collection.name, group, tiles, true),
        // if the group has tiles, these already have its heading, so the rows below get none
        ...(tiles.length > 0
          ? linesWithHeading('', '', rows, false)
          : linesWithHeading(collection.name, group, rows, false)),
      ]
    })
  })
}

/** An item's position in the list, for finding the next item when the user presses an arrow key. */
export interface ItemPosition {
  item: ListItem
  line: number
  column: number
}

export const itemPositions = (lines: readonly ListLine[]): ItemPosition[] =>
  lines.flatMap((each, line) =>
    'items' in each ? each.items.map((item, column) => ({ item, line, column })) : [],
  )

/**
 * Returns the index of the item that an arrow key leads to, or null if the list doesn't handle the key. Without a
 * current item, the first one is next.
 */
export function indexAfterArrowKey(
  positions: readonly ItemPosition[],
  currentIndex: number,
  key: string,
): number | null {
  const at = positions[currentIndex]
  if (!at) return key === 'ArrowDown' || key === 'ArrowUp' ? 0 : null
  const beside = { ArrowLeft: currentIndex - 1, ArrowRight: currentIndex + 1 }[key]
  if (beside !== undefined) return positions[beside]?.line === at.line ? beside : null
  const down = key === 'ArrowDown'
  if (!down && key !== 'ArrowUp') return null
  const next = down
    ? positions.find(({ line }) => line > at.line)
    : positions.findLast(({ line }) => line < at.line)
  if (!next) return currentIndex
  return positions.findLastIndex(({ line, column }) => line === next.line && column <= at.column)
}
