import type { NodeChange, Paint, VariableData } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'

const NONE: readonly string[] = []

/** Fields that can refer to variables, styles and components anywhere inside; few layers have them. */
const DEEP = new Set<string>([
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
])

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

/** What the record at hand refers to; one list for all, since every node of a document is looked at when it opens. */
let found: Set<string> | null = null

function add(id: unknown) {
  const text = idText(id)
  if (text) (found ??= new Set()).add(text)
}

/** How a layer's key stands among references: libraries give out keys that may be any node's id here. */
export const keyRef = (key: string) => `@${key}`

/** The variables, collections, styles and components a record refers to. */
export function assetRefs(rec: Readonly<NodeChange>): readonly string[] {
  found = null
  look(rec)
  const refs = found as Set<string> | null
  found = null
  return refs ? [...refs] : NONE
}

function look(rec: Readonly<NodeChange>) {
  if (rec.styleIdForFill) add(rec.styleIdForFill.guid)
  if (rec.styleIdForStrokeFill) add(rec.styleIdForStrokeFill.guid)
  if (rec.styleIdForText) add(rec.styleIdForText.guid)
  if (rec.styleIdForEffect) add(rec.styleIdForEffect.guid)
  if (rec.styleIdForGrid) add(rec.styleIdForGrid.guid)
  if (rec.fillPaints) lookAtPaints(rec.fillPaints)
  if (rec.strokePaints) lookAtPaints(rec.strokePaints)
  if (rec.effects) for (const effect of rec.effects) lookAtCompanions(effect)
  if (rec.layoutGrids) for (const grid of rec.layoutGrids) lookAtCompanions(grid)
  if (rec.textData?.styleOverrideTable) for (const run of rec.textData.styleOverrideTable) look(run)
  if (rec.overriddenSymbolID) add(rec.overriddenSymbolID)
  if (rec.symbolData) {
    add(rec.symbolData.symbolID)
    for (const entry of rec.symbolData.symbolOverrides ?? []) {
      look(entry)
      // a deleted variant's layers are still asked for by name
      for (const key of entry.guidPath?.guids ?? []) add(keyRef(idText(key)!))
    }
  }
  // the many layers without any of these are through after a single glance at their fields
  for (const field in rec)
    if (DEEP.has(field) && rec[field as keyof NodeChange] !== undefined)
      lookInside(rec[field as keyof NodeChange])
}

function lookAtPaints(paints: readonly Paint[]) {
  for (const paint of paints) {
    if (paint.colorVar) lookInside(paint.colorVar)
    if (paint.opacityVar) lookInside(paint.opacityVar)
    if (paint.stopsVar) lookInside(paint.stopsVar)
  }
}

function lookAtCompanions(holder: object) {
  for (const name in holder)
    if (name.endsWith('Var')) lookInside((holder as Record<string, VariableData>)[name])
}

/** References to assets are the records with a `guid`; a component is also a property's plain value. */
function lookInside(value: unknown) {
  if (value === null || typeof value !== 'object' || value instanceof Uint8Array) return
  if (Array.isArray(value)) {
    for (const item of value) lookInside(item)
    return
  }
  const record = value as Record<string, unknown>
  if (record.guid) add(record.guid)
  if (record.guidValue) add(record.guidValue)
  for (const name in record) if (name !== 'guid' && name !== 'guidValue') lookInside(record[name])
}
