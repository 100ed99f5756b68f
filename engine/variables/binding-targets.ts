import {
  type Effect,
  type LayoutGrid,
  MODEL,
  type Paint,
  type VariableField,
} from '../../src/shared/schema/index.ts'
import { BINDING_SPECS, FIELDS_BY_PROPERTY } from '../../src/shared/variables/fields.ts'
import type { VarType } from '../../src/shared/variables/values.ts'

/**
 * Something that a variable can be bound to: a layer's field, a value of a paint, effect or layout grid, or a component
 * property.
 */
export type BindingTarget =
  | { kind: 'field'; field: VariableField; types: readonly VarType[] }
  | {
      kind: 'paint'
      list: 'fillPaints' | 'strokePaints'
      index: number
      member: 'color' | 'opacity'
      types: readonly VarType[]
    }
  | {
      kind: 'stop'
      list: 'fillPaints' | 'strokePaints'
      index: number
      stop: number
      types: readonly VarType[]
    }
  | {
      kind: 'item'
      list: 'effects' | 'layoutGrids'
      index: number
      member: string
      types: readonly VarType[]
    }
  | { kind: 'property'; name: string }

const LIST = /^(fillPaints|strokePaints|effects|layoutGrids)\[(\d+)\]\.(\w+)(?:\[(\d+)\]\.color)?$/

/** Fields that plugins and prototypes can bind to variables. The design panel has no control for this. */
const FIELDS_WITHOUT_PANEL: Partial<Record<VariableField, VarType>> = {
  STAR_INNER_SCALE: 'FLOAT',
  ARC_DATA_STARTING_ANGLE: 'FLOAT',
  ARC_DATA_ENDING_ANGLE: 'FLOAT',
  ARC_DATA_INNER_RADIUS: 'FLOAT',
  PATH_TRIM_START: 'FLOAT',
  PATH_TRIM_END: 'FLOAT',
  HYPERLINK: 'STRING',
}

/**
 * Parses the name of a binding target, such as "fillPaints[0].color". Returns null if no variable can be bound to it.
 */
export function parseBindingTarget(text: unknown): BindingTarget | null {
  if (typeof text !== 'string') return null
  if (text.startsWith('componentProperties.')) return { kind: 'property', name: text.slice(20) }
  const field = text as VariableField
  const spec = BINDING_SPECS[field]
  if (spec) return { kind: 'field', field, types: spec.also ? [spec.type, spec.also] : [spec.type] }
  if (FIELDS_WITHOUT_PANEL[field] && FIELDS_BY_PROPERTY[field])
    return { kind: 'field', field, types: [FIELDS_WITHOUT_PANEL[field]] }
  const match = LIST.exec(text)
  if (!match) return null
  const [, list, at, member, stop] = match
  const index = Number(at)
  if (list === 'fillPaints' || list === 'strokePaints') {
    if (member === 'stops' && stop !== undefined)
      return { kind: 'stop', list, index, stop: Number(stop), types: ['COLOR'] }
    if (member === 'color') return { kind: 'paint', list, index, member, types: ['COLOR'] }
    return member === 'opacity' ? { kind: 'paint', list, index, member, types: ['FLOAT'] } : null
  }
  const definition = MODEL.definition(list === 'effects' ? 'Effect' : 'LayoutGrid')
  if (stop !== undefined || !definition.byName.has(`${member}Var`)) return null
  return {
    kind: 'item',
    list: list as 'effects',
    index,
    member: member!,
    types: [/color$/i.test(member!) ? 'COLOR' : 'FLOAT'],
  }
}

export type Listed = Paint | Effect | LayoutGrid
