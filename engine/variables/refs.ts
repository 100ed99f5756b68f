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

export const touchesRefs = (fields: object) => {
  for (const field in fields) if (LOOK_AT.has(field)) return true
  return false
}

type LookAt = (value: never) => void
const each = (fields: readonly (keyof NodeChange)[], lookAt: LookAt) =>
  fields.map((field) => [field, lookAt] as const)

const LOOK_AT: ReadonlyMap<string, LookAt> = new Map([
  ...each(
    STYLE_SLOTS.map((slot) => STYLE_SLOT[slot].field),
    (style: StyleId) => add(style.guid),
  ),
  ...each(['fillPaints', 'strokePaints'], lookAtPaints),
  ...each(['effects', 'layoutGrids'], (list: object[]) => list.forEach(lookAtCompanions)),
  ...each(['textData', 'vectorData'], (data: Pick<TextData, 'styleOverrideTable'>) =>
    data.styleOverrideTable?.forEach(look),
  ),
  ...each(['overriddenSymbolID'], add),
  ...each(['symbolData'], lookAtInstance),
  ...each(['componentPropAssignments'], lookAtAssignments),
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
    lookInside,
  ),
])

/**
 * The references found so far in the record being read: the first one, and any others. Most records have at most one,
 * and avoiding a set for them speeds up opening a document.
 */
let first: readonly string[] = NONE
let more: Set<string> | null = null
/**
 * Cache of reference lists with a single ID. Thousands of layers refer to the same few assets and can share one list.
 * The slot is given by the ID's last eight bits.
 */
const named = Array.from({ length: 256 }, () => ({ sessionID: -1, localID: -1, alone: NONE }))

function add(id: GUID | undefined) {
  if (id?.sessionID === undefined) return
  const { sessionID, localID } = id
  const known = named[localID & 255]!
  if (sessionID !== known.sessionID || localID !== known.localID)
    Object.assign(known, { sessionID, localID, alone: [`${sessionID}:${localID}`] })
  if (first === NONE) first = known.alone
  else addText(known.alone[0]!)
}

function addText(ref: string) {
  more ??= new Set()
  more.add(ref)
}

/**
 * Marks a reference to a layer by its key in a component. The prefix is needed because a key from a library may equal
 * the ID of another node in this document.
 */
export const keyRef = (key: string) => `@${key}`

/**
 * Marks a reference to a component property whose value comes from a variable. The variable may thereby determine which
 * variant is shown.
 */
export const propertyRef = (id: string) => `#${id}`

/** Returns the IDs of all variables, collections, styles and components that a record refers to. */
export function assetRefs(rec: Readonly<NodeChange>): readonly string[] {
  first = NONE
  look(rec)
  if (!more) return first
  const refs = [...new Set([...first, ...more])]
  more = null
  return refs
}

/** Collects the references in a record. Only looks at the few fields that can contain any. */
function look(rec: Readonly<NodeChange>) {
  for (const field in rec) {
    const lookAt = LOOK_AT.get(field)
    const value = lookAt && rec[field as keyof NodeChange]
    if (value) lookAt(value as never)
  }
}

function lookAtInstance({ symbolID, symbolOverrides = [] }: SymbolData) {
  add(symbolID)
  for (const entry of symbolOverrides) {
    look(entry)
    // Overrides refer to layers by key, which must still be found after their variant was deleted
    for (const key of entry.guidPath?.guids ?? []) addText(keyRef(idText(key)!))
  }
}

function lookAtAssignments(assignments: readonly ComponentPropAssignment[]) {
  lookInside(assignments)
  for (const { defID, varValue } of assignments) if (defID && varValue) addText(propertyRef(idText(defID)!))
}

function lookAtPaints(paints: readonly Paint[]) {
  for (const paint of paints) {
    const alias = paint.colorVar?.value?.alias
    if (alias) add(alias.guid)
    else if (paint.colorVar) lookInside(paint.colorVar)
    if (paint.opacityVar) lookInside(paint.opacityVar)
    if (paint.stopsVar) lookInside(paint.stopsVar)
  }
}

function lookAtCompanions(holder: object) {
  for (const name in holder)
    if (name.endsWith('Var')) lookInside((holder as Record<string, VariableData>)[name])
}

/**
 * Collects all references in a value. They are objects with a `guid`, or with a `guidValue` if a component is the value
 * of a property.
 */
function lookInside(value: unknown) {
  if (value === null || typeof value !== 'object' || value instanceof Uint8Array) return
  if (Array.isArray(value)) {
    for (const item of value) lookInside(item)
    return
  }
  const record = value as Record<string, unknown>
  if (record.guid) add(record.guid as GUID)
  if (record.guidValue) add(record.guidValue as GUID)
  for (const name in record) if (name !== 'guid' && name !== 'guidValue') lookInside(record[name])
}
