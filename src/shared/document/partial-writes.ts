import { isObject } from '../json.ts'
import { transferStopVariables } from '../look/gradient-stop-variables.ts'
import { type EngineNodeChange, MODEL, NATIVE_TYPES } from '../schema/index.ts'
import { deepEqual } from './schema-values.ts'

type Fields = Readonly<Record<string, unknown>>
type Paint = NonNullable<EngineNodeChange['fillPaints']>[number]

/**
 * For each type of record, the field that contains its kind: a paint, for example, can be a solid colour or an image.
 * If a user changes the kind, the record loses the fields of the old kind.
 */
const KIND_FIELDS: Readonly<Record<string, string>> = {
  Paint: 'type',
  Effect: 'type',
  PrototypeEvent: 'interactionType',
  PrototypeAction: 'connectionType',
}
/**
 * Matches kinds that are similar to each other, such as linear and radial gradients. When one is changed to the other,
 * the record keeps the fields that both have.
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
 * Applies the changes of a plugin or an agent, which sees only a part of the record `fullValue`. `partialBefore` is
 * what it would write without changing anything, and `partialAfter` is what it wrote. Only the differences between the
 * two are applied, and everything else in `fullValue` stays. `type` is the schema type of the record, or of each record
 * in a list.
 */
export function applyPartialWrite<Value>(
  type: string,
  fullValue: Value,
  partialBefore: unknown,
  partialAfter: Value,
): Value {
  if (!isChangedByWriter(fullValue, partialBefore, partialAfter)) return fullValue
  if (!MODEL.has(type)) return partialAfter
  if (Array.isArray(fullValue) && Array.isArray(partialBefore) && Array.isArray(partialAfter))
    return applyPartialWriteToList(type, fullValue, partialBefore, partialAfter) as Value
  const isRecord = MODEL.definition(type).kind === 'MESSAGE' && type !== 'VariableData'
  if (!isRecord || !isObject(fullValue) || !isObject(partialBefore) || !isObject(partialAfter))
    return partialAfter
  return isSimilarKind(type, partialBefore, partialAfter)
    ? (applyPartialWriteToRecord(type, fullValue, partialBefore, partialAfter) as Value)
    : partialAfter
}

const isChangedByWriter = (fullValue: unknown, partialBefore: unknown, partialAfter: unknown) =>
  !deepEqual(partialBefore, partialAfter) && !deepEqual(fullValue, partialAfter)

function applyPartialWriteToRecord(
  type: string,
  fullRecord: Fields,
  partialBefore: Fields,
  partialAfter: Fields,
): Fields {
  const { byName } = MODEL.definition(type)
  const result: Record<string, unknown> = { ...fullRecord }
  const isChanged = (name: string) =>
    isChangedByWriter(fullRecord[name], partialBefore[name], partialAfter[name])
  const changed = [...new Set([...Object.keys(partialBefore), ...Object.keys(partialAfter)])].filter(
    isChanged,
  )
  for (const name of changed) {
    const value = applyPartialWrite(
      byName.get(name)?.type ?? '',
      fullRecord[name],
      partialBefore[name],
      partialAfter[name],
    )
    if (value === undefined) delete result[name]
    else result[name] = value
  }
  for (const name of changed)
    for (const other of fieldsInvalidatedBy(name, partialBefore[name], partialAfter[name]))
      if (!isChanged(other)) delete result[other]
  // each stop of a gradient can have a different variable, which must stay with the stop
  if (fullRecord.stopsVar && changed.includes('stops') && !isChanged('stopsVar')) {
    const stopsVar = transferStopVariables(fullRecord as Paint, (result as Paint).stops ?? [])
    if (stopsVar) result.stopsVar = stopsVar
  }
  return result
}

/**
 * Returns the fields that become invalid when this field gets another value, for example the variable that it was bound
 * to.
 */
function fieldsInvalidatedBy(fieldName: string, before: unknown, after: unknown): readonly string[] {
  if (!isObject(before) || !isObject(after) || !('x' in after))
    return [`${fieldName}Var`, ...(DEPENDENT_FIELDS[fieldName] ?? [])]
  // `x` and `y` have a variable each
  return ['x', 'y']
    .filter((axis) => before[axis] !== after[axis])
    .map((axis) => (fieldName === 'offset' ? `${axis}Var` : `${fieldName}${axis.toUpperCase()}Var`))
}

function applyPartialWriteToList(
  type: string,
  fullList: unknown[],
  partialBefore: unknown[],
  partialAfter: unknown[],
): unknown[] {
  if (NATIVE_TYPES.has(type)) return partialAfter
  const places = matchFormerIndices(type, partialBefore, partialAfter)
  return partialAfter.map((each, i) => {
    const place = places[i]
    return place === undefined ? each : applyPartialWrite(type, fullList[place], partialBefore[place], each)
  })
}

/**
 * Returns the former index of each item in a list, or undefined for new items. A changed item is matched with the
 * former item that differs from it in the fewest fields.
 */
function matchFormerIndices(
  type: string,
  partialBefore: readonly unknown[],
  partialAfter: readonly unknown[],
) {
  const free = new Set(partialBefore.keys())
  const shift = partialBefore.length - partialAfter.length
  // Most lists are changed in only one place. Items before this place have the same distance from the start as before,
  // and items after it the same distance from the end.
  const places = partialAfter.map((each, i) =>
    [i, i + shift].find((place) => deepEqual(partialBefore[place], each) && free.delete(place)),
  )
  const pairs = partialAfter.flatMap((each, i) =>
    places[i] === undefined
      ? [...free]
          .filter((place) => isSimilarKind(type, partialBefore[place], each))
          .map((place) => ({ i, place, differences: countDifferingFields(partialBefore[place], each) }))
      : [],
  )
  for (const { i, place } of pairs.sort((a, b) => a.differences - b.differences))
    if (places[i] === undefined && free.delete(place)) places[i] = place
  return places
}

function countDifferingFields(before: unknown, after: unknown): number {
  if (!isObject(before) || !isObject(after)) return deepEqual(before, after) ? 0 : 1
  const names = new Set([...Object.keys(before), ...Object.keys(after)])
  return [...names].filter((name) => !deepEqual(before[name], after[name])).length
}

function isSimilarKind(type: string, a: unknown, b: unknown): boolean {
  const kindOf = (value: unknown) => {
    const kind = String((value as Fields | undefined)?.[KIND_FIELDS[type] ?? ''])
    return SIMILAR_KINDS.exec(kind)?.[0] ?? kind
  }
  return kindOf(a) === kindOf(b)
}
