import { isShape } from '../../src/shared/document/layer-kinds.ts'
import { SIMPLE_STROKE_FIELDS } from '../../src/shared/schema/index.ts'
import { withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, NodeChange } from '../layer.ts'

/** Whether layers of this type are paths, or become one when the user edits their points. */
export const isEditableAsPath = (type: string): boolean => isShape(type) || type === 'TEXT_PATH'

/**
 * Returns the layers with these ids in paint order. Leaves out layers inside instances, because their shape can't
 * change. Refuses the command if fewer than `minCount` layers remain.
 */
export function resolveTargetLayers(
  engine: EngineInstance,
  refs: readonly string[],
  minCount = 1,
): DocNode[] {
  const nodes = refs
    .map((ref) => engine.doc.node(ref))
    .filter((n): n is DocNode => n !== null && n.type !== 'CANVAS')
  if (nodes.length === 0 && refs.some((ref) => ref.startsWith('I')))
    engine.refuse({ code: 'inside-instance' })
  if (nodes.length < minCount) engine.refuse({ code: minCount > 1 ? 'needs-two-shapes' : 'nothing-selected' })
  return sortBackToFront(nodes)
}

/**
 * Returns the visible layers, or all if none is visible. Commands that merge layers into one shape leave the hidden
 * ones alone.
 */
export function visibleLayersOrAll(nodes: DocNode[]): DocNode[] {
  const shown = nodes.filter((node) => node.get('visible'))
  return shown.length ? shown : nodes
}

/** Sorts layers from back to front, as they are painted. They may have different parents. */
export function sortBackToFront(nodes: readonly DocNode[]): DocNode[] {
  const path = (node: DocNode): number[] => {
    const places: number[] = []
    for (let n: DocNode | null = node; n?.parent; n = n.parent) places.unshift(n.parent.nodes.indexOf(n))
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

export const indexInParent = (node: DocNode): number => node.parent?.nodes.indexOf(node) ?? 0

const LOOK = [
  'fillPaints',
  'styleIdForFill',
  'strokePaints',
  'styleIdForStrokeFill',
  ...SIMPLE_STROKE_FIELDS,
  'effects',
  'styleIdForEffect',
  'opacity',
  'blendMode',
] as const satisfies readonly (keyof NodeChange)[]

/**
 * Returns the variable modes that apply to `layer` but not to `newParent`. A new layer in `newParent` that takes over
 * the paints of `layer` needs these modes, or its variables could give other colours.
 */
export function variableModesToKeep(
  layer: Layer,
  newParent: DocNode,
): Pick<NodeChange, 'variableModeBySetMap'> {
  const around = new Set<Layer>(withAncestors(newParent))
  const own = withAncestors(layer).filter((up) => !around.has(up))
  // The modes of inner layers come last, because later entries override earlier ones.
  const entries = own.reverse().flatMap((up) => up.get('variableModeBySetMap')?.entries ?? [])
  return entries.length ? { variableModeBySetMap: { entries } } : {}
}

/**
 * Returns the appearance of a layer that is painted as part of `ancestor`. Its opacity includes that of all its
 * ancestors up to `ancestor`.
 */
export function appearanceWithInheritedOpacity(layer: Layer, ancestor: Layer): Partial<NodeChange> {
  const ups = withAncestors(layer)
  const opacity = ups.slice(0, ups.indexOf(ancestor) + 1).reduce((left, up) => left * up.get('opacity'), 1)
  return { ...appearanceFields(layer), opacity }
}

/** Returns the paints, stroke, effects and opacity of a layer, for another layer that replaces it. */
export function appearanceFields(node: Layer): Partial<NodeChange> {
  const look: Record<string, unknown> = {}
  for (const field of LOOK) {
    const value = node.get(field)
    if (value !== undefined) look[field] = value
  }
  return look as Partial<NodeChange>
}
