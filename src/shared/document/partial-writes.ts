import { isObject } from '../json.ts'
import { matchStopVariables } from '../look/gradient-stop-variables.ts'
import { type EngineNodeChange, MODEL, NATIVE_TYPES } from '../schema/index.ts'
import { sameValue } from './schema-values.ts'

type Fields = Readonly<Record<string, unknown>>
type Paint = NonNullable<EngineNodeChange['fillPaints']>[number]

/**
 * The field with the kind of each record type. If a user changes the kind, the new record keeps no fields of the old
 * one.
 */
const KIND_FIELDS: Readonly<Record<string, string>> = {
  Paint: 'type',
  Effect: 'type',
  PrototypeEvent: 'interactionType',
  PrototypeAction: 'connectionType',
}
/**
 * Kinds that are similar, such as linear and radial gradients. If one is changed to another, the record keeps the
 * fields that both have.
 */
const SIMILAR_KINDS = /GRADIENT|SHADOW|BLUR/

/**
 * Fields that become invalid when a field gets another value, for example a thumbnail when the image changes. The
 * field's variable isn't listed: its name ends with `Var`.
 */
const DEPENDENT_FIELDS: Readonly<Record<string, readonly string[]>> = {
  color: ['authoredColor'],
  secondaryColor: ['secondaryAuthoredColor'],
  stops: ['authoredStops'],
  opacity: ['effectOpacityVar'],
  reflectionDistance: ['splayVar'],
  easingType: ['easingVar'],
  easingFunction: ['easingVar'],
  image: [
    'imageThumbnail',
    'thumbHash',
    'originalImageWidth',
    'originalImageHeight',
    'animatedImage',
    'animationFrame',
  ],
}

/**
 * Applies the changes of a plugin or an agent, which sees only a part of the record `old`. `untouched` is what it would
 * write if it had changed nothing, and `given` is what it wrote. Only the differences between the two are applied, and
 * everything else in `old` stays. `type` is the schema type of the record, or of each record in a list.
 */
export function applyPartialWrite<Value>(type: string, old: Value, untouched: unknown, given: Value): Value {
  if (!isChangedByWriter(old, untouched, given)) return old
  if (!MODEL.has(type)) return given
  if (Array.isArray(old) && Array.isArray(untouched) && Array.isArray(given))
    return applyToList(type, old, untouched, given) as Value
  const isRecord = MODEL.definition(type).kind === 'MESSAGE' && type !== 'VariableData'
  if (!isRecord || !isObject(old) || !isObject(untouched) || !isObject(given)) return given
  return isSimilarKind(type, untouched, given) ? (applyToRecord(type, old, untouched, given) as Value) : given
}

const isChangedByWriter = (old: unknown, untouched: unknown, given: unknown) =>
  !sameValue(untouched, given) && !sameValue(old, given)

function applyToRecord(type: string, old: Fields, untouched: Fields, given: Fields): Fields {
  const { byName } = MODEL.definition(type)
  const result: Record<string, unknown> = { ...old }
  const isChanged = (name: string) => isChangedByWriter(old[name], untouched[name], given[name])
  const changed = [...new Set([...Object.keys(untouched), ...Object.keys(given)])].filter(isChanged)
  for (const name of changed) {
    const value = applyPartialWrite(byName.get(name)?.type ?? '', old[name], untouched[name], given[name])
    if (value === undefined) delete result[name]
    else result[name] = value
  }
  for (const name of changed)
    for (const other of outdatedFieldsOf(name, untouched[name], given[name]))
      if (!isChanged(other)) delete result[other]
  // each stop of a gradient has its own variable
  if (old.stopsVar && changed.includes('stops') && !isChanged('stopsVar')) {
    const stopsVar = matchStopVariables(old as Paint, (result as Paint).stops ?? [])
    if (stopsVar) result.stopsVar = stopsVar
  }
  return result
}

/**
 * Returns the fields that become invalid when this field gets another value, for example the variable that it was bound
 * to.
 */
function outdatedFieldsOf(name: string, was: unknown, is: unknown): readonly string[] {
  if (!isObject(was) || !isObject(is) || !('x' in is))
    return [`${name}Var`, ...(DEPENDENT_FIELDS[name] ?? [])]
  // `x` and `y` have a variable each
  return ['x', 'y']
    .filter((axis) => was[axis] !== is[axis])
    .map((axis) => (name === 'offset' ? `${axis}Var` : `${name}${axis.toUpperCase()}Var`))
}

function applyToList(type: string, old: unknown[], untouched: unknown[], given: unknown[]): unknown[] {
  if (NATIVE_TYPES.has(type)) return given
  const places = formerIndicesOf(type, untouched, given)
  return given.map((each, i) => {
    const place = places[i]
    return place === undefined ? each : applyPartialWrite(type, old[place], untouched[place], each)
  })
}

/**
 * Returns the former index of each item in a list, or undefined for new items. A changed item is matched with the
 * former one that differs from it in the fewest fields.
 */
function formerIndicesOf(type: string, untouched: readonly unknown[], given: readonly unknown[]) {
  const free = new Set(untouched.keys())
  const shift = untouched.length - given.length
  // Most lists are changed in one place, so the items before and after it are found by their distance from the start or
  // the end.
  const places = given.map((each, i) =>
    [i, i + shift].find((place) => sameValue(untouched[place], each) && free.delete(place)),
  )
  const pairs = given.flatMap((each, i) =>
    places[i] === undefined
      ? [...free]
          .filter((place) => isSimilarKind(type, untouched[place], each))
          .map((place) => ({ i, place, differences: countDifferences(untouched[place], each) }))
      : [],
  )
  for (const { i, place } of pairs.sort((a, b) => a.differences - b.differences))
    if (places[i] === undefined && free.delete(place)) places[i] = place
  return places
}

function countDifferences(untouched: unknown, given: unknown): number {
  if (!isObject(untouched) || !isObject(given)) return sameValue(untouched, given) ? 0 : 1
  const names = new Set([...Object.keys(untouched), ...Object.keys(given)])
  return [...names].filter((name) => !sameValue(untouched[name], given[name])).length
}

function isSimilarKind(type: string, a: unknown, b: unknown): boolean {
  const kindOf = (value: unknown) => {
    const kind = String((value as Fields | undefined)?.[KIND_FIELDS[type] ?? ''])
    return SIMILAR_KINDS.exec(kind)?.[0] ?? kind
  }
  return kindOf(a) === kindOf(b)
}
