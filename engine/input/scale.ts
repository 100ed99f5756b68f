import { isSizedByContent, isText } from '../../src/shared/document/layer-kinds.ts'
import { MAX_EXACT_NUMBER } from '../../src/shared/document/max-exact-number.ts'
import {
  canGrowTogether,
  computeResizeMapping,
  type GroupContent,
  lengthOfGroup,
  limitingContentOf,
  type Span,
} from '../../src/shared/geometry/group-resizing.ts'
import {
  boundsOfLayer,
  type Matrix,
  multiply,
  scaling,
  transformPoint,
  translation,
  withoutStretchAndSkew,
} from '../../src/shared/geometry/matrix.ts'
import { hugsContent } from '../../src/shared/geometry/sizing.ts'
import { scaleLayerFields } from '../../src/shared/look/scale-fields.ts'
import { isMovementInParent, scaleAnimationDistances } from '../../src/shared/motion/scale-animation.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import type { Box, NodeChange, Vector } from '../layer.ts'
import { sizingFieldsOf } from '../layout/edit-in-layout.ts'
import { normalizeGroupOrigin } from '../layout/store-layout.ts'
import type { Write } from '../steps/write.ts'

type Rec = Readonly<NodeChange>
type SizeAndTransform = { size: Vector; transform: Matrix }

/** Minimum length of a layer's sides. */
const MIN_LENGTH = 0.01

const isLine = (size: Vector) => size.y === 0

/**
 * Returns the current records of a layer, its descendants and their keyframes. They are captured before a drag, so that
 * each update of the drag can scale the original values. Positions are those without animation.
 */
export function captureRecords(node: DocNode, into = new Map<DocNode, Rec>()): Map<DocNode, Rec> {
  const { fontSize } = mayInheritFontSize(node.rec) ? hooks.visibleRecordOf(node) : node.rec
  const transform = node.animationState?.restingTransform ?? node.transform
  into.set(node, { ...node.rec, ...(fontSize && { fontSize }), size: node.size, transform })
  captureAnimationRecords(node, into)
  for (const child of node.nodes) captureRecords(child, into)
  return into
}

function captureAnimationRecords({ motion }: DocNode, into: Map<DocNode, Rec>) {
  for (const node of motion) {
    into.set(node, node.rec)
    captureAnimationRecords(node, into)
  }
}

/** Whether a layer keeps its width (x) and its height (y) when its surroundings are resized. */
type KeptSides = Readonly<Record<'x' | 'y', boolean>>
const NONE_KEPT: KeptSides = { x: false, y: false }
const BOTH_KEPT: KeptSides = { x: true, y: true }

/** Returns which sides of a layer can't be resized, because they follow its text, its contents or a variable. */
function sidesSetByContent(node: DocNode): KeptSides {
  const own = sizingFieldsOf(node)
  const isBound = (field: 'WIDTH' | 'HEIGHT') =>
    !!node.rec.parameterConsumptionMap?.entries?.some(({ variableField }) => variableField === field)
  return { x: hugsContent(own, 'x') || isBound('WIDTH'), y: hugsContent(own, 'y') || isBound('HEIGHT') }
}

const canGrow = (node: DocNode): boolean => {
  if (isSizedByContent(node)) return node.nodes.some(canGrow)
  const { x, y } = sidesSetByContent(node)
  return !x || !y
}

/**
 * Returns a layer's size and transform after its surroundings were stretched. Lines are stretched from end to end.
 * Other layers keep their rotation, and their middle moves.
 */
export function stretchLayer(
  size: Vector,
  layerMatrix: Matrix,
  stretch: Matrix,
  keptSides = NONE_KEPT,
): SizeAndTransform {
  if (isLine(size)) {
    const { transform, length } = withoutStretchAndSkew(multiply(stretch, layerMatrix), size.x)
    return { size: { x: Math.max(MIN_LENGTH, length), y: 0 }, transform }
  }
  // each side grows by as much as its direction is stretched
  const along = (x: number, y: number) =>
    Math.hypot(x * stretch.m00, y * stretch.m11) / (Math.hypot(x, y) || 1)
  const width = keptSides.x ? size.x : Math.max(MIN_LENGTH, size.x * along(layerMatrix.m00, layerMatrix.m10))
  const height = keptSides.y ? size.y : Math.max(MIN_LENGTH, size.y * along(layerMatrix.m01, layerMatrix.m11))
  const middle = transformPoint(layerMatrix, size.x / 2, size.y / 2)
  const next = { x: width, y: height }
  return {
    size: next,
    transform: moveCentreTo(transformPoint(stretch, middle.x, middle.y), layerMatrix, next),
  }
}

/**
 * Returns a layer's transform, moved so that the layer's centre is at the point (x, y). `size` is the size of the
 * layer.
 */
function moveCentreTo({ x, y }: Vector, layerMatrix: Matrix, size: Vector): Matrix {
  const m02 = x - (layerMatrix.m00 * size.x + layerMatrix.m01 * size.y) / 2
  const m12 = y - (layerMatrix.m10 * size.x + layerMatrix.m11 * size.y) / 2
  return { ...layerMatrix, m02, m12 }
}

/** Stretches the layers in a group. Layers in a frame follow their constraints instead. */
export function stretchLayersInGroup(
  write: Write,
  group: DocNode,
  originalRecords: ReadonlyMap<DocNode, Rec>,
  stretch: Matrix,
) {
  for (const child of group.nodes) {
    const { size, transform } = originalRecords.get(child) ?? child.rec
    if (!size || !transform) continue
    const next = stretchLayer(size, transform, stretch, sidesSetByContent(child))
    write.setRecordedFields(child, next)
    if (isSizedByContent(child))
      stretchLayersInGroup(
        write,
        child,
        originalRecords,
        scaling(next.size.x / (size.x || 1), next.size.y / (size.y || 1)),
      )
  }
}

/** Whether documents can store the numbers that result if these layers are scaled by `factor`. */
export function canStoreScaled(originalRecords: ReadonlyMap<DocNode, Rec>, factor: number): boolean {
  for (const { size, transform, strokeWeight = 0, fontSize = 0 } of originalRecords.values()) {
    const lengths = [size?.x, size?.y, transform?.m02, transform?.m12, strokeWeight, fontSize]
    if (lengths.some((length = 0) => Math.abs(length) * factor > MAX_EXACT_NUMBER)) return false
  }
  return true
}

/** Whether the font size of a text may come from a text style or a variable. */
const mayInheritFontSize = (rec: Rec) =>
  isText(rec.type) && !!(rec.styleIdForText?.guid || rec.parameterConsumptionMap?.entries?.length)

/** Whether only one side of a group is dragged, and not a corner. The other three sides must then stay in place. */
const isSingleSide = (pulled: Vector) => !pulled.x || !pulled.y

/** Whether a layer is rotated by 90° to either side. */
const isRotatedBy90 = ({ m00, m11 }: Matrix): boolean => Math.hypot(m00, m11) < 1e-6
/** Whether a layer is rotated by an angle that isn't a multiple of 90°. */
const isRotatedOddly = (size: Vector, m: Matrix): boolean =>
  !isLine(size) && !isRotatedBy90(m) && Math.hypot(m.m01, m.m10) >= 1e-6

interface LayerBox {
  node: DocNode
  size: Vector
  m: Matrix
  kept: KeptSides
  /** Whether the layer keeps its width, as measured along the group's horizontal axis. */
  across: boolean
  /** Whether the layer keeps its height, as measured along the group's vertical axis. */
  down: boolean
  /**
   * Set for a nested group that contains rotated layers. These can prevent it from becoming as short as wanted along
   * the dragged side.
   */
  content?: GroupContent
  box: Box
}

/**
 * Returns the layers in a group with their boxes, and which of their sides keep their length when the group is resized:
 * - sides whose length follows from text or other contents
 * - if only one side of the group is dragged: also the sides of layers that are rotated by an odd angle, and of nested
 *   groups in which nothing else can grow
 */
function layerBoxesIn(
  group: DocNode,
  originalRecords: ReadonlyMap<DocNode, Rec>,
  draggedSide: Vector,
): LayerBox[] {
  return group.nodes.flatMap((node) => {
    const { size, transform: m } = originalRecords.get(node) ?? node.rec
    if (!size || !m) return []
    const aslant = isRotatedOddly(size, m)
    const onSide = !aslant && isRotatedBy90(m)
    const inside = aslant ? null : spansInside(node, originalRecords, draggedSideIn(m, draggedSide))
    const isStill =
      (aslant && isSingleSide(draggedSide)) || (inside !== null && !canGrowTogether(inside, canGrow(node)))
    const kept = isStill ? BOTH_KEPT : sidesSetByContent(node)
    const across = aslant ? kept.x || kept.y : onSide ? kept.y : kept.x
    const down = aslant ? across : onSide ? kept.x : kept.y
    const content = inside && !isStill ? limitingContentOf(inside) : undefined
    return [{ node, size, m, kept, across, down, content, box: boundsOfLayer(m, size) }]
  })
}

/**
 * Converts the dragged side of a group into the coordinates of a layer in it, which can be mirrored or rotated by 90°.
 */
const draggedSideIn = ({ m00, m01, m10, m11 }: Matrix, pulled: Vector): Vector =>
  isSingleSide(pulled)
    ? { x: Math.round(m00 * pulled.x + m10 * pulled.y), y: Math.round(m01 * pulled.x + m11 * pulled.y) }
    : { x: 1, y: 1 }

/**
 * Returns where each layer in a nested group starts and ends, along the direction in which one side is dragged. Null if
 * `node` isn't a group, or if a corner is dragged.
 */
function spansInside(node: DocNode, start: ReadonlyMap<DocNode, Rec>, pulled: Vector): Span[] | null {
  if (!isSingleSide(pulled) || !isSizedByContent(node) || !node.nodes.length) return null
  return spansOf(layerBoxesIn(node, start, pulled), !!pulled.x, pulled)
}

const spansOf = (
  layers: readonly Omit<LayerBox, 'node' | 'size' | 'm' | 'kept'>[],
  isAcross: boolean,
  pulled: Vector,
): Span[] =>
  layers.map(({ box: { x, y, width, height }, across, down, content }) => ({
    ...(isAcross ? { from: x, to: x + width, turned: across } : { from: y, to: y + height, turned: down }),
    ...(content && isAcross === !!pulled.x && { content }),
  }))

/**
 * Resizes a group by moving and resizing the layers in it. If one side is dragged, the other three stay in place.
 * Layers that are rotated by an odd angle or hug their content keep their size and only move, so the other layers grow
 * or shrink more. If there isn't enough space for the rotated layers, the dragged side stops.
 */
export function resizeGroup(
  write: Write,
  group: DocNode,
  originalRecords: ReadonlyMap<DocNode, Rec>,
  newSize: Vector,
  draggedSide: Vector,
) {
  const layers = layerBoxesIn(group, originalRecords, draggedSide)
  const [across, down] = [spansOf(layers, true, draggedSide), spansOf(layers, false, draggedSide)]
  // move the group's origin to its top left corner first, because the new positions of the layers are relative to it
  normalizeGroupOrigin(write.doc, group)
  if (isSingleSide(draggedSide) && !canGrowTogether(draggedSide.x ? across : down, true) && canGrow(group)) {
    // The group can't change in one direction only, because of the rotated layers in it. So all its layers are scaled
    // evenly, in both directions.
    const { size = newSize } = originalRecords.get(group) ?? group.rec
    return stretchLayersInGroup(write, group, originalRecords, uniformScaleMatrix(size, newSize, draggedSide))
  }
  const stretch = scaleMatrixForSpans(across, down, newSize, draggedSide)
  for (const { node, size, m, kept, content } of layers) {
    const next = stretchLayer(size, m, stretch, kept)
    const inner = draggedSideIn(m, draggedSide)
    if (content) {
      // The middle of a nested group moves with the layers next to it, even if the group can't become as short as
      // these.
      const axis = inner.x ? 'x' : 'y'
      const length = lengthOfGroup(content, next.size[axis])
      const resized = { ...next.size, [axis]: length }
      const middle = transformPoint(next.transform, next.size.x / 2, next.size.y / 2)
      write.setRecordedFields(node, { size: resized, transform: moveCentreTo(middle, m, resized) })
      resizeGroup(write, node, originalRecords, next.size, { x: Math.abs(inner.x), y: Math.abs(inner.y) })
      continue
    }
    write.setRecordedFields(node, next)
    if (isSizedByContent(node)) resizeGroup(write, node, originalRecords, next.size, inner)
  }
}

/**
 * Returns the transform that scales a group evenly in both directions when one side is dragged. Across the drag, the
 * group grows from its middle.
 */
function uniformScaleMatrix(oldSize: Vector, newSize: Vector, draggedSide: Vector): Matrix {
  const by = draggedSide.x ? newSize.x / (oldSize.x || 1) : newSize.y / (oldSize.y || 1)
  const [x, y] = draggedSide.x ? [0, (oldSize.y * (1 - by)) / 2] : [(oldSize.x * (1 - by)) / 2, 0]
  return multiply(translation(x, y), scaling(by, by))
}

function scaleMatrixForSpans(
  horizontalSpans: Span[],
  verticalSpans: Span[],
  newSize: Vector,
  draggedSide: Vector,
): Matrix {
  const x = computeResizeMapping(horizontalSpans, newSize.x)
  const y = computeResizeMapping(verticalSpans, newSize.y)
  // if the left or top side is dragged, the layers must end at the opposite side, which stays in place
  if (draggedSide.x < 0) x.shift += newSize.x - x.length
  if (draggedSide.y < 0) y.shift += newSize.y - y.length
  return multiply(translation(x.shift, y.shift), scaling(x.by, y.by))
}

/**
 * Resizes several selected layers that aren't in a common group, when one side of the box around them is dragged.
 * Returns their new sizes and transforms in the new box. Returns null if no layer is rotated by an odd angle, because
 * the layers can then simply be stretched.
 */
export function resizeRotatedLayers(
  layers: readonly { size: Vector; m: Matrix }[],
  oldSize: Vector,
  newSize: Vector,
  draggedSide: Vector,
): SizeAndTransform[] | null {
  if (!isSingleSide(draggedSide) || !layers.some((each) => isRotatedOddly(each.size, each.m))) return null
  const boxes = layers.map((each) => {
    const turned = isRotatedOddly(each.size, each.m)
    return { box: boundsOfLayer(each.m, each.size), across: turned, down: turned }
  })
  const [across, down] = [spansOf(boxes, true, draggedSide), spansOf(boxes, false, draggedSide)]
  const fits = canGrowTogether(draggedSide.x ? across : down, true)
  const stretch = fits
    ? scaleMatrixForSpans(across, down, newSize, draggedSide)
    : uniformScaleMatrix(oldSize, newSize, draggedSide)
  return layers.map((each, i) =>
    stretchLayer(each.size, each.m, stretch, fits && boxes[i]!.across ? BOTH_KEPT : NONE_KEPT),
  )
}

/**
 * Scales a layer and everything in it by one factor: sizes, positions, strokes, corner radii, font sizes, effects, gaps
 * and animations. `areSurroundingsScaled`: whether the layer's surroundings are scaled as well. If so, the distances by
 * which an animation moves the layer are scaled, too.
 */
export function scaleLayer(
  write: Write,
  layer: DocNode,
  originalRecords: ReadonlyMap<DocNode, Rec>,
  factor: number,
  areSurroundingsScaled = false,
) {
  const visit = (node: DocNode, inside: boolean) => {
    const rec = originalRecords.get(node)
    if (!rec) return
    const fields = scaleLayerFields(rec, factor, inside)
    // a scaled text can't take its font size from a style or variable any more
    if (mayInheritFontSize(rec))
      write.setVisibleFields(node, { fontSize: fields.fontSize }, { keepChildren: true })
    write.setRecordedFields(node, fields, true)
    scaleMotion(node, inside || areSurroundingsScaled)
    for (const child of node.nodes) visit(child, true)
  }
  const scaleMotion = (home: DocNode, inside: boolean) => {
    for (const node of home.motion) {
      const rec = originalRecords.get(node)
      if (!rec || (!inside && isMovementInParent(rec))) continue
      write.doc.setFields(node, scaleAnimationDistances(rec, originalRecords.get(home), factor))
      // animated characters move within their text, so the distances that they move by are scaled, too
      scaleMotion(node, inside || rec.textElementDelayBehaviour?.enabled === true)
    }
  }
  normalizeGroupOrigin(write.doc, layer)
  visit(layer, false)
}
