import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import { rgbToHex } from '../../../../shared/design/color.ts'
import { isIdInsideInstance, isShape, isText } from '../../../../shared/document/layer-kinds.ts'
import { decodeNetwork } from '../../../../shared/look/network.ts'
import { colorVariableId } from '../../../../shared/variables/records.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isGradientType, type Paint } from '../../images/paints.ts'
import { colorToCss } from '../paints/swatches.ts'
import type { PaintField } from '../variables/field-bindings.ts'

/** The maximum number of layers whose colours are read without asking the user. */
export const SELECTION_COLORS_MAX_NODES = 5000
/** The maximum number of layers whose colours are read after the user has agreed to it. */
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
  /** The paint's index in its list. */
  index: number
  /**
   * The id of the part's style, if the paint only belongs to a part of a text or an area of a shape. Undefined if the
   * paint belongs to the whole layer.
   */
  run?: number
}
export interface SelectionColor {
  key: string
  color: Color
  opacity: number
  variable?: string
  gradient?: Paint
  /** The id of the style from which all uses of this colour come, if there is one. */
  style?: string
  uses: ColorUse[]
}

const COLOR_FIELDS = [
  'fillPaints',
  'strokePaints',
  'visible',
  'mask',
  'styleIdForFill',
  'styleIdForStrokeFill',
  'textData',
  'vectorData',
]

type StyleOverrides = NonNullable<NonNullable<NodeRecord['textData']>['styleOverrideTable']>

/** Returns the styles of parts of a text or areas of a shape that differ from the layer's own style. */
export const styleOverridesOf = ({
  textData,
  vectorData,
}: Pick<NodeRecord, 'textData' | 'vectorData'>): StyleOverrides =>
  (textData ?? vectorData)?.styleOverrideTable ?? []

const round = (value: number) => Math.round(value * 1000)
const colorKey = (color: Omit<Color, 'a'>, opacity: number): string => `${rgbToHex(color)} ${round(opacity)}`
const gradientKey = ({ type, stops }: Paint): string =>
  [
    type,
    ...(stops ?? []).map(({ color, position }) => `${colorKey(color, color.a ?? 1)}@${round(position)}`),
  ].join()

/**
 * Returns the visible layers inside each of the given layers, from back to front, and the total number of layers.
 * Returns null if there are more than `maxNodes`.
 */
function readVisibleDescendants(
  engine: Engine,
  layerIds: readonly string[],
  maxNodes: number,
): { groups: NodeRecord[][]; count: number } | null {
  const rows = engine.readNodes(layerIds, {
    fields: COLOR_FIELDS,
    childIds: true,
    subtree: true,
    visibleOnly: true,
    // Don't wait for layout, because colours don't depend on it. On a large page that was just opened, layout can take
    // a second.
    rough: true,
    limit: maxNodes + 1,
  })
  if (rows.length > maxNodes) return null
  const byId = new Map(rows.map((row) => [row.guid, row]))
  const inside = (node: NodeRecord | undefined, found: NodeRecord[]): NodeRecord[] => {
    // Skip the layers inside a boolean operation, because their own paints aren't drawn.
    if (!node || node.visible === false || node.type === 'BOOLEAN_OPERATION') return found
    for (const id of node.childIds ?? []) {
      const child = byId.get(id)
      if (child && child.visible !== false) inside(child, found).push(child)
    }
    return found
  }
  return { groups: layerIds.map((ref) => inside(byId.get(ref), [])), count: rows.length }
}

type PaintColor = Omit<SelectionColor, 'uses' | 'style'>
// Caches the colour of each paint. Layers that were painted together share their paint objects.
const colorsOfPaints = new WeakMap<Paint, PaintColor | null>()

function cachedColorOf(paint: Paint): PaintColor | null {
  let found = colorsOfPaints.get(paint)
  if (found === undefined)
    colorsOfPaints.set(paint, (found = paint.visible === false ? null : readColorOf(paint)))
  return found
}

function readColorOf(paint: Paint): PaintColor | null {
  const { color, opacity = 1 } = paint
  if (isGradientType(paint.type)) {
    const first = paint.stops?.[0]?.color
    return first ? { key: gradientKey(paint), color: { ...first, a: 1 }, opacity, gradient: paint } : null
  }
  if (paint.type !== 'SOLID' || !color) return null
  const variable = colorVariableId(paint)
  return variable
    ? { key: `var:${variable}`, color: { ...color, a: color.a ?? 1 }, opacity, variable }
    : { key: colorKey(color, opacity), color: { ...color, a: 1 }, opacity }
}

type CollectedColor = SelectionColor & {
  /** Determines the order of the list: first colours from variables, then those from styles, then all others. */
  rank: number
}
interface PaintList extends Pick<ColorUse, 'field' | 'run'> {
  paints: readonly Paint[]
  style?: string
}

/**
 * Returns the ids of the styles that the characters of a text or the areas of a shape use. 0 means the style of the
 * layer itself.
 */
function usedStyleOverrideIds(engine: Engine, { textData, vectorData }: NodeRecord): readonly number[] {
  if (textData) {
    const { characters = '', characterStyleIDs: ids = [] } = textData
    return ids.length < characters.length ? [0] : ids
  }
  const bytes = vectorData?.vectorNetworkBlob === undefined ? null : engine.blob(vectorData.vectorNetworkBlob)
  return (bytes && decodeNetwork(bytes)?.regions.map(({ style }) => style)) ?? [0]
}

/** Returns all lists of paints in a layer: its fills, those of parts with their own fills, and its strokes. */
function paintLists(engine: Engine, node: NodeRecord): PaintList[] {
  const { fillPaints, strokePaints } = node
  const lists: PaintList[] = []
  // In an instance, the areas of a shape can't be changed, so leave them out.
  const colored =
    isIdInsideInstance(node.guid) && node.vectorData
      ? []
      : styleOverridesOf(node).filter((run) => run.fillPaints)
  const own = new Set(colored.map(({ styleID }) => styleID))
  const covered = own.size > 0 && usedStyleOverrideIds(engine, node).every((id) => own.has(id))
  if (fillPaints && !covered)
    lists.push({ field: 'fillPaints', paints: fillPaints, style: node.styleIdForFill?.guid })
  for (const { styleID: run, fillPaints: paints = [], styleIdForFill } of colored)
    lists.push({ field: 'fillPaints', run, paints, style: styleIdForFill?.guid })
  if (strokePaints)
    lists.push({ field: 'strokePaints', paints: strokePaints, style: node.styleIdForStrokeFill?.guid })
  return lists
}

/** Whether two layers share their paint lists. This is common for layers that were painted together. */
const sharePaints = (a: NodeRecord, b: NodeRecord) =>
  a.fillPaints === b.fillPaints &&
  a.strokePaints === b.strokePaints &&
  a.mask === b.mask &&
  a.styleIdForFill === b.styleIdForFill &&
  a.styleIdForStrokeFill === b.styleIdForStrokeFill &&
  !styleOverridesOf(a).length &&
  !styleOverridesOf(b).length

/** Collects the colours of layers and where they are used. */
class ColorCollector {
  constructor(private readonly engine: Engine) {}
  readonly #byKey = new Map<string, CollectedColor>()
  #last: { node: NodeRecord; places: { color: CollectedColor; field: PaintField; index: number }[] } | null =
    null

  /**
   * Adds the colours of some layers. Returns the colours that are new to this collector, in the order in which they
   * were found.
   */
  add(nodes: readonly NodeRecord[], fresh: CollectedColor[] = []): CollectedColor[] {
    for (const node of nodes) this.addLayer(node, fresh)
    return fresh
  }

  addLayer(node: NodeRecord, newColors: CollectedColor[]): void {
    const { guid } = node
    if (this.#last && sharePaints(this.#last.node, node)) {
      for (const { color, field, index } of this.#last.places) color.uses.push({ guid, field, index })
      return
    }
    this.#last = { node, places: [] }
    if (node.mask === true) return
    for (const { field, run, paints, style } of paintLists(this.engine, node)) {
      // A colour only represents a style if it is the style's only paint.
      const alone = paints.length === 1 ? style : undefined
      for (const [index, paint] of paints.entries()) {
        const color = cachedColorOf(paint)
        if (!color) continue
        let entry = this.#byKey.get(color.key)
        if (!entry) {
          this.#byKey.set(color.key, (entry = { ...color, style: alone, uses: [], rank: 2 }))
          newColors.push(entry)
        } else if (entry.style !== alone) entry.style = undefined
        entry.uses.push({ guid, field, index, ...(run !== undefined && { run }) })
        entry.rank = Math.min(entry.rank, paint.colorVar?.dataType === 'ALIAS' ? 0 : style ? 1 : 2)
        this.#last.places.push({ color: entry, field, index })
      }
    }
  }
}

const byHex = (a: SelectionColor, b: SelectionColor) =>
  rgbToHex(a.color) < rgbToHex(b.color) ? -1 : rgbToHex(a.color) > rgbToHex(b.color) ? 1 : 0

export interface SelectionColors {
  show: boolean
  colors: SelectionColor[]
  overLimit: boolean
}

/**
 * Whether to show the section. For a single layer without children, it would only repeat the sections for fills and
 * strokes.
 */
const showSelectionColors = (visible: number, inside: number): boolean => visible + inside > 1

export const canHaveChildren = ({ type }: NodeRecord): boolean => !isShape(type) && !isText(type)

/** The number of selected layers to read before the page gets time for other work. */
const LAYERS_PER_TURN = 100

const OVER_LIMIT: SelectionColors = { show: false, colors: [], overLimit: true }

/**
 * Collects the colours of the selected layers and of everything inside them. Pauses in between if there are many
 * layers. No layer is counted twice, because a selected layer is never inside another one.
 */
export function* collectColorsInTurns(
  engine: Engine,
  nodes: readonly NodeRecord[],
  max: number,
): Generator<void, SelectionColors> {
  const visible = nodes.filter((node) => node.visible !== false)
  let room = max - visible.length
  if (room < 0) return OVER_LIMIT
  const known = new ColorCollector(engine)
  const colors: CollectedColor[] = []
  let inside = 0
  for (let from = 0; from < visible.length; from += LAYERS_PER_TURN) {
    if (from > 0) yield
    const some = visible.slice(from, from + LAYERS_PER_TURN)
    const holders = some.filter(canHaveChildren).map(({ guid }) => guid)
    const read = holders.length > 0 ? readVisibleDescendants(engine, holders, room + holders.length) : null
    if (holders.length > 0 && !read) return OVER_LIMIT
    room -= (read?.count ?? 0) - holders.length
    let next = 0
    for (const node of some) {
      const group = read && canHaveChildren(node) ? (read.groups[next++] ?? []) : []
      inside += group.length
      const found = known.add(group)
      known.addLayer(node, found)
      if (found.length > 0) colors.push(...found.sort(byHex))
    }
  }
  colors.sort((a, b) => a.rank - b.rank)
  const parts = colors.some(({ uses }) => uses.some(({ run }) => run !== undefined))
  return { show: parts || showSelectionColors(visible.length, inside), colors, overLimit: false }
}

export function collectColors(
  engine: Engine,
  nodes: readonly NodeRecord[],
  maxNodes: number,
): SelectionColors {
  const turns = collectColorsInTurns(engine, nodes, maxNodes)
  for (;;) {
    const turn = turns.next()
    if (turn.done) return turn.value
  }
}

/** Returns the colours of the current page as CSS values, the most used first. */
export function mostUsedPageColors(ed: EditorController, maxColors = 48): string[] {
  const read = readVisibleDescendants(ed.engine, [ed.store.page], SELECTION_COLORS_MAX_NODES)
  const colors = new ColorCollector(ed.engine)
    .add(read?.groups.flat() ?? [])
    .filter(({ gradient }) => !gradient)
    .sort((a, b) => b.uses.length - a.uses.length)
    .map(({ color, opacity }) => colorToCss(color, opacity))
  return [...new Set(colors)].slice(0, maxColors)
}
