import type { NodeRecord } from '../../../../../../engine/index.ts'
import { visiblePaints } from '../../../../../shared/dev/paints.ts'
import {
  isAutoLayoutMode,
  isGroup,
  isInstance,
  isSizedByContent,
  isText,
} from '../../../../../shared/document/layer-kinds.ts'
import {
  hugsContent,
  type SizingNode,
  sizingChanges,
  sizingOf,
} from '../../../../../shared/geometry/sizing.ts'
import type { LayerTree } from '../reading/trees.ts'
import { isBox, isIndivisibleGraphic } from './drawings.ts'
import { boxOf, sortInReadingOrder } from './reading-order.ts'

/**
 * Plans how to adapt a design to another width. This module only calculates the changes from the layers and the new
 * width. It doesn't call the engine.
 */

type Fields = Partial<NodeRecord>
type Box = ReturnType<typeof boxOf>

export interface VariantPlan {
  /**
   * New fields of layers. Containers come before their children. Otherwise, resizing a container would stretch children
   * that already have their new size.
   */
  writes: { id: string; fields: Fields }[]
  /** Containers whose children get a new order, from back to front. */
  orders: { parent: string; before: string[]; after: string[] }[]
  /** Background layers, which are resized to cover their whole container after everything else. */
  backs: { id: string; parent: string }[]
  /** Drawings that are too wide, with the factor by which to scale them. */
  scales: { id: string; factor: number }[]
  notes: string[]
  /** Ids of the frames that were created around a shape and the layers on it, such as a button and its label. */
  grounds: ReadonlySet<string>
}

const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const MAX_DEPTH = 6
/** A shape up to this height, in px, counts as a button or badge and keeps its width. */
const MAX_BUTTON_HEIGHT = 80
/** Largest size of an icon, in px. */
const MAX_ICON_SIZE = 32

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

export function mobileFontSize(size: number, widthRatio: number): number {
  if (widthRatio >= 0.8 || size <= 18) return size
  if (size <= 24) return Math.max(16, Math.round(size * 0.9))
  if (size <= 40) return Math.max(20, Math.round(size * 0.75))
  if (size <= 64) return clamp(Math.round(size * 0.6), 28, 40)
  return clamp(Math.round(size * 0.5), 32, 44)
}

const TEXT_SIDES: Readonly<Record<string, 'CENTER' | 'RIGHT'>> = { CENTER: 'CENTER', MAX: 'RIGHT' }

const isFrameLike = (node: NodeRecord) => (node.type === 'FRAME' && !isGroup(node)) || node.type === 'SYMBOL'
/**
 * Whether a layer is a row or column with auto layout. Grids don't count: their columns suit only the old width, so
 * they get a new layout.
 */
export const hasLayout = ({ stackMode }: NodeRecord) => stackMode === 'HORIZONTAL' || stackMode === 'VERTICAL'
const hasPicture = ({ fillPaints }: NodeRecord) =>
  (fillPaints ?? []).some(({ type, visible }) => type === 'IMAGE' && visible !== false)
export const isShown = ({ node }: LayerTree) => node.visible !== false
export const isAbsolute = ({ node }: LayerTree) => node.stackPositioning === 'ABSOLUTE'

export function planVariant(
  root: LayerTree,
  targetWidth: number,
  shapeFrameIds: ReadonlySet<string> = new Set(),
): VariantPlan {
  const plan: VariantPlan = {
    writes: [],
    orders: [],
    backs: [],
    scales: [],
    notes: [],
    grounds: shapeFrameIds,
  }
  const ratio = targetWidth / Math.max(1, root.node.size?.x ?? targetWidth)
  const fields = planContainer(plan, root, targetWidth, targetWidth, ratio, 0, true)
  plan.writes.push({ id: root.node.guid, fields })
  plan.writes.reverse()
  return plan
}

/** Returns the padding on all four sides. Right and bottom are the same as left and top unless they were set. */
export const paddingOf = (node: Fields) => {
  const { stackHorizontalPadding: left = 0, stackVerticalPadding: top = 0 } = node
  return { left, top, right: node.stackPaddingRight ?? left, bottom: node.stackPaddingBottom ?? top }
}

const paddingFields = (left: number, right: number, top: number, bottom: number): Fields => ({
  stackHorizontalPadding: left,
  stackPaddingRight: right,
  stackVerticalPadding: top,
  stackPaddingBottom: bottom,
})

/** The container of a layer before the change, and whether this container was a row that becomes a column. */
interface OriginalContainer {
  parent: NodeRecord
  turned: boolean
}

/**
 * Plans the layout of a container's children, and returns the container's own new fields.
 * - `maxWidth` is the width that the container may have at most.
 * - `actualWidth` is the width that it will have.
 * - `hasFixedWidth` means that this width doesn't depend on its contents.
 */
function planContainer(
  plan: VariantPlan,
  tree: LayerTree,
  maxWidth: number,
  actualWidth: number,
  widthRatio: number,
  depth: number,
  hasFixedWidth: boolean,
  isInTurnedRow = false,
): Fields {
  const { node } = tree
  const layout = hasLayout(node)
  const fields = layout
    ? planAutoLayout(plan, tree, maxWidth, widthRatio, depth)
    : planStackedLayout(plan, tree, maxWidth, depth)
  const now = { ...node, ...fields }
  if (hasFixedWidth) {
    const own = now.stackMode === 'VERTICAL' ? 'stackCounterSizing' : 'stackPrimarySizing'
    fields[own] = now[own] = 'FIXED'
  }
  const { left, right } = paddingOf(now)
  const inner = Math.max(1, actualWidth - left - right)
  const isTurned = isAutoLayoutMode(node.stackMode) && node.stackMode !== now.stackMode
  // If a cell in a row contains only one text, treat this text as if it were directly in the row.
  const before = { parent: node, turned: isTurned || (isInTurnedRow && tree.children.length === 1) }
  const share =
    now.stackMode === 'HORIZONTAL' && now.stackWrap !== 'WRAP' ? widthPerFiller(tree, now, inner) : inner
  const backs = new Set(layout ? [] : findBackgrounds(tree).map((each) => each.node.guid))
  for (const each of tree.children)
    if (isShown(each) && !backs.has(each.node.guid) && (!layout || !isAbsolute(each)))
      planChild(plan, each, now, fillsWidth(each, node) ? share : inner, widthRatio, depth + 1, before)
  return fields
}

export const fillsWidth = ({ node }: LayerTree, parent: Fields) =>
  sizingOf(node as SizingNode, parent as SizingNode, 'x') === 'FILL'

/** Divides the remaining space of a row among the layers that fill it, and returns the width of each. */
export function widthPerFiller({ children }: LayerTree, row: Fields, innerWidth: number): number {
  const items = children.filter((each) => isShown(each) && !isAbsolute(each))
  const fillers = items.filter((each) => fillsWidth(each, row))
  if (fillers.length === 0) return innerWidth
  const others = items.filter((each) => !fillers.includes(each))
  const taken = others.reduce((sum, { node }) => sum + (node.size?.x ?? 0), 0)
  const between = (row.stackSpacing ?? 0) * (items.length - 1)
  return Math.max(1, (innerWidth - taken - between) / fillers.length)
}

/** Returns the layers that cover nearly all of their container, and therefore serve as its background. */
function findBackgrounds({ node, children }: LayerTree): LayerTree[] {
  if (children.length < 2) return []
  const { width, height } = boxOf(node)
  return children.filter(
    ({ node: { size } }) => (size?.x ?? 0) >= width * 0.9 && (size?.y ?? 0) >= height * 0.9,
  )
}

/** Arranges layers that were placed by hand below each other, in reading order. */
function planStackedLayout(plan: VariantPlan, tree: LayerTree, maxWidth: number, depth: number): Fields {
  const { node, children } = tree
  const isRoot = depth === 0
  const backs = findBackgrounds(tree)
  const flow = sortInReadingOrder(
    children.filter((each) => isShown(each) && !backs.includes(each)).map((each) => each.node),
  )
  const boxes = flow.map(boxOf)
  const gaps = boxes.slice(1).map(({ y }, i) => y - boxes[i]!.y - boxes[i]!.height)
  // A grid has an explicit gap between its rows. Use it even if the grid had only one row, where no gap can be
  // measured.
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
    // Keep the background layers from being stretched with the container. They get their final size at the end.
    const fields: Fields = {
      stackPositioning: 'ABSOLUTE',
      horizontalConstraint: 'MIN',
      verticalConstraint: 'MIN',
    }
    plan.writes.push({ id: back.guid, fields })
  }
  const room = isRoot
    ? paddingFields(side, side, ends, ends)
    : paddingForStack(plan, node, backs, boxes, maxWidth)
  if (!isRoot && staysInOneLine(node, boxes, maxWidth, room))
    return { ...BAR_FIELDS, ...room, stackSpacing: MIN_GAP, size: { x: maxWidth, y: node.size?.y ?? 100 } }
  if (isRoot) plan.notes.push(`stacked ${flow.length} layers vertically in reading order`)
  return {
    stackMode: 'VERTICAL',
    stackSpacing: clamp(Math.round(gap), 12, 32),
    ...room,
    stackPrimarySizing: HUG,
    stackCounterSizing: 'FIXED',
    stackPrimaryAlignItems: 'MIN',
    stackCounterAlignItems: 'MIN',
    ...((isRoot || (node.size?.x ?? maxWidth) > maxWidth) && {
      size: { x: maxWidth, y: node.size?.y ?? 100 },
    }),
  }
}

const MIN_GAP = 12
const BAR_FIELDS: Fields = {
  stackMode: 'HORIZONTAL',
  stackPrimarySizing: 'FIXED',
  stackCounterSizing: HUG,
  stackPrimaryAlignItems: 'SPACE_BETWEEN',
  stackCounterAlignItems: 'CENTER',
}

/** Whether layers form a single line, such as a navigation bar, and still fit next to each other at the new width. */
function staysInOneLine(
  node: NodeRecord,
  boxes: readonly Box[],
  targetWidth: number,
  padding: Fields,
): boolean {
  const { width, height } = boxOf(node)
  const { left, right } = paddingOf(padding)
  const taken = boxes.reduce((sum, box) => sum + box.width + MIN_GAP, left + right - MIN_GAP)
  const middle = Math.min(...boxes.map((box) => box.y + box.height))
  const isLine = boxes.length > 1 && boxes.every((box) => box.y < middle)
  return isLine && height <= MAX_BUTTON_HEIGHT && width > targetWidth && taken <= targetWidth
}

/**
 * Returns the padding of a container. Its layers need some distance from the edges only if the container has a visible
 * background.
 */
function paddingForStack(
  plan: VariantPlan,
  node: NodeRecord,
  backgrounds: readonly LayerTree[],
  boxes: readonly Box[],
  targetWidth: number,
): Fields {
  const isSeen = backgrounds.length > 0 || isPainted(node)
  if (node.stackMode !== 'GRID' && boxes.length > 0 && (isSeen || plan.grounds.has(node.guid)))
    return paddingAround(node, boxes, targetWidth)
  const { left, right, top, bottom } = paddingOf(node.stackMode === 'GRID' ? node : {})
  return paddingFields(Math.min(left, 24), Math.min(right, 24), Math.min(top, 32), Math.min(bottom, 32))
}

/**
 * Returns padding that keeps layers as far from the container's edges as before, up to a maximum. Larger distances are
 * often only there because a card had to be as high as the ones next to it.
 */
function paddingAround({ size }: NodeRecord, boxes: readonly Box[], targetWidth: number): Fields {
  const { x: width = 0, y: height = 0 } = size ?? {}
  const most =
    height <= MAX_BUTTON_HEIGHT && width <= targetWidth
      ? Number.POSITIVE_INFINITY
      : width > targetWidth
        ? 24
        : 32
  const room = (value: number) => Math.round(clamp(value, 0, most))
  const left = room(Math.min(...boxes.map(({ x }) => x)))
  const right = room(width - Math.max(...boxes.map((box) => box.x + box.width)))
  const top = Math.min(...boxes.map(({ y }) => y))
  const bottom = height - Math.max(...boxes.map((box) => box.y + box.height))
  return paddingFields(left, Math.min(left, right), room(top), room(bottom))
}

/**
 * Whether a section has padding or a background, and so can be as wide as the screen without its contents touching the
 * edges.
 */
function hasOwnPadding({ node, children }: LayerTree): boolean {
  const { left, right } = paddingOf(node)
  if (hasLayout(node))
    return (left > 0 && right > 0) || (children.length > 0 && children.every(hasOwnPadding))
  return isFrameLike(node) ? isPainted(node) : hasPicture(node)
}

/**
 * Whether a container is a button: it contains one text, and perhaps icons. Its text must stay centred when the button
 * becomes wider.
 */
const isButton = ({ node, children }: LayerTree) => {
  const icons = children.filter((each) => !isText(each.node.type))
  return (
    hugsContent(node as SizingNode, 'x') &&
    children.length - icons.length === 1 &&
    icons.every(({ node: { size } }) => Math.max(size?.x ?? 0, size?.y ?? 0) <= MAX_ICON_SIZE)
  )
}

/**
 * Returns the alignment for the contents of a container that now fills its column. Before, the container was only as
 * wide as its contents, and the column aligned the whole container. Now its contents are aligned in the same way.
 */
function alignmentFromColumn(parent: Fields, node: NodeRecord, newFields: Fields): Fields {
  const side = parent.stackMode === 'VERTICAL' ? parent.stackCounterAlignItems : undefined
  if ((side !== 'CENTER' && side !== 'MAX') || !hasLayout(node) || !hugsContent(node as SizingNode, 'x'))
    return {}
  const isRow = (newFields.stackMode ?? node.stackMode) === 'HORIZONTAL'
  return isRow ? { stackPrimaryAlignItems: side } : { stackCounterAlignItems: side }
}

const verticalPaddingOf = (node: NodeRecord): Fields => {
  const { top, bottom } = paddingOf(node)
  return { stackVerticalPadding: top, stackPaddingBottom: bottom }
}

/** The smallest share of a row in which a text remains readable. */
const MIN_SHARE = 0.3
/** The smallest widths, in px, of a table cell and of a card, if several of them fill a row. */
const [LEAST_CELL, LEAST_CARD] = [120, 200]

/**
 * Whether a row can remain a row at the new width. It can if some of its layers fill the remaining space, and each of
 * these still gets enough of it.
 */
export function canStayRow(
  tree: LayerTree,
  items: readonly LayerTree[],
  row: Fields,
  availableWidth: number,
): boolean {
  const fillers = items.filter((each) => fillsWidth(each, tree.node)).length
  if (fillers === 0) return false
  const share = widthPerFiller(tree, row, availableWidth)
  const isLow = (tree.node.size?.y ?? 0) <= MAX_BUTTON_HEIGHT
  if (!isLow) return share >= LEAST_CARD
  return fillers > 1 ? share >= LEAST_CELL : share >= availableWidth * MIN_SHARE
}

/**
 * Plans the changes of a row or column. Its spacing is reduced, and a row that no longer fits wraps or becomes a
 * column.
 */
function planAutoLayout(
  plan: VariantPlan,
  tree: LayerTree,
  targetWidth: number,
  widthRatio: number,
  depth: number,
): Fields {
  const { node, children } = tree
  const isRoot = depth === 0
  const k = clamp(widthRatio, 0.5, 1)
  const scaled = (value: number, most: number) => Math.min(most, Math.round(value * k))
  const old = paddingOf(node)
  const reachesEdges = children.length > 0 && children.every(hasOwnPadding)
  const least = isRoot && !reachesEdges ? 16 : 0
  const side = (value: number) => scaled(value, 24) || least
  const [left, right] = [side(old.left), side(old.right)]
  const gap = scaled(node.stackSpacing ?? 0, 32)
  const fields: Fields = {
    ...paddingFields(left, right, scaled(old.top, 32), scaled(old.bottom, 32)),
    stackSpacing: gap,
    ...(isRoot && { size: { x: targetWidth, y: node.size?.y ?? 100 } }),
  }
  // Remove a minimum width that is larger than the new width.
  const smallest = node.minSize?.value
  if (smallest && (smallest.x ?? 0) > targetWidth) fields.minSize = { value: { x: 0, y: smallest.y ?? 0 } }
  if (node.stackMode === 'VERTICAL') return { ...fields, stackPrimarySizing: HUG }
  const inRow = children.filter((each) => isShown(each) && !isAbsolute(each))
  const items = inRow.map((each) => each.node.size?.x ?? 0)
  const between = gap * Math.max(0, items.length - 1)
  const total = items.reduce((sum, each) => sum + each, 0) + between
  if (canStayRow(tree, inRow, { ...node, ...fields }, targetWidth - left - right))
    return isRoot ? { ...fields, stackCounterSizing: HUG } : fields
  if (total <= targetWidth - left - right) return fields
  const name = node.name ?? ''
  const twoFit = 2 * Math.max(...items) + gap <= targetWidth - left - right
  // This row can already wrap. At the smaller width, it just breaks into more lines.
  if (node.stackWrap === 'WRAP' && twoFit)
    return { ...fields, stackCounterSpacing: scaled(node.stackCounterSpacing ?? 0, 32) }
  // Instances keep their width. In a column, half of the space would stay empty, so let the row wrap instead.
  const keepWidth = twoFit && inRow.every((each) => isInstance(each.node))
  if (items.length >= 3 && (keepWidth || items.every((each) => each <= 180))) {
    plan.notes.push(`wrapped the row "${name}"`)
    // The row now has several lines. With a fixed height, only the first one would be visible.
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

const sizingFields = (node: Fields, parent: Fields, axis: 'x' | 'y', mode: 'FILL' | 'HUG') =>
  sizingChanges(node as SizingNode, parent as SizingNode, axis, mode).node as Fields

function planChild(
  plan: VariantPlan,
  tree: LayerTree,
  parent: Fields,
  innerWidth: number,
  widthRatio: number,
  depth: number,
  original: OriginalContainer,
) {
  const { node, children } = tree
  const { width: w, height: h } = boxOf(node)
  const isColumn = parent.stackMode === 'VERTICAL'
  // In a column, layers fill the width only if the column's own width doesn't depend on them. Buttons and badges never
  // fill it.
  const isSmall = plan.grounds.has(node.guid) && h <= MAX_BUTTON_HEIGHT
  const fills = w > innerWidth || (isColumn && !hugsContent(parent as SizingNode, 'x') && !isSmall)
  const fields: Fields = {}
  // In a row, this field makes a layer fill the width. In a column, the same field would make it fill the height.
  if (original.parent.stackMode !== parent.stackMode && node.stackChildPrimaryGrow)
    fields.stackChildPrimaryGrow = 0
  const filled = fillsWidth(tree, original.parent)
  if (isText(node.type)) {
    Object.assign(fields, planText(plan, node, parent, widthRatio, fills))
    // A text that was aligned to the right at the end of a row is now on a separate line. Align it to the left, like
    // the other texts.
    if (original.turned && node.textAlignHorizontal === 'RIGHT') fields.textAlignHorizontal = 'LEFT'
  } else if (isSizedByContent(node) || (!isFramedBox(plan, tree) && isIndivisibleGraphic(tree))) {
    if (w > innerWidth) plan.scales.push({ id: node.guid, factor: innerWidth / w })
  } else if (isFrameLike(node) && children.length > 0 && depth < MAX_DEPTH) {
    const most = Math.min(w, innerWidth)
    const inside = planContainer(
      plan,
      tree,
      most,
      fills ? innerWidth : most,
      widthRatio,
      depth,
      fills,
      original.turned,
    )
    const { size: _, ...layout } = inside
    Object.assign(fields, layout)
    // Keep a button high enough to tap it with a finger.
    if (h <= MAX_BUTTON_HEIGHT && isButton(tree)) Object.assign(fields, verticalPaddingOf(node))
    if (fills) {
      Object.assign(fields, sizingFields({ ...node, ...fields }, parent, 'x', 'FILL'))
      if (node.stackMode === 'HORIZONTAL' && isButton(tree) && isPainted(node))
        fields.stackPrimaryAlignItems = 'CENTER'
      else Object.assign(fields, alignmentFromColumn(parent, node, fields))
    }
    if (w > innerWidth) fields.size = { x: innerWidth, y: h }
    // In a row, layers that fill its height continue to do so.
    if (isColumn || sizingOf(node as SizingNode, parent as SizingNode, 'y') !== 'FILL')
      Object.assign(fields, sizingFields({ ...node, ...fields }, parent, 'y', 'HUG'))
  } else if (isColumn && isSpacer(tree)) fields.size = { x: w, y: 1 }
  else {
    Object.assign(fields, scaleToWidth(plan, node, parent, innerWidth))
    // Instances that filled the remaining width of a row now fill the width of the column.
    if (isColumn && filled && isInstance(node)) Object.assign(fields, sizingFields(node, parent, 'x', 'FILL'))
    // In a narrower instance, texts break into more lines. Let its height adapt to them.
    if (w > innerWidth && isInstance(node) && node.stackMode === 'VERTICAL')
      Object.assign(fields, sizingFields({ ...node, ...fields }, parent, 'y', 'HUG'))
  }
  if (Object.keys(fields).length > 0) plan.writes.push({ id: node.guid, fields })
}

/** Whether a frame was created from a box and the layers on it, such as a button or card. */
const isFramedBox = ({ grounds }: VariantPlan, { node, children: [ground] }: LayerTree) =>
  grounds.has(node.guid) && ground !== undefined && isBox(ground)

const isPainted = ({ fillPaints, strokePaints }: NodeRecord) =>
  visiblePaints(fillPaints).length + visiblePaints(strokePaints).length > 0

/** Whether an empty frame only keeps other layers apart, by filling the remaining space. */
const isSpacer = ({ node, children }: LayerTree) =>
  isFrameLike(node) && children.length === 0 && !isPainted(node) && (node.stackChildPrimaryGrow ?? 0) > 0

function planText(
  plan: VariantPlan,
  node: NodeRecord,
  parent: Fields,
  widthRatio: number,
  fillsParent: boolean,
): Fields {
  const { fontSize: size = 12, lineHeight } = node
  const fields: Fields = {}
  const next = mobileFontSize(size, widthRatio)
  if (next !== size) {
    fields.fontSize = next
    if (lineHeight?.units === 'PIXELS')
      fields.lineHeight = { value: Math.round(((lineHeight.value ?? 0) * next) / size), units: 'PIXELS' }
    if (size >= 32)
      plan.notes.push(`heading "${(node.textData?.characters ?? '').slice(0, 24)}" ${size} → ${next}`)
  }
  return fillsParent ? { ...fields, ...fieldsToFillWidth(node, parent) } : fields
}

/** Returns fields that make a text fill the available width, with as many lines as it needs. */
export function fieldsToFillWidth(node: NodeRecord, parent: Fields): Fields {
  const fields: Fields = { ...sizingFields(node, parent, 'x', 'FILL'), textAutoResize: 'HEIGHT' }
  // Before, the text was only as wide as its characters, and the column aligned the whole text. Now the text fills the
  // column, so align its characters in the same way.
  const side = parent.stackMode === 'VERTICAL' ? TEXT_SIDES[parent.stackCounterAlignItems ?? ''] : undefined
  if (side && node.textAutoResize === 'WIDTH_AND_HEIGHT') fields.textAlignHorizontal = side
  return fields
}

/**
 * Returns a smaller size for a layer whose contents can't be rearranged, such as an image or a shape. The layer keeps
 * its proportions.
 */
function scaleToWidth(plan: VariantPlan, node: NodeRecord, parent: Fields, innerWidth: number): Fields {
  const { width: w, height: h } = boxOf(node)
  const picture = hasPicture(node)
  const isWide = picture && parent.stackMode === 'VERTICAL' && w >= innerWidth * 0.6 && w !== innerWidth
  if (w <= 0 || !(w > innerWidth || isWide)) return {}
  if (w > innerWidth && picture)
    plan.notes.push(`scaled the image "${node.name ?? ''}" to ${Math.round(innerWidth)} wide`)
  return { size: { x: Math.round(innerWidth), y: Math.round((h * innerWidth) / w) } }
}
