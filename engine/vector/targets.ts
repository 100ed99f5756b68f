import { PLAIN_LINE_FIELDS } from '../../src/shared/schema/index.ts'
import type { Instance, Node, NodeChange } from '../kernel.ts'

/** Layers that are a path, or become one when their points change. */
export const SHAPES: ReadonlySet<string> = new Set([
  'VECTOR',
  'LINE',
  'ROUNDED_RECTANGLE',
  'RECTANGLE',
  'ELLIPSE',
  'REGULAR_POLYGON',
  'STAR',
  'TEXT_PATH',
])

/** The stored layers behind references, in painting order; those inside instances can't change their shape. */
export function targetsOf(it: Instance, refs: readonly string[], least = 1): Node[] {
  const nodes = refs
    .map((ref) => it.doc.node(ref))
    .filter((n): n is Node => n !== null && n.type !== 'CANVAS')
  if (nodes.length === 0 && refs.some((ref) => ref.startsWith('I'))) it.refuse({ code: 'inside-instance' })
  if (nodes.length < least) it.refuse({ code: least > 1 ? 'needs-two-shapes' : 'nothing-selected' })
  return inPaintOrder(nodes)
}

/** Layers in the order they are painted, back to front, whatever their parents. */
export function inPaintOrder(nodes: readonly Node[]): Node[] {
  const path = (node: Node): number[] => {
    const places: number[] = []
    for (let n: Node | null = node; n?.parent; n = n.parent) places.unshift(n.parent.nodes.indexOf(n))
    return places
  }
  const keyed = nodes.map((node) => ({ node, path: path(node) }))
  keyed.sort((a, b) => {
    for (let i = 0; i < a.path.length && i < b.path.length; i++) {
      if (a.path[i] !== b.path[i]) return a.path[i] - b.path[i]
    }
    return a.path.length - b.path.length
  })
  return keyed.map((k) => k.node)
}

export const placeOf = (node: Node): number => node.parent?.nodes.indexOf(node) ?? 0

const LOOK = [
  'fillPaints',
  'styleIdForFill',
  'strokePaints',
  'styleIdForStrokeFill',
  ...PLAIN_LINE_FIELDS,
  'effects',
  'styleIdForEffect',
  'opacity',
  'blendMode',
] as const satisfies readonly (keyof NodeChange)[]

/** How a layer is painted, for one that takes its place. */
export function lookOf(node: Node): Partial<NodeChange> {
  const look: Record<string, unknown> = {}
  for (const field of LOOK) {
    const value = node.get(field)
    if (value !== undefined) look[field] = value
  }
  return look as Partial<NodeChange>
}
