import { mapValue, type Place } from '../../src/shared/document/index.ts'
import { storedMatrix } from '../../src/shared/geometry/matrix.ts'
import { type GUID, MODEL, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import type { Matrix } from '../layer.ts'

const GUIDS: ReadonlySet<string> = new Set(['GUID'])

/** GUIDs that name no node, by what holds them. */
const OTHERS: Record<string, Record<string, 'part' | 'track'> | undefined> = {
  // a component's property or a collection's mode
  ComponentPropDef: { id: 'part', parentPropDefId: 'part' },
  ComponentPropAssignment: { defID: 'part' },
  ComponentPropRef: { defID: 'part' },
  PropRefValue: { defId: 'part' },
  VariantPropSpec: { propDefId: 'part' },
  VariableSetMode: { id: 'part', parentModeId: 'part' },
  VariableDataValuesEntry: { modeID: 'part' },
  VariableModeBySetMapEntry: { variableModeID: 'part' },
  PrototypeAction: { targetVariableModeID: 'part' },
  // rows and columns count through their grid alone, whose layers name them: no other map has to do with them
  GUIDPositionMapEntry: { id: 'track' },
  GUIDGridTrackSizeMapEntry: { id: 'track' },
  NodeChange: { gridRowAnchor: 'track', gridColumnAnchor: 'track' },
}

type Guids = ReadonlyMap<string, GUID>

const meant = new WeakSet<GUID>()

/** An id that means a node here already, in a record whose other ids are still another file's. */
export function idHere(id: string): GUID {
  const guid = parseGuid(id)
  meant.add(guid)
  return guid
}

/**
 * The record with every GUID of a node that `nodes` knows replaced by its new one. The keys of layers in components,
 * properties and modes have maps of their own: a library gave those out, so they may equal any node's id here. A record
 * that is the caller's `own` changes itself.
 */
export function mapGuids(
  rec: NodeChange,
  nodes: Guids,
  { keys, parts, own }: { keys?: Guids; parts?: Guids; own?: boolean } = {},
): NodeChange {
  const here = (_def: string, value: Record<string, unknown>, { parent, field }: Place) => {
    const other = OTHERS[parent]?.[field]
    if (other === 'track' || meant.has(value as unknown as GUID)) return value
    const isKey = parent === 'GUIDPath' || field === 'layerKey'
    const map = isKey ? keys : other ? parts : nodes
    return map?.get(`${value.sessionID}:${value.localID}`) ?? value
  }
  return mapValue(MODEL, 'NodeChange', rec, GUIDS, here, own) as NodeChange
}

/**
 * Gives the record of a copy its new GUIDs. Where instances came in place of components, what shows a component goes on
 * showing it, and interactions and measurements lead to the instance.
 */
export function mapCopied(
  rec: NodeChange,
  guids: ReadonlyMap<string, GUID>,
  instances: ReadonlyMap<string, GUID>,
): NodeChange {
  const mapped = mapGuids(rec, guids, { own: true })
  const { prototypeInteractions, annotationMeasurements } = mapped
  if (!instances.size || !(prototypeInteractions || annotationMeasurements)) return mapped
  return { ...mapped, ...mapGuids({ prototypeInteractions, annotationMeasurements }, instances) }
}

/** What a caller handed in doesn't fit the schema. */
export class Misfit extends Error {}

/**
 * Fields from outside in schema form: engine and schema form are both taken, floats become what a file can
 * hold. Throws `Misfit` on an unknown field, an unknown name of an enumeration, a bad GUID or a number that
 * isn't finite, since the store refuses the whole batch that holds one.
 */
export function checkedFields(fields: Record<string, unknown>): Record<string, unknown> {
  if (fields instanceof Fitting) return fields
  const { byName } = MODEL.def('NodeChange')
  const result = new Fitting()
  Fitting.latest = result
  for (const name in fields) {
    const field = byName.get(name)
    if (!field?.type) throw new Misfit(`no field ${name}`)
    const value = fields[name]
    try {
      result[name] = value == null ? undefined : checked(field.type, field.isArray, value)
    } catch (error) {
      throw within(name, error)
    }
  }
  return result
}

/** Fields that were checked: a thousand layers that get them share one check, and the values. */
class Fitting {
  [field: string]: unknown
  /** As long as there is one, the browser remembers what it compiled for them. */
  static latest: Fitting
}

/** The way to a misfit is put together only when there is one. */
const within = (step: string, error: unknown) =>
  error instanceof Misfit ? new Misfit(step + error.message) : error

function checked(type: string, isArray: boolean, value: unknown): unknown {
  if (isArray) {
    if (type === 'byte') return checkedBytes(value)
    if (!Array.isArray(value)) throw new Misfit(" isn't a list")
    return value.map((item, i) => {
      try {
        return checked(type, false, item)
      } catch (error) {
        throw within(`[${i}]`, error)
      }
    })
  }
  switch (type) {
    case 'float':
      return single(finite(value))
    case 'int':
      return Math.trunc(finite(value))
    case 'uint':
    case 'byte':
      return Math.max(0, Math.trunc(finite(value)))
    case 'int64':
    case 'uint64':
      return typeof value === 'bigint' ? value : BigInt(Math.trunc(finite(value)))
    case 'bool':
      if (typeof value !== 'boolean') throw new Misfit(" isn't true or false")
      return value
    case 'string':
      if (typeof value !== 'string') throw new Misfit(" isn't a text")
      return value
    case 'GUID':
      try {
        if (typeof value === 'string') return parseGuid(value)
        const { sessionID, localID } = value as { sessionID: number; localID: number }
        return parseGuid(`${sessionID}:${localID}`)
      } catch {
        throw new Misfit(" isn't a GUID")
      }
    case 'Matrix':
      // what a drag writes on every layer
      if (isWholeMatrix(value)) return storedMatrix(value)
  }
  const definition = MODEL.def(type)
  if (definition.kind === 'ENUM') {
    if (typeof value !== 'string' || !definition.byName.has(value)) throw new Misfit(`: no ${type} ${value}`)
    return value
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    throw new Misfit(` isn't a ${type}`)
  const record = value as Record<string, unknown>
  const result: Record<string, unknown> = {}
  for (const name in record) {
    if (record[name] == null) continue
    const field = definition.byName.get(name)
    if (!field?.type) throw new Misfit(`: no field ${name}`)
    try {
      result[name] = checked(field.type, field.isArray, record[name])
    } catch (error) {
      throw within(`.${name}`, error)
    }
  }
  if (definition.kind === 'STRUCT')
    for (const { name } of definition.fields) if (!(name in result)) throw new Misfit(`.${name} is missing`)
  return result
}

const LARGEST = 3.4028234663852886e38

/** As records keep it. Past the largest it would be endless, and nothing could be worked out from it any more. */
const single = (value: number) => Math.max(-LARGEST, Math.min(LARGEST, Math.fround(value)))

function finite(value: unknown): number {
  if (!Number.isFinite(value)) throw new Misfit(" isn't a number")
  return value as number
}

function isWholeMatrix(value: unknown): value is Matrix {
  if (typeof value !== 'object' || value === null || Object.keys(value).length !== 6) return false
  const { m00, m01, m02, m10, m11, m12 } = value as Matrix
  return [m00, m01, m02, m10, m11, m12].every((part) => Number.isFinite(part) && Math.abs(part) <= LARGEST)
}

function checkedBytes(value: unknown): Uint8Array {
  if (value instanceof Uint8Array) return value
  if (Array.isArray(value)) return Uint8Array.from(value as number[])
  if (typeof value === 'string' && /^([0-9a-f]{2})+$/i.test(value))
    return Uint8Array.from(value.match(/../g)!, (pair) => Number.parseInt(pair, 16))
  throw new Misfit(" isn't a list of bytes")
}
