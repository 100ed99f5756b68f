/*
 * Turns the variables and styles of the file and its library into the flat run of lines that a
 * picker draws. Literals come first, then styles, then variables, one collection after another.
 * Each kind is filtered by nameMatches, and what remains goes through the local `put`, which adds
 * a heading and cuts the items into lines.
 */
import type { StyleKind } from '../../../../shared/styles/styles.ts'
import { scopeAllows } from '../../../../shared/variables/fields.ts'
import { splitName, tableOrder } from '../../../../shared/variables/names.ts'
import type { VarType } from '../../../../shared/variables/values.ts'
import type { EditorVariable, LocalAssets, StyleRecord } from '../../variables/variable-index.ts'

export interface LiteralChoice {
  id: string
  label: string
  checked: boolean
  run: () => void
}

export type ListItem =
  | { kind: 'literal'; id: string; choice: LiteralChoice }
  | { kind: 'variable'; id: string; variable: EditorVariable }
  | { kind: 'style'; id: string; style: StyleRecord }

/** A line of the list: a heading, one item, or in the grid form several side by side. */
export type ListLine = { head: string; group: string } | { items: readonly ListItem[]; tiles: boolean }

export interface Offer {
  types: readonly VarType[]
  scope?: string | null
  styleKind?: StyleKind
  literals?: readonly LiteralChoice[]
}

/**
 * Splits accented letters, drops the marks and lowers the case, so "Café" and "cafe" fold to the
 * same text. The fixed locale keeps the result the same whatever language the user's system has.
 */
export const foldName = (text: string): string =>
  text.normalize('NFD').replace(/\p{M}/gu, '').toLocaleLowerCase('en')

/** Every word of the query must stand somewhere in the name. */
export function nameMatches(name: string, query: string): boolean {
  // A blank query leaves no words, and `every` on an empty list is true, so it matches every name.
  // Word order is free: "blu col" finds "colors/blue".
  const words = foldName(query).split(/\s+/).filter(Boolean)
  const folded = foldName(name)
  return words.every((word) => folded.includes(word))
}

const TILES_IN_LINE = 8

/** What the picker lists for an offer, under a heading for each collection's group and each folder of styles. */
export function listLines(assets: LocalAssets, offer: Offer, query: string, grid: boolean): ListLine[] {
  const lines: ListLine[] = []
  const put = (head: string, group: string, items: ListItem[], tiles: boolean) => {
    // Leaving before the heading is pushed keeps headings without items out of the list.
    if (items.length === 0) return
    if (head || group) lines.push({ head, group })
    // Twenty tiles become lines of 8, 8 and 4; without tiles each item gets its own line.
    const step = tiles ? TILES_IN_LINE : 1
    for (let at = 0; at < items.length; at += step) lines.push({ items: items.slice(at, at + step), tiles })
  }
  const literals = (offer.literals ?? []).filter(({ label }) => nameMatches(label, query))
  put(
    '',
    '',
    literals.map((choice) => ({ kind: 'literal', id: choice.id, choice })),
    false,
  )

  if (offer.styleKind) {
    const styles = [...assets.styles, ...assets.library.styles].filter(
      ({ kind, name }) => kind === offer.styleKind && nameMatches(name, query),
    )
    // a folder that comes again after another one stands twice: the order is the people's own
    for (let at = 0; at < styles.length; ) {
      // Takes the run of neighbouring styles in the same folder. `end` starts one past `at`, so
      // each round moves forward.
      const { group } = splitName(styles[at]?.name ?? '')
      let end = at + 1
      while (end < styles.length && splitName(styles[end]?.name ?? '').group === group) end++
      const items = styles.slice(at, end).map((style): ListItem => ({ kind: 'style', id: style.id, style }))
      // The "Styles" heading is needed only when variables are offered too. Tiles are kept for
      // fills.
      put(offer.types.length > 0 ? 'Styles' : '', group, items, grid && offer.styleKind === 'FILL')
      at = end
    }
  }

  for (const { collections, variables } of [assets, assets.library]) {
    for (const collection of collections) {
      const own = variables.filter(
        ({ collection: at, type, scopes, name }) =>
          at === collection.id &&
          offer.types.includes(type) &&
          scopeAllows(scopes, offer.scope ?? null) &&
          nameMatches(name, query),
      )
      // A map keeps groups in the order they first appear and gathers scattered members under one
      // heading, unlike the style folders above.
      const groups = new Map<string, EditorVariable[]>()
      for (const variable of tableOrder(own)) {
        const { group } = splitName(variable.name)
        const list = groups.get(group)
        if (list) list.push(variable)
        else groups.set(group, [variable])
      }
      for (const [group, list] of groups) {
        // In the grid, colours go first as tiles and the rest follow as rows. Outside it the first
        // pass finds nothing.
        for (const tiles of [true, false]) {
          const items = list.filter(({ type }) => (grid && type === 'COLOR') === tiles)
          // Rows that follow tiles of the same group get no heading, or it would stand twice.
          // Three colours and two numbers in the grid give one heading, one line of three tiles
          // and two single rows.
          const named = tiles || !list.some(({ type }) => grid && type === 'COLOR')
          put(
            named ? collection.name : '',
            named ? group : '',
            items.map((variable) => ({ kind: 'variable', id: variable.id, variable })),
            tiles,
          )
        }
      }
    }
  }
  return lines
}
