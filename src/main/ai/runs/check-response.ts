import { isObject } from '../../../shared/json.ts'

/**
 * Maximum number of positions at which to start looking for a JSON object. Limits the time for texts with many unclosed
 * braces.
 */
const MOST_TRIES = 100
/** Maximum number of errors to report to a model. More wouldn't help it. */
const MOST_PROBLEMS = 20

/**
 * Returns the start and end of each outermost pair of braces in a text, beginning at the first brace after `from`.
 * `first` is the position of that brace.
 */
function findBracePairs(text: string, from: number): { first: number; spans: [number, number][] } {
  const spans: [number, number][] = []
  let [first, start, depth, inString] = [-1, -1, 0, false]
  for (let at = from; at < text.length; at++) {
    const sign = text[at]
    if (inString) {
      if (sign === '\\') at++
      else if (sign === '"') inString = false
    } else if (sign === '"') inString = depth > 0
    else if (sign === '{') {
      if (depth++ === 0) start = at
      if (first < 0) first = at
    } else if (sign === '}' && depth > 0 && --depth === 0) spans.push([start, at + 1])
  }
  return { first, spans }
}

/**
 * Returns the last complete JSON object in a model's text. An opening brace that is never closed doesn't hide the
 * objects after it.
 */
export function findLastJsonObject(text: string): { value: unknown } | null {
  let from = 0
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const { first, spans } = findBracePairs(text, from)
    for (const [start, end] of spans.reverse()) {
      try {
        return { value: JSON.parse(text.slice(start, end)) }
      } catch {
        // not JSON, but other text in braces
      }
    }
    if (first < 0) return null
    from = first + 1
  }
  return null
}

function jsonTypeOf(value: unknown): string {
  if (value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'number'
  return typeof value
}
const json = (value: unknown) => JSON.stringify(value)
const matchesType = (types: readonly unknown[], type: string) =>
  types.includes(type) || (type === 'integer' && types.includes('number'))

/** Returns why a value doesn't match a JSON schema, in a form that helps a model to correct it. */
export function findSchemaErrors(
  schema: unknown,
  value: unknown,
  path = 'answer',
  maxErrors = MOST_PROBLEMS,
): string[] {
  const found: string[] = []
  collectValueErrors(schema, value, path, maxErrors, found)
  return found
}

function collectValueErrors(
  schema: unknown,
  value: unknown,
  path: string,
  maxErrors: number,
  errors: string[],
): void {
  if (errors.length >= maxErrors || !isObject(schema)) return
  const say = (problem: string) => void errors.push(`${path}: ${problem}`)
  const type = jsonTypeOf(value)
  const types = [schema.type].flat()
  if (schema.type !== undefined && !matchesType(types, type))
    return say(`expected ${types.join(' or ')}, got ${type}`)
  if (Array.isArray(schema.enum) && !schema.enum.some((one) => json(one) === json(value)))
    say(`must be one of ${schema.enum.map(json).join(', ')}`)
  if ('const' in schema && json(schema.const) !== json(value)) say(`must be ${json(schema.const)}`)
  for (const shapes of [schema.anyOf, schema.oneOf])
    if (
      Array.isArray(shapes) &&
      shapes.length > 0 &&
      shapes.every((one) => findSchemaErrors(one, value, path, 1).length)
    )
      say('matches none of the allowed shapes')
  const bound = (name: string, isOver: (limit: number) => boolean, words: (limit: number) => string) => {
    const limit = schema[name]
    if (typeof limit === 'number' && isOver(limit)) say(words(limit))
  }
  if (typeof value === 'string') {
    bound(
      'minLength',
      (n) => value.length < n,
      (n) => `shorter than ${n}`,
    )
    bound(
      'maxLength',
      (n) => value.length > n,
      (n) => `longer than ${n}`,
    )
  } else if (typeof value === 'number') {
    bound(
      'minimum',
      (n) => value < n,
      (n) => `below ${n}`,
    )
    bound(
      'maximum',
      (n) => value > n,
      (n) => `above ${n}`,
    )
  } else if (Array.isArray(value)) {
    bound(
      'minItems',
      (n) => value.length < n,
      (n) => `fewer than ${n} items`,
    )
    bound(
      'maxItems',
      (n) => value.length > n,
      (n) => `more than ${n} items`,
    )
    for (const [i, item] of value.entries())
      collectValueErrors(schema.items, item, `${path}[${i}]`, maxErrors, errors)
  } else if (isObject(value)) collectMemberErrors(schema, value, path, maxErrors, errors)
}

function collectMemberErrors(
  { required, properties, additionalProperties: others }: Record<string, unknown>,
  value: Record<string, unknown>,
  path: string,
  maxErrors: number,
  errors: string[],
): void {
  for (const name of Array.isArray(required) ? required : [])
    if (!Object.hasOwn(value, name)) errors.push(`${path}: missing ${json(name)}`)
  const known = isObject(properties) ? properties : {}
  for (const [name, member] of Object.entries(value)) {
    const schema = Object.hasOwn(known, name) ? known[name] : undefined
    if (schema !== undefined) collectValueErrors(schema, member, `${path}.${name}`, maxErrors, errors)
    else if (others === false) errors.push(`${path}: unexpected ${json(name)}`)
    else collectValueErrors(others, member, `${path}.${name}`, maxErrors, errors)
  }
}

export interface CheckedResponse {
  json?: unknown
  /** Why the response doesn't match the schema. Empty if it does. */
  errors: string[]
}

/**
 * Finds the JSON object in a model's response and checks it. `structuredOutput` is an object that the provider has
 * returned separately from the text.
 */
export function extractAndValidateJson(
  text: string,
  schema?: object,
  structuredOutput?: unknown,
): CheckedResponse {
  const found = structuredOutput === undefined ? findLastJsonObject(text) : { value: structuredOutput }
  if (!schema) return { ...(found && { json: found.value }), errors: [] }
  if (!found) return { errors: ['the answer has no JSON object'] }
  return { json: found.value, errors: findSchemaErrors(schema, found.value) }
}
