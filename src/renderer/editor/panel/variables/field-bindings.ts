import type { NodeRecord } from '../../../../../engine/index.ts'
import { MIXED, type Mixed } from '../../../../shared/design/interaction.ts'
import { isFrame } from '../../../../shared/document/layer-kinds.ts'
import type { VariableField as FieldName, VariableScope } from '../../../../shared/schema/index.ts'
import { boundVariableIds, colorVariableId } from '../../../../shared/variables/records.ts'
import type { EditorController } from '../../controller/controller.ts'
import { bindVariable } from '../../variables/binding.ts'
import { readLayers } from '../handlers.ts'
import { commonValue } from '../mixed.ts'
import { isTextNode } from '../sections.ts'

const CORNER_FIELDS: readonly FieldName[] = [
  'RECTANGLE_TOP_LEFT_CORNER_RADIUS',
  'RECTANGLE_TOP_RIGHT_CORNER_RADIUS',
  'RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS',
  'RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS',
]
export const isCorner = (field: FieldName): boolean => CORNER_FIELDS.includes(field)

type Bindings = ReadonlyMap<string, string>
const NONE: Bindings = new Map()
// cached, because every field of the panel reads the bindings of all selected layers, which can be thousands
const bindingsCache = new WeakMap<NodeRecord, Bindings>()

function boundVariablesOf(node: NodeRecord): Bindings {
  if (!node.parameterConsumptionMap) return NONE
  let found = bindingsCache.get(node)
  if (!found) bindingsCache.set(node, (found = boundVariableIds(node)))
  return found
}

const variableBoundTo = (node: NodeRecord, field: FieldName): string | null => {
  const bindings = boundVariablesOf(node)
  return bindings.get(field) ?? (isCorner(field) ? bindings.get('CORNER_RADIUS') : undefined) ?? null
}

/**
 * Returns the id of the variable to which the given fields of all layers are bound. Returns MIXED if the layers or
 * fields differ, and null if nothing is bound.
 */
export function commonBoundVariable(
  nodes: readonly NodeRecord[],
  fields: readonly FieldName[],
): string | Mixed | null {
  if (!nodes.some((node) => node.parameterConsumptionMap)) return null
  const [first] = fields
  const found = first ? commonValue(nodes, (node) => variableBoundTo(node, first)) : null
  for (const field of fields)
    if (field !== first && commonValue(nodes, (node) => variableBoundTo(node, field)) !== found) return MIXED
  return found
}

/**
 * Binds fields of layers to a variable, or detaches them if `variableId` is null. If all corners of a layer are bound
 * to one variable and only one corner changes, the other corners stay bound.
 */
export function bindFieldsToVariable(
  ed: EditorController,
  layerIds: readonly string[],
  fields: readonly FieldName[],
  variableId: string | null,
): void {
  const whole = fields.some(isCorner)
    ? readLayers(ed, layerIds).filter((node) => boundVariablesOf(node).has('CORNER_RADIUS'))
    : []
  if (whole.length === 0) return bindVariable(ed, layerIds, fields, variableId)
  ed.batch(variableId ? 'Apply variable' : 'Detach variable', () => {
    for (const node of whole) {
      const bindings = boundVariablesOf(node)
      const held = bindings.get('CORNER_RADIUS') as string
      const others = CORNER_FIELDS.filter((corner) => !bindings.has(corner) && !fields.includes(corner))
      bindVariable(ed, [node.guid], 'CORNER_RADIUS', null)
      if (others.length > 0) bindVariable(ed, [node.guid], others, held)
    }
    bindVariable(ed, layerIds, fields, variableId)
  })
}

export type PaintField = 'fillPaints' | 'strokePaints'

/** Returns the scope that a colour variable must have to be offered for the layers' fills or strokes. */
export function colorVariableScope(nodes: readonly NodeRecord[], field: PaintField): VariableScope {
  if (field === 'strokePaints') return 'STROKE_COLOR'
  if (nodes.every(isFrame)) return 'FRAME_FILL_COLOR'
  if (nodes.every(isTextNode)) return 'TEXT_FILL_COLOR'
  return nodes.some((node) => isFrame(node) || isTextNode(node)) ? 'FILL_COLOR' : 'SHAPE_FILL_COLOR'
}

type Effect = NonNullable<NodeRecord['effects']>[number]
const EFFECT_VARIABLE_FIELD: Readonly<Record<string, keyof Effect>> = {
  color: 'colorVar',
  radius: 'radiusVar',
  spread: 'spreadVar',
  x: 'xVar',
  y: 'yVar',
}

/**
 * Returns the variable that one value of an effect is bound to, for example its radius. `effectIndex` is the effect's
 * position in the layers' lists of effects.
 */
export const commonEffectVariable = (
  nodes: readonly NodeRecord[],
  effectIndex: number,
  member: string,
): string | Mixed | null =>
  commonValue(nodes, (node) =>
    colorVariableId({ colorVar: node.effects?.[effectIndex]?.[EFFECT_VARIABLE_FIELD[member] ?? 'colorVar'] }),
  )
