// Nodes exist in two forms. Files and the store use the schema's form. The engine and the pages use the engine's form:
// GUIDs are text, 64-bit integers are numbers, byte arrays are lists of numbers, and blobs are base64.
import { base64ToBytes, bytesToBase64 } from './base64.ts'
import { NATIVE_TYPES } from './binary-schema.ts'
import { holdAnyNumber } from './codec-parts.ts'
import type { EngineNodeChange } from './engine-types.generated.ts'
import { guidKey, parseGuid } from './guid.ts'
import { MODEL, type ModelField, type SchemaModel } from './model.ts'
import type { GUID, Message, NodeChange } from './types.generated.ts'

export interface EngineMessage {
  type: 'NODE_CHANGES'
  sessionID: number
  nodeChanges: EngineNodeChange[]
  /** Blobs encoded in base64. Absent if there are none. */
  blobs?: string[]
  /** Version of the computed fields in the nodes, if they have any. */
  derivedDataVersion?: number
}

type Convert = (model: SchemaModel, type: string, isArray: boolean, value: unknown) => unknown

/** Converts a value to the engine's form. Returns undefined if the value doesn't match its type in the schema. */
export function toEngineValue(model: SchemaModel, type: string, isArray: boolean, value: unknown): unknown {
  if (value == null) return undefined
  if (isArray) {
    const isList = Array.isArray(value)
    if (type === 'byte') return isList || value instanceof Uint8Array ? Array.from(value) : undefined
    return isList ? convertList(toEngineValue, model, type, value) : undefined
  }
  if (typeof value === 'bigint') return Number(value)
  if (NATIVE_TYPES.has(type)) return value
  if (type === 'GUID') return guidKey(value as GUID)
  if (isSameInEngineForm(model, type)) return value
  return convertRecord(toEngineValue, model, type, value)
}

const alike = new WeakMap<SchemaModel, Map<string, boolean>>()

/** Whether values of a type are identical in both forms, so that they can be used without conversion. */
function isSameInEngineForm(model: SchemaModel, type: string): boolean {
  let answers = alike.get(model)
  if (!answers) alike.set(model, (answers = new Map()))
  let answer = answers.get(type)
  if (answer === undefined) {
    const differs = (field: ModelField) =>
      field.type === 'int64' || field.type === 'uint64' || (field.type === 'byte' && field.isArray)
    const reached = [...model.reachableDefinitionNames(type)]
    answer =
      reached.length > 0 &&
      !reached.some((name) => name === 'GUID' || model.definition(name).fields.some(differs))
    answers.set(type, answer)
  }
  return answer
}

/**
 * Converts a value to the schema's form. Returns undefined if the value doesn't match its type in the schema. Throws if
 * a GUID is invalid.
 */
export function toStoredValue(model: SchemaModel, type: string, isArray: boolean, value: unknown): unknown {
  if (value == null) return undefined
  if (isArray) {
    if (type === 'byte') return toByteArray(value)
    return Array.isArray(value) ? convertList(toStoredValue, model, type, value) : undefined
  }
  if (type === 'int64' || type === 'uint64') {
    if (typeof value !== 'number') return value
    return Number.isFinite(value) ? BigInt(Math.trunc(value)) : undefined
  }
  if (NATIVE_TYPES.has(type)) return value
  if (type === 'GUID') {
    if (typeof value === 'string') return parseGuid(value)
    const { sessionID, localID } = value as GUID
    return { sessionID, localID }
  }
  return convertRecord(toStoredValue, model, type, value)
}

function toByteArray(value: unknown): Uint8Array | undefined {
  if (value instanceof Uint8Array) return value
  if (Array.isArray(value)) return Uint8Array.from(value)
  if (typeof value !== 'string' || !/^([0-9a-f]{2})+$/i.test(value)) return undefined
  return Uint8Array.from({ length: value.length / 2 }, (_, i) =>
    Number.parseInt(value.slice(i * 2, i * 2 + 2), 16),
  )
}

function convertList(convert: Convert, model: SchemaModel, type: string, list: unknown[]): unknown[] {
  const result: unknown[] = []
  for (const element of list) {
    const converted = convert(model, type, false, element)
    if (converted !== undefined) result.push(converted)
  }
  return result
}

function convertRecord(convert: Convert, model: SchemaModel, type: string, value: unknown): unknown {
  if (!model.has(type)) return undefined
  const { kind, byName } = model.definition(type)
  if (kind === 'ENUM') return value
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined
  const result: Record<string, unknown> = {}
  const source = value as Record<string, unknown>
  for (const name in source) {
    const field = byName.get(name)
    if (!field?.type) continue
    const converted = convert(model, field.type, field.isArray, source[name])
    if (converted !== undefined) result[name] = converted
  }
  return result
}

// `convertRecord` creates points, colours and matrices by adding one field after another. V8 treats these objects as
// separate types from those of the codec, so they have to be prepared for fast access to numbers too.
for (const names of ['x y', 'r g b a', 'm00 m01 m02 m10 m11 m12'])
  holdAnyNumber(Object.fromEntries(names.split(' ').map((name) => [name, ''])))

export const nodeToStoredForm = (node: EngineNodeChange, model: SchemaModel = MODEL): NodeChange =>
  toStoredValue(model, 'NodeChange', false, node) as NodeChange

export const nodeToEngineForm = (node: NodeChange, model: SchemaModel = MODEL): EngineNodeChange =>
  toEngineValue(model, 'NodeChange', false, node) as EngineNodeChange

/** Converts a message to the schema's form. Nodes without a GUID are left out. */
export function messageToStoredForm(
  engineMessage: Partial<EngineMessage>,
  model: SchemaModel = MODEL,
): Message {
  const message: Message = {
    type: 'NODE_CHANGES',
    sessionID: engineMessage.sessionID ?? 0,
    ackID: 0,
    nodeChanges: (engineMessage.nodeChanges ?? [])
      .map((node) => nodeToStoredForm(node, model))
      .filter((node) => node?.guid),
    blobs: (engineMessage.blobs ?? []).map((text) => ({ bytes: base64ToBytes(text) })),
  }
  if (engineMessage.derivedDataVersion) message.derivedDataVersion = engineMessage.derivedDataVersion
  return message
}

export function messageToEngineForm(storedMessage: Message, model: SchemaModel = MODEL): EngineMessage {
  const message: EngineMessage = {
    type: 'NODE_CHANGES',
    sessionID: storedMessage.sessionID ?? 0,
    nodeChanges: (storedMessage.nodeChanges ?? [])
      .filter((node) => node.guid)
      .map((node) => nodeToEngineForm(node, model)),
  }
  if (storedMessage.blobs?.length)
    message.blobs = storedMessage.blobs.map(({ bytes }) => (bytes ? bytesToBase64(bytes) : ''))
  if (storedMessage.derivedDataVersion) message.derivedDataVersion = storedMessage.derivedDataVersion
  return message
}
