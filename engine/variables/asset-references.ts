import type {
  ComponentPropAssignment,
  GUID,
  NodeChange,
  Paint,
  StyleId,
  SymbolData,
  TextData,
  VariableData,
} from '../../src/shared/schema/index.ts'
import { STYLE_SLOT, STYLE_SLOTS } from '../../src/shared/styles/styles.ts'
import { idText } from '../../src/shared/variables/values.ts'

const NONE: readonly string[] = []

export const mayChangeReferences = (fields: object) => {
  for (const field in fields) if (REFERENCE_COLLECTORS.has(field)) return true
  return false
}

type ReferenceCollector = (value: never) => void
const each = (fields: readonly (keyof NodeChange)[], lookAt: ReferenceCollector) =>
  fields.map((field) => [field, lookAt] as const)

const REFERENCE_COLLECTORS: ReadonlyMap<string, ReferenceCollector> = new Map([
  ...each(
    STYLE_SLOTS.map((slot) => STYLE_SLOT[slot].field),
    (style: StyleId) => addReference(style.guid),
  ),
  ...each(['fillPaints', 'strokePaints'], collectPaintReferences),
  ...each(['effects', 'layoutGrids'], (list: object[]) => list.forEach(collectVariableReferences)),
  ...each(['textData', 'vectorData'], (data: Pick<TextData, 'styleOverrideTable'>) =>
    data.styleOverrideTable?.forEach(collectReferences),
  ),
  ...each(['overriddenSymbolID'], addReference),
  ...each(['symbolData'], collectInstanceReferences),
  ...each(['componentPropAssignments'], collectPropertyReferences),
  ...each(
    [
      'parameterConsumptionMap',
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
    ],
    collectNestedReferences,
  ),
])

/**
 * The references found so far in the record being read: the first one, and any others. Most records have at most one,
 * and avoiding a set for them speeds up opening a document.
 */
let first: readonly string[] = NONE
let more: Set<string> | null = null
/**
 * Cache of reference lists that contain a single ID, so that thousands of layers that refer to the same asset share one
 * list. The last eight bits of the ID determine its slot.
 */
const named = Array.from({ length: 256 }, () => ({ sessionID: -1, localID: -1, alone: NONE }))

function addReference(id: GUID | undefined) {
  if (id?.sessionID === undefined) return
  const { sessionID, localID } = id
  const known = named[localID & 255]!
  if (sessionID !== known.sessionID || localID !== known.localID)
    Object.assign(known, { sessionID, localID, alone: [`${sessionID}:${localID}`] })
  if (first === NONE) first = known.alone
  else addReferenceId(known.alone[0]!)
}

function addReferenceId(ref: string) {
  more ??= new Set()
  more.add(ref)
}

/**
 * Returns the reference to a layer by its key in a component. The prefix tells it apart from a node ID, because a key
 * from a library may equal the ID of another node in this document.
 */
export const layerKeyReference = (key: string) => `@${key}`

/**
 * Returns the reference to a component property whose value comes from a variable. The prefix tells it apart from a
 * node ID. Such a variable may determine which variant is shown.
 */
export const propertyReference = (id: string) => `#${id}`

/** Returns the IDs of all variables, collections, styles and components that a record refers to. */
export function assetReferencesOf(rec: Readonly<NodeChange>): readonly string[] {
  first = NONE
  collectReferences(rec)
  if (!more) return first
  const refs = [...new Set([...first, ...more])]
  more = null
  return refs
}

/** Collects the references in a record. Only looks at the few fields that can contain any. */
function collectReferences(rec: Readonly<NodeChange>) {
  for (const field in rec) {
    const lookAt = REFERENCE_COLLECTORS.get(field)
    const value = lookAt && rec[field as keyof NodeChange]
    if (value) lookAt(value as never)
  }
}

function collectInstanceReferences({ symbolID, symbolOverrides = [] }: SymbolData) {
  addReference(symbolID)
  for (const entry of symbolOverrides) {
    collectReferences(entry)
    // Overrides refer to a layer by its key. Register this reference, so that the override is still found after the
    // layer's variant was deleted
    for (const key of entry.guidPath?.guids ?? []) addReferenceId(layerKeyReference(idText(key)!))
  }
}

function collectPropertyReferences(assignments: readonly ComponentPropAssignment[]) {
  collectNestedReferences(assignments)
  for (const { defID, varValue } of assignments)
    if (defID && varValue) addReferenceId(propertyReference(idText(defID)!))
}

function collectPaintReferences(paints: readonly Paint[]) {
  for (const paint of paints) {
    const alias = paint.colorVar?.value?.alias
    if (alias) addReference(alias.guid)
    else if (paint.colorVar) collectNestedReferences(paint.colorVar)
    if (paint.opacityVar) collectNestedReferences(paint.opacityVar)
    if (paint.stopsVar) collectNestedReferences(paint.stopsVar)
  }
}

function collectVariableReferences(holder: object) {
  for (const name in holder)
    if (name.endsWith('Var')) collectNestedReferences((holder as Record<string, VariableData>)[name])
}

/**
 * Collects all references in a value, at any depth. A reference is an object with a `guid` or, if the value of a
 * property is a component, with a `guidValue`.
 */
function collectNestedReferences(value: unknown) {
  if (value === null || typeof value !== 'object' || value instanceof Uint8Array) return
  if (Array.isArray(value)) {
    for (const item of value) collectNestedReferences(item)
    return
  }
  const record = value as Record<string, unknown>
  if (record.guid) addReference(record.guid as GUID)
  if (record.guidValue) addReference(record.guidValue as GUID)
  for (const name in record)
    if (name !== 'guid' && name !== 'guidValue') collectNestedReferences(record[name])
}
