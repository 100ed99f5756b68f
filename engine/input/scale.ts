import type { DocNode } from '../doc/node.ts'
import type { NodeChange } from '../layer.ts'
import type { DocWrite } from '../steps/write.ts'

/** Fields that grow with a layer when it is scaled as a whole. */
const LENGTHS = [
  'strokeWeight',
  'borderTopWeight',
  'borderRightWeight',
  'borderBottomWeight',
  'borderLeftWeight',
  'cornerRadius',
  'rectangleTopLeftCornerRadius',
  'rectangleTopRightCornerRadius',
  'rectangleBottomRightCornerRadius',
  'rectangleBottomLeftCornerRadius',
  'fontSize',
  'paragraphSpacing',
  'paragraphIndent',
  'listSpacing',
  'stackSpacing',
  'stackCounterSpacing',
  'stackHorizontalPadding',
  'stackVerticalPadding',
  'stackPaddingRight',
  'stackPaddingBottom',
  'gridRowGap',
  'gridColumnGap',
] as const

type Rec = Readonly<NodeChange>

/** Records of a subtree as they were, so that each step of a drag scales from the start. */
export function remember(node: DocNode, into = new Map<DocNode, Rec>()): Map<DocNode, Rec> {
  into.set(node, { ...node.rec, size: node.size, transform: node.transform })
  for (const child of node.nodes) remember(child, into)
  return into
}

/** Places and sizes of a group's content follow its box; a frame's follow their constraints instead. */
export function stretchContent(
  write: DocWrite,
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
    write.set(child, {
      size: { x: width, y: height },
      transform: {
        ...m,
        m02: cx * sx - (m.m00 * width + m.m01 * height) / 2,
        m12: cy * sy - (m.m10 * width + m.m11 * height) / 2,
      },
    })
    if (isGroup(child)) stretchContent(write, child, start, kx, ky)
  }
}

/** Everything in and of a layer by one factor: sizes, places, strokes, radii, type, effects, gaps. */
export function scaleAll(write: DocWrite, top: DocNode, start: ReadonlyMap<DocNode, Rec>, factor: number) {
  const visit = (node: DocNode, inside: boolean) => {
    const rec = start.get(node)
    if (!rec) return
    const fields: Record<string, unknown> = {}
    for (const name of LENGTHS) if (rec[name] !== undefined) fields[name] = rec[name]! * factor
    if (node.type === 'TEXT' && rec.fontSize === undefined) fields.fontSize = 12 * factor
    if (rec.size) fields.size = { x: rec.size.x * factor, y: rec.size.y * factor }
    if (inside && rec.transform)
      fields.transform = {
        ...rec.transform,
        m02: rec.transform.m02 * factor,
        m12: rec.transform.m12 * factor,
      }
    if (rec.dashPattern) fields.dashPattern = rec.dashPattern.map((length) => length * factor)
    if (rec.effects)
      fields.effects = rec.effects.map((effect) => ({
        ...effect,
        ...(effect.radius !== undefined && { radius: effect.radius * factor }),
        ...(effect.spread !== undefined && { spread: effect.spread * factor }),
        ...(effect.offset && { offset: { x: effect.offset.x * factor, y: effect.offset.y * factor } }),
      }))
    for (const name of ['minSize', 'maxSize'] as const) {
      const value = rec[name]?.value
      if (value) fields[name] = { value: { x: value.x * factor, y: value.y * factor } }
    }
    if (node.type === 'INSTANCE' && rec.symbolData)
      fields.symbolData = {
        ...rec.symbolData,
        uniformScaleFactor: (rec.symbolData.uniformScaleFactor ?? 1) * factor,
      }
    write.set(node, fields as Partial<NodeChange>, true)
    for (const child of node.nodes) visit(child, true)
  }
  visit(top, false)
}

export function isGroup(node: DocNode): boolean {
  return node.type === 'GROUP' || node.type === 'BOOLEAN_OPERATION' || !!node.rec.resizeToFit
}
