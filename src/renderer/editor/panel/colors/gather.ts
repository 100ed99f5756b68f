/*
 * Reads layers from the engine and lists their distinct colours, each with the places where it is
 * used. `selectionColorsOf` gets the layers inside each selected one from `readInsideGroups`, adds
 * the selected layer itself and passes the groups to `collectSelectionColors`, which merges what
 * `gather` finds by key and sorts it. `pageColors` reuses the reading and gathering for the
 * current page, but sorts by the number of uses. A use names a paint by layer, field and index, so
 * it only fits as long as that list keeps its order.
 */
import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import { rgbToHex } from '../../../../shared/design/color.ts'
import { paintVariable } from '../../../../shared/variables/records.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isGradientType, type Paint } from '../../images/paints.ts'
import { swatchText } from '../paints/swatches.ts'
import type { PaintField } from '../variables/bind.ts'

/** Layers that are read before the panel asks whether it should go on. */
export const SELECTION_COLORS_MAX_NODES = 5000
export const SELECTION_COLORS_NO_LIMIT = 1_000_000

interface Color {
  r: number
  g: number
  b: number
  a: number
}
export interface ColorUse {
  guid: string
  field: PaintField
  /** The paint's place in its list. */
  index: number
}
export interface SelectionColor {
  key: string
  color: Color
  opacity: number
  variable?: string
  gradient?: Paint
  uses: ColorUse[]
}

const COLOR_FIELDS = [
  'fillPaints',
  'strokePaints',
  'visible',
  'mask',
  'styleIdForFill',
  'styleIdForStrokeFill',
  'parentIndex',
]

/**
 * Keys compare in thousandths, so tiny differences don't split a colour: 0.3333 and 0.33331 both
 * become 333.
 */
const round = (value: number) => Math.round(value * 1000)
export const colorKey = (color: Omit<Color, 'a'>, opacity: number): string =>
  `${rgbToHex(color)} ${round(opacity)}`
/**
 * The paint's own opacity isn't part of the key. Gradients that differ only in it share an entry,
 * which keeps the opacity of the first one met.
 */
export const gradientKey = ({ type, stops }: Paint): string =>
  [
    type,
    ...(stops ?? []).map(({ color, position }) => `${colorKey(color, color.a ?? 1)}@${round(position)}`),
  ].join()

/**
 * What lies inside each layer, hidden layers and everything in them left out, from the back; null when it is more
 * than `max`.
 */
export function readInsideGroups(
  engine: Engine,
  refs: readonly string[],
  max: number,
): NodeRecord[][] | null {
  // One row more than `max` is requested, because that extra row is the sign that there are too
  // many: with 5000, the 5001st row leads to null. The given layers are looked up in the same
  // rows, so they count towards the limit too.
  const rows = engine.readNodes(refs, {
    fields: COLOR_FIELDS,
    childIds: true,
    subtree: true,
    visibleOnly: true,
    limit: max + 1,
  })
  if (rows.length > max) return null
  const byId = new Map(rows.map((row) => [row.guid, row]))
  const inside = (node: NodeRecord | undefined): NodeRecord[] => {
    // what a boolean operation is made of isn't painted
    if (!node || node.visible === false || node.type === 'BOOLEAN_OPERATION') return []
    // The contents of a child come before the child itself. If a frame holds B and D, and B holds
    // C, the result is C, B, D. The frame itself isn't included.
    return (node.childIds ?? []).flatMap((id) => {
      const child = byId.get(id)
      return child && child.visible !== false ? [...inside(child), child] : []
    })
  }
  return refs.map((ref) => inside(byId.get(ref)))
}

/** The colours of one group of layers, in the order in which they are met. */
export function gather(nodes: readonly NodeRecord[]): Map<string, SelectionColor> {
  const found = new Map<string, SelectionColor>()
  // The first paint with a key decides the entry's colour and opacity; later ones only add their
  // use.
  const add = (key: string, use: ColorUse, entry: Omit<SelectionColor, 'key' | 'uses'>) => {
    const known = found.get(key)
    if (known) known.uses.push(use)
    else found.set(key, { key, ...entry, uses: [use] })
  }
  for (const node of nodes) {
    // This leaves out only the mask's own paints. Layers inside it are separate entries in `nodes`
    // and are still read.
    if (node.mask === true) continue
    for (const field of ['fillPaints', 'strokePaints'] as const)
      for (const [index, paint] of (node[field] ?? []).entries()) {
        if (paint.visible === false) continue
        const use = { guid: node.guid, field, index }
        const opacity = paint.opacity ?? 1
        if (isGradientType(paint.type)) {
          const first = paint.stops?.[0]?.color
          // The first stop stands for the whole gradient when colours are sorted by hex. A
          // gradient without stops is left out.
          if (first) add(gradientKey(paint), use, { color: { ...first, a: 1 }, opacity, gradient: paint })
          continue
        }
        const { color } = paint
        if (paint.type !== 'SOLID' || !color) continue
        const variable = paintVariable(paint)
        // The key of a variable has no opacity, so its uses at 50% and 100% share one entry. A
        // plain colour at 0.5 and at 1 gets two, with keys ending in 500 and 1000.
        if (variable) add(`var:${variable}`, use, { color: { ...color, a: color.a ?? 1 }, opacity, variable })
        else add(colorKey(color, opacity), use, { color: { ...color, a: 1 }, opacity })
      }
  }
  return found
}

const byHex = (a: SelectionColor, b: SelectionColor) =>
  rgbToHex(a.color) < rgbToHex(b.color) ? -1 : rgbToHex(a.color) > rgbToHex(b.color) ? 1 : 0

/** Colours of variables first, then those of styles, then the rest. */
export function byRank(
  colors: readonly SelectionColor[],
  nodes: ReadonlyMap<string, NodeRecord>,
): SelectionColor[] {
  // A single matching use is enough: a colour with one use bound by an alias and ten plain ones
  // still ranks 0.
  const rank = ({ uses }: SelectionColor) => {
    const on = uses.map((use) => ({ ...use, node: nodes.get(use.guid) }))
    if (on.some(({ node, field, index }) => node?.[field]?.[index]?.colorVar?.dataType === 'ALIAS')) return 0
    const styled = on.some(({ node, field }) =>
      field === 'fillPaints' ? node?.styleIdForFill?.guid : node?.styleIdForStrokeFill?.guid,
    )
    return styled ? 1 : 2
  }
  // The sort is stable, so colours of equal rank keep the order in which they came in.
  return colors
    .map((color) => ({ color, rank: rank(color) }))
    .sort((a, b) => a.rank - b.rank)
    .map(({ color }) => color)
}

export function collectSelectionColors(groups: readonly (readonly NodeRecord[])[]): SelectionColor[] {
  const known = new Map<string, SelectionColor>()
  for (const group of groups) {
    const fresh: SelectionColor[] = []
    // Only colours that no earlier group had are sorted by hex and appended. If the first group
    // has red and the second has red and blue, red keeps its place and gains uses, and blue
    // follows.
    for (const [key, color] of gather(group)) {
      const before = known.get(key)
      if (before) before.uses.push(...color.uses)
      else fresh.push(color)
    }
    for (const color of fresh.sort(byHex)) known.set(color.key, color)
  }
  return byRank([...known.values()], new Map(groups.flat().map((node) => [node.guid, node])))
}

export interface SelectionColors {
  show: boolean
  colors: SelectionColor[]
  overLimit: boolean
}

/** One layer without anything in it shows its colours as its fills and strokes already. */
export const showSelectionColors = (visible: number, inside: number): boolean => visible + inside > 1

export function selectionColorsOf(
  engine: Engine,
  nodes: readonly NodeRecord[],
  max: number,
): SelectionColors {
  // The groups are built from this filtered list, so `visible[at]` below is the layer that belongs
  // to `groups[at]`.
  const visible = nodes.filter((node) => node.visible !== false)
  const groups = readInsideGroups(
    engine,
    visible.map((node) => node.guid),
    max,
  )
  if (!groups) return { show: false, colors: [], overLimit: true }
  const inside = groups.reduce((count, group) => count + group.length, 0)
  return {
    show: showSelectionColors(visible.length, inside),
    // a layer inside another selected one is met twice, and counts once
    colors: collectSelectionColors(unique(groups.map((group, at) => [...group, visible[at] as NodeRecord]))),
    overLimit: false,
  }
}

function unique(groups: readonly (readonly NodeRecord[])[]): NodeRecord[][] {
  const seen = new Set<string>()
  // `add` returns the set, which is truthy, so a layer is recorded and kept in one step. Groups a,
  // b and b, c become a, b and c; a group may end up empty but keeps its position.
  return groups.map((group) => group.filter(({ guid }) => !seen.has(guid) && seen.add(guid)))
}

/** The colours of the current page as CSS, the most used first. */
export function pageColors(ed: EditorController, max = 48): string[] {
  // A page over the limit gives null here, and so an empty list of colours.
  const groups = readInsideGroups(ed.engine, [ed.store.page], SELECTION_COLORS_MAX_NODES)
  const colors = [...gather(groups?.flat() ?? []).values()]
    .filter(({ gradient }) => !gradient)
    .sort((a, b) => b.uses.length - a.uses.length)
    .map(({ color, opacity }) => swatchText(color, opacity))
  // Different keys can lead to the same CSS text, for example a variable and a plain colour. The
  // set keeps the first, which has the most uses.
  return [...new Set(colors)].slice(0, max)
}
