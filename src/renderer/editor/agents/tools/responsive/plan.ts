import type { NodeRecord } from '../../../../../../engine/index.ts'
import { visiblePaints } from '../../../../../shared/dev/paints.ts'
import {
  isFlow,
  isGroup,
  isInstance,
  isSizedByContent,
  isText,
} from '../../../../../shared/document/kinds.ts'
import { hugs, type SizingNode, sizingChanges, sizingOf } from '../../../../../shared/geometry/sizing.ts'
import type { LayerTree } from '../reading/trees.ts'
import { isBox, isDrawing } from './drawings.ts'
import { boxOf, readingOrder } from './reading-order.ts'

/**
 * How a design for one width reads at another. Everything follows from the layers as they are and the new width, so
 * a whole page is worked out without asking the engine in between.
 */

type Fields = Partial<NodeRecord>
type Box = ReturnType<typeof boxOf>

export interface Plan {
  /** Containers before what lies in them, which would be stretched with them afterwards. */
  writes: { id: string; fields: Fields }[]
  /** Containers whose layers come in another order, from the back. */
  orders: { parent: string; before: string[]; after: string[] }[]
  /** Layers that cover their container, whatever size that comes to have. */
  backs: { id: string; parent: string }[]
  /** Drawings that were too wide. */
  scales: { id: string; factor: number }[]
  notes: string[]
  /** Frames that were made of a shape and what lies on it. */
  grounds: ReadonlySet<string>
}

const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const DEEPEST = 6
/** Lower grounds are buttons and badges, in px. They stay as wide as they are. */
const BUTTON_HEIGHT = 80
/** Larger things are no icons, in px. */
const ICON = 32

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

export function mobileFontSize(size: number, ratio: number): number {
  if (ratio >= 0.8 || size <= 18) return size
  if (size <= 24) return Math.max(16, Math.round(size * 0.9))
  if (size <= 40) return Math.max(20, Math.round(size * 0.75))
  if (size <= 64) return clamp(Math.round(size * 0.6), 28, 40)
  return clamp(Math.round(size * 0.5), 32, 44)
}

const TEXT_SIDES: Readonly<Record<string, 'CENTER' | 'RIGHT'>> = { CENTER: 'CENTER', MAX: 'RIGHT' }

const isFrameLike = (node: NodeRecord) => (node.type === 'FRAME' && !isGroup(node)) || node.type === 'SYMBOL'
/** Grids are laid out anew: their columns belong to the old width. */
export const hasLayout = ({ stackMode }: NodeRecord) => stackMode === 'HORIZONTAL' || stackMode === 'VERTICAL'
const hasPicture = ({ fillPaints }: NodeRecord) =>
  (fillPaints ?? []).some(({ type, visible }) => type === 'IMAGE' && visible !== false)
export const isShown = ({ node }: LayerTree) => node.visible !== false
export const isFree = ({ node }: LayerTree) => node.stackPositioning === 'ABSOLUTE'

export function planVariant(root: LayerTree, width: number, grounds: ReadonlySet<string> = new Set()): Plan {
  const plan: Plan = { writes: [], orders: [], backs: [], scales: [], notes: [], grounds }
  const ratio = width / Math.max(1, root.node.size?.x ?? width)
  const fields = container(plan, root, width, width, ratio, 0, true)
  plan.writes.push({ id: root.node.guid, fields })
  plan.writes.reverse()
  return plan
}

/** Sides, where the right and lower ones may follow the others. */
export const paddingOf = (node: Fields) => {
  const { stackHorizontalPadding: left = 0, stackVerticalPadding: top = 0 } = node
  return { left, top, right: node.stackPaddingRight ?? left, bottom: node.stackPaddingBottom ?? top }
}

const padded = (left: number, right: number, top: number, bottom: number): Fields => ({
  stackHorizontalPadding: left,
  stackPaddingRight: right,
  stackVerticalPadding: top,
  stackPaddingBottom: bottom,
})

/** Where a child stood before: its container as it was, and whether rows around it became columns. */
interface Before {
  parent: NodeRecord
  turned: boolean
}

/** What a container is given. `target` is what it gets at most, `actual` how wide it comes to stand, `fixed` whether its content has no say in that. */
function container(
  plan: Plan,
  tree: LayerTree,
  target: number,
  actual: number,
  ratio: number,
  depth: number,
  fixed: boolean,
  turned = false,
): Fields {
  const { node } = tree
  const layout = hasLayout(node)
  const fields = layout ? reflow(plan, tree, target, ratio, depth) : stack(plan, tree, target, depth)
  const now = { ...node, ...fields }
  if (fixed) {
    const own = now.stackMode === 'VERTICAL' ? 'stackCounterSizing' : 'stackPrimarySizing'
    fields[own] = now[own] = 'FIXED'
  }
  const { left, right } = paddingOf(now)
  const inner = Math.max(1, actual - left - right)
  const isTurned = isFlow(node.stackMode) && node.stackMode !== now.stackMode
  // a cell with a single text turns with its line
  const before = { parent: node, turned: isTurned || (turned && tree.children.length === 1) }
  const share = now.stackMode === 'HORIZONTAL' && now.stackWrap !== 'WRAP' ? shareOf(tree, now, inner) : inner
  const backs = new Set(layout ? [] : backgrounds(tree).map((each) => each.node.guid))
  for (const each of tree.children)
    if (isShown(each) && !backs.has(each.node.guid) && (!layout || !isFree(each)))
      child(plan, each, now, fillsWidth(each, node) ? share : inner, ratio, depth + 1, before)
  return fields
}

export const fillsWidth = ({ node }: LayerTree, parent: Fields) =>
  sizingOf(node as SizingNode, parent as SizingNode, 'x') === 'FILL'

/** What is left in a row for each layer that fills it. */
export function shareOf({ children }: LayerTree, row: Fields, inner: number): number {
  const items = children.filter((each) => isShown(each) && !isFree(each))
  const fillers = items.filter((each) => fillsWidth(each, row))
  if (fillers.length === 0) return inner
  const others = items.filter((each) => !fillers.includes(each))
  const taken = others.reduce((sum, { node }) => sum + (node.size?.x ?? 0), 0)
  const between = (row.stackSpacing ?? 0) * (items.length - 1)
  return Math.max(1, (inner - taken - between) / fillers.length)
}

/** Layers as large as what they lie in. */
function backgrounds({ node, children }: LayerTree): LayerTree[] {
  if (children.length < 2) return []
  const { width, height } = boxOf(node)
  return children.filter(
    ({ node: { size } }) => (size?.x ?? 0) >= width * 0.9 && (size?.y ?? 0) >= height * 0.9,
  )
}

/** Layers that were placed by hand come one below the other. */
function stack(plan: Plan, tree: LayerTree, target: number, depth: number): Fields {
  const { node, children } = tree
  const isRoot = depth === 0
  const backs = backgrounds(tree)
  const flow = readingOrder(
    children.filter((each) => isShown(each) && !backs.includes(each)).map((each) => each.node),
  )
  const boxes = flow.map(boxOf)
  const gaps = boxes.slice(1).map(({ y }, i) => y - boxes[i]!.y - boxes[i]!.height)
  // a grid says it itself, also where it had one row
  const own = node.stackMode === 'GRID' ? [node.gridRowGap ?? 0] : []
  const gap = Math.min(24, ...[...own, ...gaps].filter((each) => each > 0))
  const least = Math.min(24, ...boxes.map(({ x }) => x))
  const side = Math.round(clamp(least || 20, 16, 24))
  const ends = Math.max(side, 24)
  const before = children.map((each) => each.node.guid)
  const first = [...backs.map((each) => each.node.guid), ...flow.map(({ guid }) => guid)]
  const after = [...first, ...before.filter((id) => !first.includes(id))]
  if (after.some((id, i) => id !== before[i])) plan.orders.push({ parent: node.guid, before, after })
  for (const { node: back } of backs) {
    plan.backs.push({ id: back.guid, parent: node.guid })
    // until then nothing stretches them
    const fields: Fields = {
      stackPositioning: 'ABSOLUTE',
      horizontalConstraint: 'MIN',
      verticalConstraint: 'MIN',
    }
    plan.writes.push({ id: back.guid, fields })
  }
  const room = isRoot ? padded(side, side, ends, ends) : roomIn(plan, node, backs, boxes, target)
  if (!isRoot && isBar(node, boxes, target, room))
    return { ...BAR, ...room, stackSpacing: LEAST_GAP, size: { x: target, y: node.size?.y ?? 100 } }
  if (isRoot) plan.notes.push(`stacked ${flow.length} layers vertically in reading order`)
  return {
    stackMode: 'VERTICAL',
    stackSpacing: clamp(Math.round(gap), 12, 32),
    ...room,
    stackPrimarySizing: HUG,
    stackCounterSizing: 'FIXED',
    stackPrimaryAlignItems: 'MIN',
    stackCounterAlignItems: 'MIN',
    ...((isRoot || (node.size?.x ?? target) > target) && { size: { x: target, y: node.size?.y ?? 100 } }),
  }
}

const LEAST_GAP = 12
const BAR: Fields = {
  stackMode: 'HORIZONTAL',
  stackPrimarySizing: 'FIXED',
  stackCounterSizing: HUG,
  stackPrimaryAlignItems: 'SPACE_BETWEEN',
  stackCounterAlignItems: 'CENTER',
}

/** A line of links or buttons, as over a page, that has room for all of them side by side. */
function isBar(node: NodeRecord, boxes: readonly Box[], target: number, room: Fields): boolean {
  const { width, height } = boxOf(node)
  const { left, right } = paddingOf(room)
  const taken = boxes.reduce((sum, box) => sum + box.width + LEAST_GAP, left + right - LEAST_GAP)
  const middle = Math.min(...boxes.map((box) => box.y + box.height))
  const isLine = boxes.length > 1 && boxes.every((box) => box.y < middle)
  return isLine && height <= BUTTON_HEIGHT && width > target && taken <= target
}

/** Only where something is seen behind them need layers keep away from the edges. */
function roomIn(
  plan: Plan,
  node: NodeRecord,
  backs: readonly LayerTree[],
  boxes: readonly Box[],
  target: number,
): Fields {
  const isSeen = backs.length > 0 || isPainted(node)
  if (node.stackMode !== 'GRID' && boxes.length > 0 && (isSeen || plan.grounds.has(node.guid)))
    return roomOn(node, boxes, target)
  const { left, right, top, bottom } = paddingOf(node.stackMode === 'GRID' ? node : {})
  return padded(Math.min(left, 24), Math.min(right, 24), Math.min(top, 32), Math.min(bottom, 32))
}

/** As far from the edges as they lay by hand, but for the rest of a ground that was as high as its neighbours. */
function roomOn({ size }: NodeRecord, boxes: readonly Box[], target: number): Fields {
  const { x: width = 0, y: height = 0 } = size ?? {}
  const most =
    height <= BUTTON_HEIGHT && width <= target ? Number.POSITIVE_INFINITY : width > target ? 24 : 32
  const room = (value: number) => Math.round(clamp(value, 0, most))
  const left = room(Math.min(...boxes.map(({ x }) => x)))
  const right = room(width - Math.max(...boxes.map((box) => box.x + box.width)))
  const top = Math.min(...boxes.map(({ y }) => y))
  const bottom = height - Math.max(...boxes.map((box) => box.y + box.height))
  return padded(left, Math.min(left, right), room(top), room(bottom))
}

/** Sections that reach from edge to edge keep what is in them away from there. */
function hasOwnSides({ node, children }: LayerTree): boolean {
  const { left, right } = paddingOf(node)
  if (hasLayout(node)) return (left > 0 && right > 0) || (children.length > 0 && children.every(hasOwnSides))
  return isFrameLike(node) ? isPainted(node) : hasPicture(node)
}

/** A button, whose words stand in its middle however wide it is, with icons beside them or not. */
const isLabelled = ({ node, children }: LayerTree) => {
  const icons = children.filter((each) => !isText(each.node.type))
  return (
    hugs(node as SizingNode, 'x') &&
    children.length - icons.length === 1 &&
    icons.every(({ node: { size } }) => Math.max(size?.x ?? 0, size?.y ?? 0) <= ICON)
  )
}

/** What was as wide as its content stood where its column put it, and holds its content there now. */
function heldBy(parent: Fields, node: NodeRecord, now: Fields): Fields {
  const side = parent.stackMode === 'VERTICAL' ? parent.stackCounterAlignItems : undefined
  if ((side !== 'CENTER' && side !== 'MAX') || !hasLayout(node) || !hugs(node as SizingNode, 'x')) return {}
  const isRow = (now.stackMode ?? node.stackMode) === 'HORIZONTAL'
  return isRow ? { stackPrimaryAlignItems: side } : { stackCounterAlignItems: side }
}

const endsOf = (node: NodeRecord): Fields => {
  const { top, bottom } = paddingOf(node)
  return { stackVerticalPadding: top, stackPaddingBottom: bottom }
}

/** The least share of a line that its words need. */
const LEAST_SHARE = 0.3
/** The least that each needs of several that fill a table's line, or a row of cards, in px. */
const [LEAST_CELL, LEAST_CARD] = [120, 200]

/** A row in which some take what the others leave, and go on doing so while that is enough. */
export function isElastic(tree: LayerTree, items: readonly LayerTree[], row: Fields, room: number): boolean {
  const fillers = items.filter((each) => fillsWidth(each, tree.node)).length
  if (fillers === 0) return false
  const share = shareOf(tree, row, room)
  const isLow = (tree.node.size?.y ?? 0) <= BUTTON_HEIGHT
  if (!isLow) return share >= LEAST_CARD
  return fillers > 1 ? share >= LEAST_CELL : share >= room * LEAST_SHARE
}

/** Auto layout shrinks its room, and a row that no longer fits wraps or becomes a column. */
function reflow(plan: Plan, tree: LayerTree, target: number, ratio: number, depth: number): Fields {
  const { node, children } = tree
  const isRoot = depth === 0
  const k = clamp(ratio, 0.5, 1)
  const scaled = (value: number, most: number) => Math.min(most, Math.round(value * k))
  const old = paddingOf(node)
  const reachesEdges = children.length > 0 && children.every(hasOwnSides)
  const least = isRoot && !reachesEdges ? 16 : 0
  const side = (value: number) => scaled(value, 24) || least
  const [left, right] = [side(old.left), side(old.right)]
  const gap = scaled(node.stackSpacing ?? 0, 32)
  const fields: Fields = {
    ...padded(left, right, scaled(old.top, 32), scaled(old.bottom, 32)),
    stackSpacing: gap,
    ...(isRoot && { size: { x: target, y: node.size?.y ?? 100 } }),
  }
  // it would keep its old width, however narrow what is around it
  const smallest = node.minSize?.value
  if (smallest && (smallest.x ?? 0) > target) fields.minSize = { value: { x: 0, y: smallest.y ?? 0 } }
  if (node.stackMode === 'VERTICAL') return { ...fields, stackPrimarySizing: HUG }
  const inRow = children.filter((each) => isShown(each) && !isFree(each))
  const items = inRow.map((each) => each.node.size?.x ?? 0)
  const between = gap * Math.max(0, items.length - 1)
  const total = items.reduce((sum, each) => sum + each, 0) + between
  if (isElastic(tree, inRow, { ...node, ...fields }, target - left - right))
    return isRoot ? { ...fields, stackCounterSizing: HUG } : fields
  if (total <= target - left - right) return fields
  const name = node.name ?? ''
  const twoFit = 2 * Math.max(...items) + gap <= target - left - right
  // lines that wrap already do so earlier
  if (node.stackWrap === 'WRAP' && twoFit)
    return { ...fields, stackCounterSpacing: scaled(node.stackCounterSpacing ?? 0, 32) }
  // instances keep their width, and would leave half of a column empty
  const keepWidth = twoFit && inRow.every((each) => isInstance(each.node))
  if (items.length >= 3 && (keepWidth || items.every((each) => each <= 180))) {
    plan.notes.push(`wrapped the row "${name}"`)
    // the rows below the first would be cut
    return { ...fields, stackWrap: 'WRAP', stackCounterSpacing: gap || 12, stackCounterSizing: HUG }
  }
  plan.notes.push(`stacked the row "${name}"`)
  return {
    ...fields,
    stackMode: 'VERTICAL',
    stackWrap: 'NO_WRAP',
    stackPrimarySizing: HUG,
    stackCounterSizing: 'FIXED',
    stackPrimaryAlignItems: 'MIN',
    stackCounterAlignItems: 'MIN',
    stackSpacing: clamp(gap || 16, 12, 24),
  }
}

const sized = (node: Fields, parent: Fields, axis: 'x' | 'y', mode: 'FILL' | 'HUG') =>
  sizingChanges(node as SizingNode, parent as SizingNode, axis, mode).node as Fields

function child(
  plan: Plan,
  tree: LayerTree,
  parent: Fields,
  inner: number,
  ratio: number,
  depth: number,
  before: Before,
) {
  const { node, children } = tree
  const { width: w, height: h } = boxOf(node)
  const isColumn = parent.stackMode === 'VERTICAL'
  // a column that is as wide as its content stays so
  const isSmall = plan.grounds.has(node.guid) && h <= BUTTON_HEIGHT
  const fills = w > inner || (isColumn && !hugs(parent as SizingNode, 'x') && !isSmall)
  const fields: Fields = {}
  // what filled a row's width would now fill a column's height
  if (before.parent.stackMode !== parent.stackMode && node.stackChildPrimaryGrow)
    fields.stackChildPrimaryGrow = 0
  const filled = fillsWidth(tree, before.parent)
  if (isText(node.type)) {
    Object.assign(fields, text(plan, node, parent, ratio, fills))
    // figures that stood at the end of a line begin one now
    if (before.turned && node.textAlignHorizontal === 'RIGHT') fields.textAlignHorizontal = 'LEFT'
  } else if (isSizedByContent(node) || (!isMadeBox(plan, tree) && isDrawing(tree))) {
    if (w > inner) plan.scales.push({ id: node.guid, factor: inner / w })
  } else if (isFrameLike(node) && children.length > 0 && depth < DEEPEST) {
    const most = Math.min(w, inner)
    const inside = container(plan, tree, most, fills ? inner : most, ratio, depth, fills, before.turned)
    const { size: _, ...layout } = inside
    Object.assign(fields, layout)
    // a finger needs as much room as a pointer
    if (h <= BUTTON_HEIGHT && isLabelled(tree)) Object.assign(fields, endsOf(node))
    if (fills) {
      Object.assign(fields, sized({ ...node, ...fields }, parent, 'x', 'FILL'))
      if (node.stackMode === 'HORIZONTAL' && isLabelled(tree) && isPainted(node))
        fields.stackPrimaryAlignItems = 'CENTER'
      else Object.assign(fields, heldBy(parent, node, fields))
    }
    if (w > inner) fields.size = { x: inner, y: h }
    // equally high ones in a row stay so
    if (isColumn || sizingOf(node as SizingNode, parent as SizingNode, 'y') !== 'FILL')
      Object.assign(fields, sized({ ...node, ...fields }, parent, 'y', 'HUG'))
  } else if (isColumn && isSpacer(tree)) fields.size = { x: w, y: 1 }
  else {
    Object.assign(fields, scaled(plan, node, parent, inner))
    // what stood side by side, as wide as there was room, does so one below the other
    if (isColumn && filled && isInstance(node)) Object.assign(fields, sized(node, parent, 'x', 'FILL'))
    // its words break into more lines
    if (w > inner && isInstance(node) && node.stackMode === 'VERTICAL')
      Object.assign(fields, sized({ ...node, ...fields }, parent, 'y', 'HUG'))
  }
  if (Object.keys(fields).length > 0) plan.writes.push({ id: node.guid, fields })
}

/** Buttons and cards that were a box with words on it. */
const isMadeBox = ({ grounds }: Plan, { node, children: [ground] }: LayerTree) =>
  grounds.has(node.guid) && ground !== undefined && isBox(ground)

const isPainted = ({ fillPaints, strokePaints }: NodeRecord) =>
  visiblePaints(fillPaints).length + visiblePaints(strokePaints).length > 0

/** Holds other layers apart, as far as its column is high. */
const isSpacer = ({ node, children }: LayerTree) =>
  isFrameLike(node) && children.length === 0 && !isPainted(node) && (node.stackChildPrimaryGrow ?? 0) > 0

function text(plan: Plan, node: NodeRecord, parent: Fields, ratio: number, fills: boolean): Fields {
  const { fontSize: size = 12, lineHeight } = node
  const fields: Fields = {}
  const next = mobileFontSize(size, ratio)
  if (next !== size) {
    fields.fontSize = next
    if (lineHeight?.units === 'PIXELS')
      fields.lineHeight = { value: Math.round(((lineHeight.value ?? 0) * next) / size), units: 'PIXELS' }
    if (size >= 32)
      plan.notes.push(`heading "${(node.textData?.characters ?? '').slice(0, 24)}" ${size} → ${next}`)
  }
  return fills ? { ...fields, ...filling(node, parent) } : fields
}

/** A text takes the width that it is given, and its words as many lines as they need. */
export function filling(node: NodeRecord, parent: Fields): Fields {
  const fields: Fields = { ...sized(node, parent, 'x', 'FILL'), textAutoResize: 'HEIGHT' }
  // words that were as wide as they are long stood where their column put them
  const side = parent.stackMode === 'VERTICAL' ? TEXT_SIDES[parent.stackCounterAlignItems ?? ''] : undefined
  if (side && node.textAutoResize === 'WIDTH_AND_HEIGHT') fields.textAlignHorizontal = side
  return fields
}

/** Pictures, shapes, instances and what lies too deep keep their form. */
function scaled(plan: Plan, node: NodeRecord, parent: Fields, inner: number): Fields {
  const { width: w, height: h } = boxOf(node)
  const picture = hasPicture(node)
  const isWide = picture && parent.stackMode === 'VERTICAL' && w >= inner * 0.6 && w !== inner
  if (w <= 0 || !(w > inner || isWide)) return {}
  if (w > inner && picture)
    plan.notes.push(`scaled the image "${node.name ?? ''}" to ${Math.round(inner)} wide`)
  return { size: { x: Math.round(inner), y: Math.round((h * inner) / w) } }
}
