import { isObject } from '../json.ts'
import { boundStops } from '../look/bound-stops.ts'
import { type EngineNodeChange, MODEL, NATIVE_TYPES } from '../schema/index.ts'
import { sameValue } from './values.ts'

type Fields = Readonly<Record<string, unknown>>
type Paint = NonNullable<EngineNodeChange['fillPaints']>[number]

/** The field that says what a record is: one that became something else keeps nothing of what it was. */
const KIND: Readonly<Record<string, string>> = {
  Paint: 'type',
  Effect: 'type',
  PrototypeEvent: 'interactionType',
  PrototypeAction: 'connectionType',
}
/** Those of a family are turned into each other, and keep what both know. */
const FAMILY = /GRADIENT|SHADOW|BLUR/

/** What else a record says about a field, beside the variable that is called after it. */
const ABOUT: Readonly<Record<string, readonly string[]>> = {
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
 * What `old` becomes when somebody writes it anew who sees only a part of it, such as a plugin or an agent.
 * `untouched` is what they would write if they had changed nothing: only what is different in `given` was meant, and
 * all the rest stays. `type`: the schema's definition of the record, or of each one in a list.
 */
export function writtenBack<Value>(type: string, old: Value, untouched: unknown, given: Value): Value {
  if (!isMeant(old, untouched, given)) return old
  if (!MODEL.has(type)) return given
  if (Array.isArray(old) && Array.isArray(untouched) && Array.isArray(given))
    return listBack(type, old, untouched, given) as Value
  const isRecord = MODEL.def(type).kind === 'MESSAGE' && type !== 'VariableData'
  if (!isRecord || !isObject(old) || !isObject(untouched) || !isObject(given)) return given
  return isAlike(type, untouched, given) ? (recordBack(type, old, untouched, given) as Value) : given
}

const isMeant = (old: unknown, untouched: unknown, given: unknown) =>
  !sameValue(untouched, given) && !sameValue(old, given)

function recordBack(type: string, old: Fields, untouched: Fields, given: Fields): Fields {
  const { byName } = MODEL.def(type)
  const result: Record<string, unknown> = { ...old }
  const isChanged = (name: string) => isMeant(old[name], untouched[name], given[name])
  const changed = [...new Set([...Object.keys(untouched), ...Object.keys(given)])].filter(isChanged)
  for (const name of changed) {
    const value = writtenBack(byName.get(name)?.type ?? '', old[name], untouched[name], given[name])
    if (value === undefined) delete result[name]
    else result[name] = value
  }
  for (const name of changed)
    for (const other of saidAbout(name, untouched[name], given[name]))
      if (!isChanged(other)) delete result[other]
  // each stop has a variable of its own
  if (old.stopsVar && changed.includes('stops') && !isChanged('stopsVar')) {
    const stopsVar = boundStops(old as Paint, (result as Paint).stops ?? [])
    if (stopsVar) result.stopsVar = stopsVar
  }
  return result
}

/** The fields that no longer hold once this one has another value. */
function saidAbout(name: string, was: unknown, is: unknown): readonly string[] {
  if (!isObject(was) || !isObject(is) || !('x' in is)) return [`${name}Var`, ...(ABOUT[name] ?? [])]
  // each number of a pair has a variable of its own
  return ['x', 'y']
    .filter((axis) => was[axis] !== is[axis])
    .map((axis) => (name === 'offset' ? `${axis}Var` : `${name}${axis.toUpperCase()}Var`))
}

function listBack(type: string, old: unknown[], untouched: unknown[], given: unknown[]): unknown[] {
  if (NATIVE_TYPES.has(type)) return given
  const places = placesOf(type, untouched, given)
  return given.map((each, i) => {
    const place = places[i]
    return place === undefined ? each : writtenBack(type, old[place], untouched[place], each)
  })
}

/** Where each item of a list was; nothing for new ones. Those that were changed are known by what they still say. */
function placesOf(type: string, untouched: readonly unknown[], given: readonly unknown[]) {
  const free = new Set(untouched.keys())
  const shift = untouched.length - given.length
  // most lists change in one place, which leaves what is before and behind it
  const places = given.map((each, i) =>
    [i, i + shift].find((place) => sameValue(untouched[place], each) && free.delete(place)),
  )
  const pairs = given.flatMap((each, i) =>
    places[i] === undefined
      ? [...free]
          .filter((place) => isAlike(type, untouched[place], each))
          .map((place) => ({ i, place, differences: differences(untouched[place], each) }))
      : [],
  )
  for (const { i, place } of pairs.sort((a, b) => a.differences - b.differences))
    if (places[i] === undefined && free.delete(place)) places[i] = place
  return places
}

function differences(untouched: unknown, given: unknown): number {
  if (!isObject(untouched) || !isObject(given)) return sameValue(untouched, given) ? 0 : 1
  const names = new Set([...Object.keys(untouched), ...Object.keys(given)])
  return [...names].filter((name) => !sameValue(untouched[name], given[name])).length
}

function isAlike(type: string, a: unknown, b: unknown): boolean {
  const kindOf = (value: unknown) => {
    const kind = String((value as Fields | undefined)?.[KIND[type] ?? ''])
    return FAMILY.exec(kind)?.[0] ?? kind
  }
  return kindOf(a) === kindOf(b)
}
