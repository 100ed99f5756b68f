import { isSizedByContent, isText } from '../../src/shared/document/kinds.ts'
import { LARGEST } from '../../src/shared/document/largest.ts'
import {
  apply,
  type Matrix,
  multiply,
  placedBox,
  scaling,
  straightened,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { hugs } from '../../src/shared/geometry/sizing.ts'
import {
  canFit,
  fitSpans,
  type GroupContent,
  groupContent,
  lengthOfGroup,
  type Span,
} from '../../src/shared/geometry/spans.ts'
import { scaledFields } from '../../src/shared/look/scaled.ts'
import { isTravel, scaledMotion } from '../../src/shared/motion/scaled.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import type { Box, NodeChange, Vector } from '../layer.ts'
import { sizingNode } from '../layout/slots.ts'
import { storeCorner } from '../layout/store.ts'
import type { Write } from '../steps/write.ts'

type Rec = Readonly<NodeChange>
type Placing = { size: Vector; transform: Matrix }

/** No side gets shorter. */
const LEAST = 0.01

const isLine = (size: Vector) => size.y === 0

/** Records of a subtree and its motion as they were, so that each step of a drag scales from the start; places at rest. */
export function remember(node: DocNode, into = new Map<DocNode, Rec>()): Map<DocNode, Rec> {
  const { fontSize } = hasLentSize(node.rec) ? hooks.record(node) : node.rec
  const transform = node.posed?.rest ?? node.transform
  into.set(node, { ...node.rec, ...(fontSize && { fontSize }), size: node.size, transform })
  rememberMotion(node, into)
  for (const child of node.nodes) remember(child, into)
  return into
}

function rememberMotion({ motion }: DocNode, into: Map<DocNode, Rec>) {
  for (const node of motion) {
    into.set(node, node.rec)
    rememberMotion(node, into)
  }
}

/** On which of its own sides a layer keeps its length. */
type Kept = Readonly<Record<'x' | 'y', boolean>>
const NONE_KEPT: Kept = { x: false, y: false }
const BOTH_KEPT: Kept = { x: true, y: true }

/** The sides that follow its words, what lies in it, or a variable. */
function followed(node: DocNode): Kept {
  const own = sizingNode(node)
  const isBound = (field: 'WIDTH' | 'HEIGHT') =>
    !!node.rec.parameterConsumptionMap?.entries?.some(({ variableField }) => variableField === field)
  return { x: hugs(own, 'x') || isBound('WIDTH'), y: hugs(own, 'y') || isBound('HEIGHT') }
}

const canGrow = (node: DocNode): boolean => {
  if (isSizedByContent(node)) return node.nodes.some(canGrow)
  const { x, y } = followed(node)
  return !x || !y
}

/** Where a stretched layer comes to lie: lines go from end to end, others keep their turn around their middle. */
export function stretched(size: Vector, m: Matrix, stretch: Matrix, kept = NONE_KEPT): Placing {
  if (isLine(size)) {
    const { transform, length } = straightened(multiply(stretch, m), size.x)
    return { size: { x: Math.max(LEAST, length), y: 0 }, transform }
  }
  // its sides grow by how far each points along the stretched axes
  const along = (x: number, y: number) =>
    Math.hypot(x * stretch.m00, y * stretch.m11) / (Math.hypot(x, y) || 1)
  const width = kept.x ? size.x : Math.max(LEAST, size.x * along(m.m00, m.m10))
  const height = kept.y ? size.y : Math.max(LEAST, size.y * along(m.m01, m.m11))
  const middle = apply(m, size.x / 2, size.y / 2)
  const next = { x: width, y: height }
  return { size: next, transform: centredAt(apply(stretch, middle.x, middle.y), m, next) }
}

/** Moves a matrix so that a box of this size has its middle at a point. */
function centredAt({ x, y }: Vector, m: Matrix, size: Vector): Matrix {
  const m02 = x - (m.m00 * size.x + m.m01 * size.y) / 2
  const m12 = y - (m.m10 * size.x + m.m11 * size.y) / 2
  return { ...m, m02, m12 }
}

/** Places and sizes of a group's content follow its box; a frame's follow their constraints instead. */
export function stretchContent(
  write: Write,
  group: DocNode,
  start: ReadonlyMap<DocNode, Rec>,
  stretch: Matrix,
) {
  for (const child of group.nodes) {
    const { size, transform } = start.get(child) ?? child.rec
    if (!size || !transform) continue
    const next = stretched(size, transform, stretch, followed(child))
    write.setRecord(child, next)
    if (isSizedByContent(child))
      stretchContent(write, child, start, scaling(next.size.x / (size.x || 1), next.size.y / (size.y || 1)))
  }
}

/** Whether documents hold numbers as large as the scaled layers would need. */
export function fitsScaled(start: ReadonlyMap<DocNode, Rec>, factor: number): boolean {
  for (const { size, transform, strokeWeight = 0, fontSize = 0 } of start.values()) {
    const lengths = [size?.x, size?.y, transform?.m02, transform?.m12, strokeWeight, fontSize]
    if (lengths.some((length = 0) => Math.abs(length) * factor > LARGEST)) return false
  }
  return true
}

/** Whether a text style or a variable may say how large letters are. */
const hasLentSize = (rec: Rec) =>
  isText(rec.type) && !!(rec.styleIdForText?.guid || rec.parameterConsumptionMap?.entries?.length)

/** Whether a group is pulled at one side only, so that the others stay where they are. */
const isSide = (pulled: Vector) => !pulled.x || !pulled.y

const isOnSide = ({ m00, m11 }: Matrix): boolean => Math.hypot(m00, m11) < 1e-6
const isAslant = (size: Vector, m: Matrix): boolean =>
  !isLine(size) && !isOnSide(m) && Math.hypot(m.m01, m.m10) >= 1e-6

interface LayerBox {
  node: DocNode
  size: Vector
  m: Matrix
  kept: Kept
  /** Whether it keeps its length along the group's sides. */
  across: boolean
  down: boolean
  /** For a group that can't take any length along the pulled side. */
  content?: GroupContent
  box: Box
}

/**
 * The layers in a group with the room that they take there, and the sides that keep their length when it is pulled: those
 * that follow words or content, those of layers that lie aslant where one side is pulled, and those of groups in which
 * nothing else can grow.
 */
function boxesIn(group: DocNode, start: ReadonlyMap<DocNode, Rec>, pulled: Vector): LayerBox[] {
  return group.nodes.flatMap((node) => {
    const { size, transform: m } = start.get(node) ?? node.rec
    if (!size || !m) return []
    const aslant = isAslant(size, m)
    const onSide = !aslant && isOnSide(m)
    const inside = aslant ? null : spansInside(node, start, pulledIn(m, pulled))
    const isStill = (aslant && isSide(pulled)) || (inside !== null && !canFit(inside, canGrow(node)))
    const kept = isStill ? BOTH_KEPT : followed(node)
    const across = aslant ? kept.x || kept.y : onSide ? kept.y : kept.x
    const down = aslant ? across : onSide ? kept.x : kept.y
    const content = inside && !isStill ? groupContent(inside) : undefined
    return [{ node, size, m, kept, across, down, content, box: placedBox(m, size) }]
  })
}

/** The same pull as a layer sees it that is mirrored or lies on its side. */
const pulledIn = ({ m00, m01, m10, m11 }: Matrix, pulled: Vector): Vector =>
  isSide(pulled)
    ? { x: Math.round(m00 * pulled.x + m10 * pulled.y), y: Math.round(m01 * pulled.x + m11 * pulled.y) }
    : { x: 1, y: 1 }

/** The layers in a group along the side at which it is pulled. Null for other layers, and where both sides are. */
function spansInside(node: DocNode, start: ReadonlyMap<DocNode, Rec>, pulled: Vector): Span[] | null {
  if (!isSide(pulled) || !isSizedByContent(node) || !node.nodes.length) return null
  return spansOf(boxesIn(node, start, pulled), !!pulled.x, pulled)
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
 * Gives a group a size by what lies in it. Where one side is pulled the other three stay where they are. So layers that lie
 * aslant keep their size and only move, as those do that are as large as their content, and the rest makes up for them.
 * Where they are too long for it, the pulled side stops.
 */
export function stretchGroup(
  write: Write,
  group: DocNode,
  start: ReadonlyMap<DocNode, Rec>,
  to: Vector,
  pulled: Vector,
) {
  const layers = boxesIn(group, start, pulled)
  const [across, down] = [spansOf(layers, true, pulled), spansOf(layers, false, pulled)]
  // all that lies in it gets a place that counts from the one it is about to have
  storeCorner(write.doc, group)
  if (isSide(pulled) && !canFit(pulled.x ? across : down, true) && canGrow(group)) {
    // nothing but their size can make up for it, and that grows to all sides
    const { size = to } = start.get(group) ?? group.rec
    return stretchContent(write, group, start, evenly(size, to, pulled))
  }
  const stretch = apart(across, down, to, pulled)
  for (const { node, size, m, kept, content } of layers) {
    const next = stretched(size, m, stretch, kept)
    const inner = pulledIn(m, pulled)
    if (content) {
      // Its middle moves with the layers beside it, also where it can't get as short as they do
      const axis = inner.x ? 'x' : 'y'
      const length = lengthOfGroup(content, next.size[axis])
      const resized = { ...next.size, [axis]: length }
      const middle = apply(next.transform, next.size.x / 2, next.size.y / 2)
      write.setRecord(node, { size: resized, transform: centredAt(middle, m, resized) })
      stretchGroup(write, node, start, next.size, { x: Math.abs(inner.x), y: Math.abs(inner.y) })
      continue
    }
    write.setRecord(node, next)
    if (isSizedByContent(node)) stretchGroup(write, node, start, next.size, inner)
  }
}

/** All grows by what one side is pulled, and so away from the middle of that. */
function evenly(size: Vector, to: Vector, pulled: Vector): Matrix {
  const by = pulled.x ? to.x / (size.x || 1) : to.y / (size.y || 1)
  const [x, y] = pulled.x ? [0, (size.y * (1 - by)) / 2] : [(size.x * (1 - by)) / 2, 0]
  return multiply(translation(x, y), scaling(by, by))
}

function apart(across: Span[], down: Span[], to: Vector, pulled: Vector): Matrix {
  const x = fitSpans(across, to.x)
  const y = fitSpans(down, to.y)
  // what is pulled begins at that side where it is the left or the upper one
  if (pulled.x < 0) x.shift += to.x - x.length
  if (pulled.y < 0) y.shift += to.y - y.length
  return multiply(translation(x.shift, y.shift), scaling(x.by, y.by))
}

/**
 * The same for layers in no group of their own, which lie in a box of one `size` that is pulled at one side: where each
 * comes to lie in the new box. Null where none lies aslant: then nothing keeps the other sides from staying.
 */
export function stretchTogether(
  layers: readonly { size: Vector; m: Matrix }[],
  size: Vector,
  to: Vector,
  pulled: Vector,
): Placing[] | null {
  if (!isSide(pulled) || !layers.some((each) => isAslant(each.size, each.m))) return null
  const boxes = layers.map((each) => {
    const turned = isAslant(each.size, each.m)
    return { box: placedBox(each.m, each.size), across: turned, down: turned }
  })
  const [across, down] = [spansOf(boxes, true, pulled), spansOf(boxes, false, pulled)]
  const fits = canFit(pulled.x ? across : down, true)
  const stretch = fits ? apart(across, down, to, pulled) : evenly(size, to, pulled)
  return layers.map((each, i) =>
    stretched(each.size, each.m, stretch, fits && boxes[i]!.across ? BOTH_KEPT : NONE_KEPT),
  )
}

/**
 * Everything in and of a layer by one factor: sizes, places, strokes, radii, type, effects, gaps, motion. `together`: what
 * lies around it is scaled, too, so how far it moves there is as well.
 */
export function scaleAll(
  write: Write,
  top: DocNode,
  start: ReadonlyMap<DocNode, Rec>,
  factor: number,
  together = false,
) {
  const visit = (node: DocNode, inside: boolean) => {
    const rec = start.get(node)
    if (!rec) return
    const fields = scaledFields(rec, factor, inside)
    // letters of another size can't follow what lends them theirs
    if (hasLentSize(rec)) write.setShown(node, { fontSize: fields.fontSize }, { keepChildren: true })
    write.setRecord(node, fields, true)
    scaleMotion(node, inside || together)
    for (const child of node.nodes) visit(child, true)
  }
  const scaleMotion = (home: DocNode, inside: boolean) => {
    for (const node of home.motion) {
      const rec = start.get(node)
      if (!rec || (!inside && isTravel(rec))) continue
      write.doc.assign(node, scaledMotion(rec, start.get(home), factor))
      // letters move by themselves in their text
      scaleMotion(node, inside || rec.textElementDelayBehaviour?.enabled === true)
    }
  }
  storeCorner(write.doc, top)
  visit(top, false)
}
