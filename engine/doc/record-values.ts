import { mapNestedValues, type ValueLocation } from '../../src/shared/document/index.ts'
import { toSinglePrecision } from '../../src/shared/geometry/matrix.ts'
import { type GUID, MODEL, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import type { Matrix } from '../layer.ts'

const GUIDS: ReadonlySet<string> = new Set(['GUID'])

/**
 * GUID fields that contain something else than the id of a node, grouped by schema type. 'part' is the id of a
 * component property or variable mode, 'track' that of a grid row or column.
 */
const NON_NODE_IDS: Record<string, Record<string, 'part' | 'track'> | undefined> = {
  // ids of component properties, and of the modes of variable collections
  ComponentPropDef: { id: 'part', parentPropDefId: 'part' },
  ComponentPropAssignment: { defID: 'part' },
  ComponentPropRef: { defID: 'part' },
  PropRefValue: { defId: 'part' },
  VariantPropSpec: { propDefId: 'part' },
  VariableSetMode: { id: 'part', parentModeId: 'part' },
  VariableDataValuesEntry: { modeID: 'part' },
  VariableModeBySetMapEntry: { variableModeID: 'part' },
  PrototypeAction: { targetVariableModeID: 'part' },
  // the id of a grid row or column is only used within the same grid, so it never has to be replaced
  GUIDPositionMapEntry: { id: 'track' },
  GUIDGridTrackSizeMapEntry: { id: 'track' },
  NodeChange: { gridRowAnchor: 'track', gridColumnAnchor: 'track' },
}

type Guids = ReadonlyMap<string, GUID>

const idsOfThisDocument = new WeakSet<GUID>()

/**
 * Parses the id of a node in this document and marks it, so that `replaceIds` leaves it unchanged. For records whose
 * other ids still belong to another file.
 */
export function parseGuidToKeep(id: string): GUID {
  const guid = parseGuid(id)
  idsOfThisDocument.add(guid)
  return guid
}

/**
 * Replaces the ids in a record:
 * - ids of nodes by those in `nodeIds`
 * - keys of layers in components by those in `keys`
 * - ids of component properties and variable modes by those in `parts`
 * Keys, properties and modes can come from a library and happen to have the id of an unrelated node in this document.
 * That is why they have their own maps. `own`: the record belongs to the caller and may be modified directly.
 */
export function replaceIds(
  rec: NodeChange,
  nodeIds: Guids,
  { keys, parts, own }: { keys?: Guids; parts?: Guids; own?: boolean } = {},
): NodeChange {
  const here = (_def: string, value: Record<string, unknown>, { parent, field }: ValueLocation) => {
    const other = NON_NODE_IDS[parent]?.[field]
    if (other === 'track' || idsOfThisDocument.has(value as unknown as GUID)) return value
    const isKey = parent === 'GUIDPath' || field === 'layerKey'
    const map = isKey ? keys : other ? parts : nodeIds
    return map?.get(`${value.sessionID}:${value.localID}`) ?? value
  }
  return mapNestedValues(MODEL, 'NodeChange', rec, GUIDS, here, own) as NodeChange
}

/**
 * Replaces the ids in the record of a copied layer. If a component is copied, the copy is an instance of it, and
 * `instanceIdsByComponent` maps the component to this instance. Interactions and measurements are changed to refer to
 * the new instance. Copied instances of the component keep showing the original.
 */
export function replaceIdsInCopy(
  rec: NodeChange,
  newIds: ReadonlyMap<string, GUID>,
  instanceIdsByComponent: ReadonlyMap<string, GUID>,
): NodeChange {
  const mapped = replaceIds(rec, newIds, { own: true })
  const { prototypeInteractions, annotationMeasurements } = mapped
  if (!instanceIdsByComponent.size || !(prototypeInteractions || annotationMeasurements)) return mapped
  return {
    ...mapped,
    ...replaceIds({ prototypeInteractions, annotationMeasurements }, instanceIdsByComponent),
  }
}

/** The error for a value that doesn't match the schema. */
export class InvalidValueError extends Error {}

/**
 * Checks fields from a caller and converts them to the form in which records store them. Throws `InvalidValueError` for
 * an unknown field or enum value, an invalid GUID, or a number that isn't finite. The store would reject the whole
 * batch of changes because of one such value.
 */
export function toValidFields(fields: Record<string, unknown>): Record<string, unknown> {
  if (fields instanceof CheckedFields) return fields
  const { byName } = MODEL.definition('NodeChange')
  const result = new CheckedFields()
  CheckedFields.latest = result
  for (const name in fields) {
    const field = byName.get(name)
    if (!field?.type) throw new InvalidValueError(`no field ${name}`)
    const value = fields[name]
    try {
      result[name] = value == null ? undefined : toValidValue(field.type, field.isArray, value)
    } catch (error) {
      throw withFieldPath(name, error)
    }
  }
  return result
}

/**
 * Fields that have been checked. If thousands of layers get the same fields, they are checked only once and the layers
 * share the values.
 */
class CheckedFields {
  [field: string]: unknown
  /**
   * Keeps the newest object of this class in memory. If no object were left, the browser would discard the code that it
   * compiled for the class.
   */
  static latest: CheckedFields
}

/**
 * Adds a field's name to an error, so that the message contains the path to the invalid value. The path is only built
 * if there is an error.
 */
const withFieldPath = (step: string, error: unknown) =>
  error instanceof InvalidValueError ? new InvalidValueError(step + error.message) : error

function toValidValue(type: string, isArray: boolean, value: unknown): unknown {
  if (isArray) {
    if (type === 'byte') return toValidBytes(value)
    if (!Array.isArray(value)) throw new InvalidValueError(" isn't a list")
    return value.map((item, i) => {
      try {
        return toValidValue(type, false, item)
      } catch (error) {
        throw withFieldPath(`[${i}]`, error)
      }
    })
  }
  switch (type) {
    case 'float':
      return toFloat32(requireFinite(value))
    case 'int':
      return Math.trunc(requireFinite(value))
    case 'uint':
    case 'byte':
      return Math.max(0, Math.trunc(requireFinite(value)))
    case 'int64':
    case 'uint64':
      return typeof value === 'bigint' ? value : BigInt(Math.trunc(requireFinite(value)))
    case 'bool':
      if (typeof value !== 'boolean') throw new InvalidValueError(" isn't true or false")
      return value
    case 'string':
      if (typeof value !== 'string') throw new InvalidValueError(" isn't a text")
      return value
    case 'GUID':
      try {
        if (typeof value === 'string') return parseGuid(value)
        const { sessionID, localID } = value as { sessionID: number; localID: number }
        return parseGuid(`${sessionID}:${localID}`)
      } catch {
        throw new InvalidValueError(" isn't a GUID")
      }
    case 'Matrix':
      // dragging writes a matrix to every moved layer, so matrices have their own fast check
      if (isValidMatrix(value)) return toSinglePrecision(value)
  }
  const definition = MODEL.definition(type)
  if (definition.kind === 'ENUM') {
    if (typeof value !== 'string' || !definition.byName.has(value))
      throw new InvalidValueError(`: no ${type} ${value}`)
    return value
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    throw new InvalidValueError(` isn't a ${type}`)
  const record = value as Record<string, unknown>
  const result: Record<string, unknown> = {}
  for (const name in record) {
    if (record[name] == null) continue
    const field = definition.byName.get(name)
    if (!field?.type) throw new InvalidValueError(`: no field ${name}`)
    try {
      result[name] = toValidValue(field.type, field.isArray, record[name])
    } catch (error) {
      throw withFieldPath(`.${name}`, error)
    }
  }
  if (definition.kind === 'STRUCT')
    for (const { name } of definition.fields)
      if (!(name in result)) throw new InvalidValueError(`.${name} is missing`)
  return result
}

const LARGEST_FLOAT = 3.4028234663852886e38

/**
 * Rounds a number to 32-bit precision, as records store it. Numbers beyond the 32-bit range would become infinite, and
 * so would everything computed from them. They are replaced by the largest possible number.
 */
const toFloat32 = (value: number) => Math.max(-LARGEST_FLOAT, Math.min(LARGEST_FLOAT, Math.fround(value)))

function requireFinite(value: unknown): number {
  if (!Number.isFinite(value)) throw new InvalidValueError(" isn't a number")
  return value as number
}

function isValidMatrix(value: unknown): value is Matrix {
  if (typeof value !== 'object' || value === null || Object.keys(value).length !== 6) return false
  const { m00, m01, m02, m10, m11, m12 } = value as Matrix
  return [m00, m01, m02, m10, m11, m12].every(
    (part) => Number.isFinite(part) && Math.abs(part) <= LARGEST_FLOAT,
  )
}

function toValidBytes(value: unknown): Uint8Array {
  if (value instanceof Uint8Array) return value
  if (Array.isArray(value)) return Uint8Array.from(value as number[])
  if (typeof value === 'string' && /^([0-9a-f]{2})+$/i.test(value))
    return Uint8Array.from(value.match(/../g)!, (pair) => Number.parseInt(pair, 16))
  throw new InvalidValueError(" isn't a list of bytes")
}
