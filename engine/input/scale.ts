import { isSizedByContent, isText } from '../../src/shared/document/kinds.ts'
import { LARGEST } from '../../src/shared/document/largest.ts'
import { boundsOf } from '../../src/shared/geometry/matrix.ts'
import { fitSpans } from '../../src/shared/geometry/spans.ts'
import { scaledFields } from '../../src/shared/look/scaled.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import type { NodeChange, Vector } from '../layer.ts'
import type { Write } from '../steps/write.ts'

type Rec = Readonly<NodeChange>

/** Records of a subtree as they were, so that each step of a drag scales from the start; places without motion. */
export function remember(node: DocNode, into = new Map<DocNode, Rec>()): Map<DocNode, Rec> {
  const { fontSize } = hasLentSize(node.rec) ? hooks.record(node) : node.rec
  const transform = node.posed?.rest ?? node.transform
  into.set(node, { ...node.rec, ...(fontSize && { fontSize }), size: node.size, transform })
  for (const child of node.nodes) remember(child, into)
  return into
}

/** Places and sizes of a group's content follow its box; a frame's follow their constraints instead. */
export function stretchContent(
  write: Write,
  group: DocNode,
  start: ReadonlyMap<DocNode, Rec>,
  sx: number,
  sy: number,
) {
  for (const child of group.nodes) {
    const { size, transform: m } = start.get(child) ?? child.rec
    if (!size || !m) continue
    // a turned layer's sides grow by how far each points along the stretched axes; its turn stays
    const kx = Math.hypot(m.m00 * sx, m.m10 * sy) / (Math.hypot(m.m00, m.m10) || 1)
    const ky = Math.hypot(m.m01 * sx, m.m11 * sy) / (Math.hypot(m.m01, m.m11) || 1)
    const cx = (m.m00 * size.x + m.m01 * size.y) / 2 + m.m02
    const cy = (m.m10 * size.x + m.m11 * size.y) / 2 + m.m12
    const width = Math.max(0.01, size.x * kx)
    const height = size.y === 0 ? 0 : Math.max(0.01, size.y * ky)
    write.setRecord(child, {
      size: { x: width, y: height },
      transform: {
        ...m,
        m02: cx * sx - (m.m00 * width + m.m01 * height) / 2,
        m12: cy * sy - (m.m10 * width + m.m11 * height) / 2,
      },
    })
    if (isSizedByContent(child)) stretchContent(write, child, start, kx, ky)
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

/**
 * The same where one side of the group is pulled: the other three stay where they are. So layers that lie aslant keep
 * their size and only move, and the rest makes up for them. Where they are too long for it, the pulled side stops.
 */
export function stretchAlong(
  write: Write,
  group: DocNode,
  start: ReadonlyMap<DocNode, Rec>,
  to: Vector,
  pulled: Vector,
) {
  const layers = group.nodes.flatMap((node) => {
    const { size, transform: m } = start.get(node) ?? node.rec
    if (!size || !m) return []
    const turned = Math.min(Math.hypot(m.m00, m.m11), Math.hypot(m.m01, m.m10)) > 1e-6
    return [{ node, size, m, turned, box: boundsOf(m, 0, 0, size.x, size.y) }]
  })
  if (layers.every(({ turned }) => turned)) {
    const { size } = start.get(group) ?? group.rec
    return stretchContent(write, group, start, to.x / (size?.x || 1), to.y / (size?.y || 1))
  }
  const across = fitSpans(
    layers.map(({ turned, box }) => ({ from: box.x, to: box.x + box.width, turned })),
    to.x,
  )
  const down = fitSpans(
    layers.map(({ turned, box }) => ({ from: box.y, to: box.y + box.height, turned })),
    to.y,
  )
  // a group begins at its pulled side where that is the left or the upper one
  if (pulled.x < 0) across.shift += to.x - across.length
  if (pulled.y < 0) down.shift += to.y - down.length
  for (const { node, size, m, turned, box } of layers) {
    const middle = { x: box.x + box.width / 2, y: box.y + box.height / 2 }
    const quarter = Math.abs(m.m01) > Math.abs(m.m00)
    const [kx, ky] = turned ? [1, 1] : quarter ? [down.by, across.by] : [across.by, down.by]
    const next = { x: Math.max(0.01, size.x * kx), y: size.y === 0 ? 0 : Math.max(0.01, size.y * ky) }
    write.setRecord(node, {
      size: next,
      transform: {
        ...m,
        m02: middle.x * across.by + across.shift - (m.m00 * next.x + m.m01 * next.y) / 2,
        m12: middle.y * down.by + down.shift - (m.m10 * next.x + m.m11 * next.y) / 2,
      },
    })
    if (isSizedByContent(node)) stretchAlong(write, node, start, next, pulled)
  }
}

/** Everything in and of a layer by one factor: sizes, places, strokes, radii, type, effects, gaps. */
export function scaleAll(write: Write, top: DocNode, start: ReadonlyMap<DocNode, Rec>, factor: number) {
  const visit = (node: DocNode, inside: boolean) => {
    const rec = start.get(node)
    if (!rec) return
    const fields = scaledFields(rec, factor, inside)
    // letters of another size can't follow what lends them theirs
    if (hasLentSize(rec)) write.setShown(node, { fontSize: fields.fontSize }, { keepChildren: true })
    write.setRecord(node, fields, true)
    for (const child of node.nodes) visit(child, true)
  }
  visit(top, false)
}
