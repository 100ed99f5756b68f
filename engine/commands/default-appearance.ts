import { layerRefs } from '../../src/shared/calls/arguments.ts'
import { isShape } from '../../src/shared/document/layer-kinds.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, NodeChange, NodeType } from '../layer.ts'
import { defineCommand } from './command.ts'

/** The fill of new sections: a grey on which white frames stand out, and text is readable in both themes. */
export const SECTION_FILL: NonNullable<NodeChange['fillPaints']> = [
  { type: 'SOLID', color: { r: 0.9, g: 0.9, b: 0.9, a: 1 }, opacity: 1, visible: true },
]

const APPEARANCE_FIELDS = [
  'fillPaints',
  'strokePaints',
  'strokeWeight',
  'strokeAlign',
  'strokeCap',
  'strokeJoin',
  'dashPattern',
  'effects',
  'opacity',
  'blendMode',
] as const satisfies readonly (keyof NodeChange)[]

/**
 * Returns the group of layer types with which a type shares its default appearance: lines, or everything with an area.
 * Null if the type has no default appearance.
 */
const appearanceGroupOf = (type: NodeType) =>
  type === 'LINE' ? 'LINE' : isShape(type) && type !== 'VECTOR' ? 'AREA' : null

const defaultsByEngine = new WeakMap<EngineInstance, Map<string, Partial<NodeChange>>>()

/**
 * Returns the appearance that the user set as default for new layers of a type. It is kept until the file is closed.
 */
export function defaultAppearance(it: EngineInstance, type: NodeType): Partial<NodeChange> {
  const kind = appearanceGroupOf(type)
  return (kind && defaultsByEngine.get(it)?.get(kind)) || {}
}

function appearanceOf(layer: Layer): Partial<NodeChange> {
  const look: Record<string, unknown> = {}
  for (const field of APPEARANCE_FIELDS) look[field] = layer.get(field)
  return look as Partial<NodeChange>
}

function setDefaultAppearance(engine: EngineInstance, _args: unknown, layerIds: readonly string[]) {
  const layer = engine.doc.layer(layerIds[0] ?? '')
  if (!layer) engine.refuse({ code: 'nothing-selected' })
  const kind = appearanceGroupOf(layer.node.type)
  if (!kind) engine.refuse({ code: 'nothing-to-apply' })
  let looks = defaultsByEngine.get(engine)
  if (!looks) defaultsByEngine.set(engine, (looks = new Map()))
  looks.set(kind, appearanceOf(layer))
}

export const defaultCommands: Record<string, Command> = {
  SET_DEFAULT_PROPERTIES: defineCommand(
    undefined,
    { refs: layerRefs },
    setDefaultAppearance,
    (it, refs) => refs.length === 1 && !!appearanceGroupOf(it.doc.layer(refs[0]!)?.node.type ?? 'NONE'),
  ),
}
