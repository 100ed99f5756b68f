import { colorToHex, parseColorValue } from '../../design/tool-colors.ts'
import { MAX_EXACT_NUMBER } from '../../document/max-exact-number.ts'
import { applyPartialWrite } from '../../document/partial-writes.ts'
import { isObject } from '../../json.ts'
import { DEFAULTS, MODEL, type ModelField, NATIVE_TYPES, NO_NODE_ID } from '../../schema/index.ts'
import { truncateText } from '../../text/truncate.ts'
import { findLengthProblem, validateList } from './limits.ts'
import {
  enumValueForAgents,
  enumValueFromAgents,
  enumValuesForAgents,
  fieldRuleOf,
  fieldsForAgents,
} from './rules.ts'

/**
 * Converts document values to the form in which agents read and write them, and back. The conversion depends on the
 * value's type in the document's schema.
 */

export const nodeFieldType = (name: string): ModelField | null =>
  MODEL.definition('NodeChange').byName.get(name) ?? null

/** Returns a hash as hexadecimal digits. The hash may be stored as text or as bytes. */
function toHexHash(value: unknown): string | null {
  if (typeof value === 'string') return value.toLowerCase()
  if (!Array.isArray(value) && !(value instanceof Uint8Array)) return null
  return Array.from(value as ArrayLike<number>, (byte) => (byte & 255).toString(16).padStart(2, '0')).join('')
}
const hexToBytes = (hex: string): number[] =>
  Array.from({ length: hex.length / 2 }, (_, i) => Number.parseInt(hex.slice(i * 2, i * 2 + 2), 16))

function guidToText(value: unknown): string | null {
  if (typeof value === 'string') return value
  return isObject(value) && 'sessionID' in value && 'localID' in value
    ? `${value.sessionID}:${value.localID}`
    : null
}

/** Whether a field contains the image or video of a paint. Agents see only its hash. */
const isPaintMedia = (definition: string | undefined, type: string) =>
  definition === 'Paint' && (type === 'Image' || type === 'Video')

/** Returns the default value of a field in the given type, or undefined if it has none. */
export const defaultFieldValue = (definition: string, field: string): unknown => {
  const table = (DEFAULTS as Readonly<Record<string, Readonly<Record<string, unknown>>>>)[definition]
  return table && Object.hasOwn(table, field) ? table[field] : undefined
}

const roundToFourDecimals = (value: number) =>
  Number.isInteger(value) ? value : Math.round(value * 10_000) / 10_000

/**
 * Converts a document value for agents. Returns undefined if there is nothing to show. `containingType` is the type
 * that contains the field.
 */
export function convertForAgents(
  type: string,
  isArray: boolean,
  value: unknown,
  containingType?: string,
): unknown {
  if (value === undefined || value === null) return undefined
  if (isArray && type === 'byte') return toHexHash(value) ?? undefined
  if (isArray)
    return Array.isArray(value)
      ? value.map((each) => convertForAgents(type, false, each)).filter((each) => each !== undefined)
      : undefined
  if (type === 'bool') return typeof value === 'boolean' ? value : undefined
  if (type === 'string') return typeof value === 'string' ? value : undefined
  if (NATIVE_TYPES.has(type)) return typeof value === 'number' ? roundToFourDecimals(value) : undefined
  if (type === 'Color') return isObject(value) ? colorToHex(value as never) : undefined
  if (type === 'GUID') return guidToText(value) ?? undefined
  if (!MODEL.has(type)) return value
  if (MODEL.definition(type).kind === 'ENUM') {
    const name = typeof value === 'number' ? MODEL.definition(type).enumNames.get(value) : value
    return typeof name === 'string'
      ? enumValueForAgents(type, name)
      : typeof value === 'number'
        ? value
        : undefined
  }
  if (!isObject(value)) return undefined
  if (isPaintMedia(containingType, type)) return toHexHash(value.hash) ?? undefined
  return convertRecordForAgents(type, value)
}

function convertRecordForAgents(
  type: string,
  value: Readonly<Record<string, unknown>>,
): Record<string, unknown> {
  const result: Record<string, unknown> = {}
  for (const { name, field } of fieldsForAgents(type)) {
    const shown = convertForAgents(field.type!, field.isArray, value[field.name], type)
    if (shown === undefined) continue
    const usual = name === 'type' ? undefined : defaultFieldValue(type, field.name)
    if (
      usual !== undefined &&
      isEquivalentForAgents(shown, convertForAgents(field.type!, field.isArray, usual, type))
    )
      continue
    result[name] = shown
  }
  return result
}

// ---------------------------------------------------------------- values written by agents

const shortJsonText = (value: unknown): string => truncateText(JSON.stringify(value) ?? 'nothing', 200)

/**
 * Ranges of the integer types. Those of 64 bits end at the largest integer that a JavaScript number represents exactly.
 */
const INTEGER_RANGES: Readonly<Record<string, readonly [low: number, high: number]>> = {
  int: [-(2 ** 31), 2 ** 31 - 1],
  uint: [0, NO_NODE_ID],
  int64: [Number.MIN_SAFE_INTEGER, Number.MAX_SAFE_INTEGER],
  uint64: [0, Number.MAX_SAFE_INTEGER],
}

function findNumberProblem(type: string, value: unknown): string | null {
  if (typeof value !== 'number' || !Number.isFinite(value)) return 'a number'
  const bounds = Object.hasOwn(INTEGER_RANGES, type) ? INTEGER_RANGES[type]! : null
  if (!bounds) return Math.abs(value) > MAX_EXACT_NUMBER ? 'a number that the file can hold' : null
  if (!Number.isInteger(value)) return 'a whole number'
  const [low, high] = bounds
  if (low === 0 && value < 0) return '0 or more'
  return value < low || value > high ? `a whole number from ${low} to ${high}` : null
}

/** Text fields that contain names. Their maximum length is lower than that of other texts. */
const NAMES: ReadonlySet<string> = new Set([
  'name',
  'family',
  'style',
  'postscript',
  'axisName',
  'suffix',
  'presetIdentifier',
  'toggledOnOTFeatures',
  'toggledOffOTFeatures',
])
const isNameField = (path: string): boolean => NAMES.has(/(\w+)(?:\[\d+\])?$/.exec(path)?.[1] ?? '')

/**
 * Converts an agent's value to the document's. Adds all problems to `errors`, each with its path, so that the agent can
 * correct them at once. The returned value is valid only if no problem was added.
 */
export function convertFromAgents(
  type: string,
  isArray: boolean,
  value: unknown,
  path: string,
  errors: string[],
  containingType?: string,
): unknown {
  const problem = (text: string) => void errors.push(`${path}: ${text}`)
  if (isArray && type === 'byte') {
    const digits = typeof value === 'string' ? value.trim().toLowerCase() : ''
    return /^(?:[0-9a-f]{2})+$/.test(digits) ? hexToBytes(digits) : problem('a hash as hex digits')
  }
  if (isArray)
    return validateList(type, value, path, errors)
      ?.map((each, i) => convertFromAgents(type, false, each, `${path}[${i}]`, errors))
      .filter((each) => each !== undefined)
  if (type === 'bool') return typeof value === 'boolean' ? value : problem('true or false')
  if (type === 'string') {
    const wrong = typeof value === 'string' ? findLengthProblem(value, isNameField(path)) : 'a string'
    return wrong ? problem(wrong) : value
  }
  if (NATIVE_TYPES.has(type)) {
    const wrong = findNumberProblem(type, value)
    return wrong ? problem(wrong) : value
  }
  if (type === 'Color') {
    const color = parseColorValue(value)
    return color ?? problem(`a colour "#RRGGBB" / "#RRGGBBAA" (got ${shortJsonText(value)})`)
  }
  if (type === 'GUID') {
    const [, session, local] = /^(\d+)[:-](\d+)$/.exec(guidToText(value)?.trim() ?? '') ?? []
    const fits = [session, local].every((part) => part !== undefined && Number(part) <= NO_NODE_ID)
    return fits ? `${Number(session)}:${Number(local)}` : problem('an id "123:456"')
  }
  if (!MODEL.has(type)) return value
  if (MODEL.definition(type).kind === 'ENUM') {
    const name = enumValueFromAgents(type, String(value).trim().toUpperCase())
    return name ?? problem(`${shortJsonText(value)} is not one of ${enumValuesForAgents(type).join(', ')}`)
  }
  if (isPaintMedia(containingType, type)) {
    const hex = toHexHash(isObject(value) && 'hash' in value ? value.hash : value) ?? ''
    return /^[0-9a-f]{40}$/.test(hex)
      ? { hash: hexToBytes(hex) }
      : problem('a 40-digit hex hash (read one from get_design_context)')
  }
  return isObject(value) ? convertRecordFromAgents(type, value, path, errors) : problem(`an object (${type})`)
}

function convertRecordFromAgents(
  type: string,
  value: Readonly<Record<string, unknown>>,
  path: string,
  errors: string[],
): Record<string, unknown> {
  const fields = fieldsForAgents(type)
  const { aliases = {} } = fieldRuleOf(type)
  const result: Record<string, unknown> = {}
  for (const [key, given] of Object.entries(value)) {
    const name = Object.hasOwn(aliases, key) ? aliases[key] : key
    const found = fields.find((each) => each.name === name) ?? fields.find(({ field }) => field.name === key)
    if (!found) {
      const takes = fields.filter(({ readOnly }) => !readOnly).map((each) => each.name)
      errors.push(`${path}.${key}: unknown field (${type} takes ${takes.join(', ')})`)
      continue
    }
    if (found.readOnly) continue
    const { field } = found
    const read = convertFromAgents(field.type!, field.isArray, given, `${path}.${found.name}`, errors, type)
    if (read !== undefined) result[field.name] = read
  }
  return result
}

/** Returns an agent's new value for a field, completed with the parts of the old value that agents don't see. */
export function keepUnseenParts(fieldName: string, oldValue: unknown, newValue: unknown): unknown {
  const { type = '', isArray } = nodeFieldType(fieldName)!
  if (oldValue == null || newValue == null) return newValue
  return applyPartialWrite(
    type,
    oldValue,
    convertFromAgents(type, isArray, convertForAgents(type, isArray, oldValue), fieldName, []),
    newValue,
  )
}

// ---------------------------------------------------------------- comparing values

const isEmpty = (value: unknown) =>
  value === undefined ||
  value === null ||
  value === 0 ||
  value === false ||
  value === '' ||
  (Array.isArray(value) && value.length === 0)

/**
 * Whether two values are the same apart from rounding. Missing, empty, 0 and false count as equal. With
 * `ignoreExtraKeys`, fields that only `b` has are ignored.
 */
export function isEquivalentForAgents(a: unknown, b: unknown, ignoreExtraKeys = false): boolean {
  if (isEmpty(a) && isEmpty(b)) return true
  if (typeof a === 'number' && typeof b === 'number')
    return Math.abs(a - b) <= (Math.abs(a) < 1 && Math.abs(b) < 1 ? 0.002 : 0.01)
  if (typeof a === 'string' && typeof b === 'string') return a.toLowerCase() === b.toLowerCase()
  if (Array.isArray(a) && Array.isArray(b))
    return a.length === b.length && a.every((each, i) => isEquivalentForAgents(each, b[i], ignoreExtraKeys))
  if (isObject(a) && isObject(b)) {
    const keys = ignoreExtraKeys ? Object.keys(a) : new Set([...Object.keys(a), ...Object.keys(b)])
    return [...keys].every((key) => isEquivalentForAgents(a[key], b[key], ignoreExtraKeys))
  }
  return a === b
}
