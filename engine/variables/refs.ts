import type { NodeChange, Paint, VariableData } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'

const NONE: readonly string[] = []

/** Fields that can refer to variables, styles and components anywhere inside; few layers have them. */
const DEEP = [
  'parameterConsumptionMap',
  'componentPropAssignments',
  'componentPropDefs',
  'variableDataValues',
  'overriddenVariableId',
  'variableSetID',
  'variableSetModes',
  'variableModeBySetMap',
  'prototypeInteractions',
  'timelineOffsetVar',
  'timelineDurationVar',
  'audioFills',
  'audioTracks',
  'hyperlink',
] as const

/** Whatever else a record names, these fields change what it refers to. */
const FIELDS = new Set<string>([
  ...DEEP,
  'styleIdForFill',
  'styleIdForStrokeFill',
  'styleIdForText',
  'styleIdForEffect',
  'styleIdForGrid',
  'fillPaints',
  'strokePaints',
  'effects',
  'layoutGrids',
  'textData',
  'symbolData',
  'overriddenSymbolID',
])
export const touchesRefs = (fields: object) => {
  for (const field in fields) if (FIELDS.has(field)) return true
  return false
}

/** The variables, collections, styles and components a record refers to. */
export function assetRefs(rec: Readonly<NodeChange>): readonly string[] {
  let found: Set<string> | null = null
  const add = (id: unknown) => {
    const text = idText(id)
    if (text) (found ??= new Set()).add(text)
  }
  const look = (each: Readonly<NodeChange>) => {
    if (each.styleIdForFill) add(each.styleIdForFill.guid)
    if (each.styleIdForStrokeFill) add(each.styleIdForStrokeFill.guid)
    if (each.styleIdForText) add(each.styleIdForText.guid)
    if (each.styleIdForEffect) add(each.styleIdForEffect.guid)
    if (each.styleIdForGrid) add(each.styleIdForGrid.guid)
    if (each.fillPaints) lookAtPaints(each.fillPaints, add)
    if (each.strokePaints) lookAtPaints(each.strokePaints, add)
    if (each.effects) for (const effect of each.effects) lookAtCompanions(effect, add)
    if (each.layoutGrids) for (const grid of each.layoutGrids) lookAtCompanions(grid, add)
    if (each.textData?.styleOverrideTable) for (const run of each.textData.styleOverrideTable) look(run)
    if (each.overriddenSymbolID) add(each.overriddenSymbolID)
    if (each.symbolData) {
      add(each.symbolData.symbolID)
      for (const entry of each.symbolData.symbolOverrides ?? []) {
        look(entry)
        // a deleted variant's layers are still asked for by name
        for (const key of entry.guidPath?.guids ?? []) add(key)
      }
    }
    for (const field of DEEP) if (each[field] !== undefined) lookInside(each[field], add)
  }
  look(rec)
  return found ? [...(found as Set<string>)] : NONE
}

type Add = (id: unknown) => void

function lookAtPaints(paints: readonly Paint[], add: Add) {
  for (const paint of paints) {
    if (paint.colorVar) lookInside(paint.colorVar, add)
    if (paint.opacityVar) lookInside(paint.opacityVar, add)
    if (paint.stopsVar) lookInside(paint.stopsVar, add)
  }
}

function lookAtCompanions(holder: object, add: Add) {
  for (const name in holder)
    if (name.endsWith('Var')) lookInside((holder as Record<string, VariableData>)[name], add)
}

/** References to assets are the records with a `guid`; a component is also a property's plain value. */
function lookInside(value: unknown, add: Add) {
  if (value === null || typeof value !== 'object' || value instanceof Uint8Array) return
  if (Array.isArray(value)) {
    for (const item of value) lookInside(item, add)
    return
  }
  const record = value as Record<string, unknown>
  if (record.guid) add(record.guid)
  if (record.guidValue) add(record.guidValue)
  for (const name in record) if (name !== 'guid' && name !== 'guidValue') lookInside(record[name], add)
}
