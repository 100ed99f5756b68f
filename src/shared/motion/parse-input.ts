/*
 * Turns untyped input into keyframe fields, keyframe values and easings, or throws a
 * `MotionInputError`. Each parser first reduces its input to an object whose properties can be
 * read without risk of a TypeError, then checks the properties one at a time and builds a new
 * object from those it knows. Extra properties therefore never reach the result. A value can be
 * parsed only after its field, because the field decides which type the value must have. Variables
 * are looked up through a function that the caller passes in, so nothing here holds state.
 */
import { type Easing, isEasing, MOTION_EASING_TYPES } from './easing.ts'
import {
  EFFECT_KEYFRAME_FIELDS,
  KEYFRAME_FIELDS,
  KEYFRAME_PROPERTY_FIELDS,
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
  keyframeValueTypeOf,
} from './keyframe-fields.ts'

/**
 * Checks and copies the animations that plugins and agents write. `inputPath` says where a value is in the caller's
 * argument. Error messages start with it, and callers see them unchanged.
 */

export class MotionInputError extends Error {
  override name = 'MotionInputError'
}
/**
 * The declared `never` return type lets TypeScript narrow values after a check such as `if
 * (!field) throwMotionInputError(…)`. Without it, the code after those checks would need casts.
 */
export function throwMotionInputError(message: string): never {
  throw new MotionInputError(message)
}

type UnknownFields = Readonly<Record<string, unknown>>
/**
 * Numbers, strings, null and undefined become an empty object, so reading a property from them
 * gives undefined and the later checks report the error. Objects are passed through uncopied.
 */
const asUnknownFields = (value: unknown): UnknownFields =>
  typeof value === 'object' && value !== null ? (value as UnknownFields) : {}
const isFiniteNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value)

/**
 * A plain string is shorthand for a property: "OPACITY" is read as `{type: "PROPERTY", name:
 * "OPACITY"}`.
 */
export function parseKeyframeField(input: unknown, inputPath = 'field'): KeyframeField {
  const given: UnknownFields =
    typeof input === 'string' ? { type: 'PROPERTY', name: input } : asUnknownFields(input)
  if (given.type === 'PROPERTY') {
    const name = String(given.name)
    // `Object.hasOwn` keeps inherited names such as "toString" from passing as fields, which the
    // `in` operator would allow.
    if (Object.hasOwn(KEYFRAME_FIELDS, name)) return { type: 'PROPERTY', name }
    const names = KEYFRAME_PROPERTY_FIELDS.join(', ')
    throwMotionInputError(
      `${inputPath}: "${name}" can't be keyframed — one of ${names}, or {type: "INDEXED_ITEM", collection: "fills" | "strokes" | "effects", index}`,
    )
  }
  if (given.type !== 'INDEXED_ITEM')
    throwMotionInputError(
      `${inputPath}: a field name ("OPACITY") or {type: "PROPERTY", name} | {type: "INDEXED_ITEM", collection, index[, field]}`,
    )
  const { collection, index } = given
  // `Number.isInteger` is false for anything but a number, so "0", 1.5 and undefined all fail
  // here, before the comparison with 0.
  if (!Number.isInteger(index) || (index as number) < 0)
    throwMotionInputError(`${inputPath}.index: a paint or effect index (0, 1 …)`)
  const item = { type: 'INDEXED_ITEM', index: index as number } as const
  // The `opacity` key is added only when it is exactly true. Otherwise it is absent rather than
  // false, and the field means the whole paint.
  if (collection === 'fills' || collection === 'strokes')
    return { ...item, collection, ...(given.opacity === true && { opacity: true }) }
  if (collection !== 'effects')
    throwMotionInputError(`${inputPath}.collection: "fills", "strokes" or "effects"`)
  // Searching the list returns its own typed entry instead of the caller's string. A missing field
  // becomes "undefined", which matches nothing and leads to the error below.
  const field = EFFECT_KEYFRAME_FIELDS.find((name) => name === String(given.field))
  if (!field)
    throwMotionInputError(`${inputPath}.field: an effect field — one of ${EFFECT_KEYFRAME_FIELDS.join(', ')}`)
  return { ...item, collection: 'effects', field }
}

/**
 * Accepts either `{type, value}` or the bare value. An input with a `type` must name the type that
 * the field takes, while a bare number or object is matched against that type further down.
 */
export function parseKeyframeValue(field: KeyframeField, input: unknown, inputPath: string): KeyframeValue {
  const type = keyframeValueTypeOf(field)
  const given = asUnknownFields(input)
  // Decides the form: any `type` other than undefined means the wrapped form, so a bare value must
  // not carry a key with that name.
  const typed = given.type !== undefined
  if (
    (!typed && !isFiniteNumber(input) && typeof input !== 'object') ||
    input === null ||
    (typed && given.type !== type)
  )
    throwMotionInputError(
      `${inputPath}: ${keyframeFieldKey(field)} takes {type: "${type}", value}${typed ? ` (not ${String(given.type)})` : ''}`,
    )
  const value = typed ? given.value : input
  if (type === 'FLOAT')
    return isFiniteNumber(value) ? { type, value } : throwMotionInputError(`${inputPath}.value: a number`)
  // A bare number given for a vector or colour field gets this far, yields no components here and
  // fails in the checks below.
  const { x, y, r, g, b, a } = asUnknownFields(value)
  if (type === 'VECTOR')
    return isFiniteNumber(x) && isFiniteNumber(y)
      ? { type, value: { x, y } }
      : throwMotionInputError(`${inputPath}.value: {x, y}`)
  if (!isFiniteNumber(r) || !isFiniteNumber(g) || !isFiniteNumber(b))
    throwMotionInputError(`${inputPath}.value: {r, g, b, a} in 0–1`)
  // Alpha is optional: `{r: 1, g: 0, b: 0}` becomes opaque with `a: 1`. An alpha that isn't a
  // finite number is also replaced by 1.
  return { type, value: { r, g, b, a: isFiniteNumber(a) ? a : 1 } }
}

export function parseEasing(input: unknown, inputPath = 'easing'): Easing {
  const given: UnknownFields = typeof input === 'string' ? { type: input } : asUnknownFields(input)
  // Comes before the general type check so that a variable gets its own message rather than the
  // list of easing types.
  if (given.type === 'VARIABLE_ALIAS')
    throwMotionInputError(`${inputPath}: an easing value here, not a variable`)
  if (!isEasing(given)) {
    const hint = given.type === 'EASE_IN_OUT' ? ' (EASE_IN_AND_OUT, not EASE_IN_OUT)' : ''
    throwMotionInputError(`${inputPath}.type: one of ${MOTION_EASING_TYPES.join(', ')}${hint}`)
  }
  // The type alone has been accepted so far. The string "CUSTOM_SPRING" reaches this point and is
  // refused below because it has no bounce.
  const { type } = given
  if (type === 'CUSTOM_CUBIC_BEZIER') {
    const { x1, y1, x2, y2 } = asUnknownFields(given.easingFunctionCubicBezier)
    if (!isFiniteNumber(x1) || !isFiniteNumber(y1) || !isFiniteNumber(x2) || !isFiniteNumber(y2))
      throwMotionInputError(`${inputPath}.easingFunctionCubicBezier: {x1, y1, x2, y2}`)
    return { type, easingFunctionCubicBezier: { x1, y1, x2, y2 } }
  }
  // Easings other than the two custom ones have no parameters, so leftovers such as a spring on
  // LINEAR are dropped.
  if (type !== 'CUSTOM_SPRING') return { type }
  const { bounce } = asUnknownFields(given.easingFunctionSpring)
  if (!isFiniteNumber(bounce)) throwMotionInputError(`${inputPath}.easingFunctionSpring: {bounce} (0–1)`)
  return { type, easingFunctionSpring: { bounce } }
}

/** An easing, or the id of a variable that contains one. */
export type EasingOrVariable = Easing | { variable: string }
/**
 * Must return null for an unknown id, which the parser turns into an error.
 */
export type FindVariable = (id: string) => { name: string; type: string } | null

export function parseEasingOrVariable(
  findVariable: FindVariable,
  input: unknown,
  inputPath = 'easing',
): EasingOrVariable {
  const given = asUnknownFields(input)
  // also accepts the short form in which tracks are returned, so that callers can write back the values that they have
  // read
  const own = given.type === undefined && typeof given.variable === 'string'
  // Strings and objects with another `type` are plain easings. A `type` takes precedence over
  // `variable`, so `{type: "LINEAR", variable: "e"}` is read as LINEAR.
  if (given.type !== 'VARIABLE_ALIAS' && !own) return parseEasing(input, inputPath)
  const id = String(own ? given.variable : given.id)
  const variable = findVariable(id)
  if (!variable) throwMotionInputError(`${inputPath}.id: no variable ${JSON.stringify(id)} in this file`)
  if (variable.type !== 'EASING')
    throwMotionInputError(
      `${inputPath}: ${variable.name} is a ${variable.type} variable — easings bind to EASING variables`,
    )
  // Both accepted forms end in this short one. Only the id is kept, not the easing that the
  // variable contains.
  return { variable: id }
}
