/*
 * Checks how loosely typed input becomes fields, values and easings, and which messages it gets
 * when refused. Fields are read first, because a value's expected type depends on its field. The
 * expected messages are parts of the full text, and they begin with the path that the caller
 * passed or with a default one.
 */
import { expect, test } from 'vitest'
import { fieldKey } from './fields.ts'
import { easingFrom, easingRefFrom, fieldFrom, valueFrom } from './input.ts'

const item = (collection: string, index: number, more = {}) => ({
  type: 'INDEXED_ITEM',
  collection,
  index,
  ...more,
})

test('reads fields by name, or by index for paints and effects', () => {
  expect(fieldFrom('OPACITY')).toEqual({ type: 'PROPERTY', name: 'OPACITY' })
  // Only `true` turns on opacity: the 1 is dropped along with the unknown property, which leaves a
  // track for the paint's colour.
  expect(fieldFrom(item('fills', 0, { opacity: 1, other: 2 }))).toEqual(item('fills', 0))
  expect(fieldKey(fieldFrom(item('fills', 2, { opacity: true })))).toBe('fills[2].opacity')
  expect(fieldKey(fieldFrom(item('effects', 0, { field: 'RADIUS' })))).toBe('effects[0].RADIUS')
  // "toString" is a name that every object inherits, so a careless lookup in the table of fields
  // would find it.
  for (const [input, message] of [
    ['toString', 'at: "toString" can\'t be keyframed — one of OPACITY, '],
    [item('fills', 1.5), 'at.index: a paint or effect index (0, 1 …)'],
    [item('effects', 0), 'at.field: an effect field — one of RADIUS, '],
    [item('exports', 0), 'at.collection: "fills", "strokes" or "effects"'],
    [null, 'at: a field name ("OPACITY") or'],
  ] as const)
    expect(() => fieldFrom(input, 'at')).toThrow(message)
})

test('values get the type of their field', () => {
  const opacity = fieldFrom('OPACITY')
  const fill = fieldFrom(item('fills', 0))
  expect(valueFrom(opacity, 0.5, 'v')).toEqual({ type: 'FLOAT', value: 0.5 })
  // Properties that don't belong to the type, such as `z`, are left out of the result.
  expect(valueFrom(fieldFrom('TRANSLATION_XY'), { x: 1, y: 2, z: 3 }, 'v').value).toEqual({ x: 1, y: 2 })
  // A colour without alpha becomes opaque.
  expect(valueFrom(fill, { r: 1, g: 0, b: 0 }, 'v').value).toEqual({ r: 1, g: 0, b: 0, a: 1 })
  expect(() => valueFrom(opacity, { type: 'VECTOR', value: { x: 0, y: 0 } }, 'v')).toThrow(
    'v: OPACITY takes {type: "FLOAT", value} (not VECTOR)',
  )
  // NaN has the type number, so a check of the type alone would let it through.
  expect(() => valueFrom(opacity, Number.NaN, 'v')).toThrow('v')
  expect(() => valueFrom(opacity, null, 'v')).toThrow('v: OPACITY takes')
  expect(() => valueFrom(fill, {}, 'v')).toThrow('v.value: {r, g, b, a} in 0–1')
})

test('reads easings and variables that contain one', () => {
  // Numbers that belong to another type of easing are dropped.
  expect(easingFrom({ type: 'LINEAR', easingFunctionSpring: { bounce: 1 } })).toEqual({ type: 'LINEAR' })
  expect(() => easingFrom('EASE_IN_OUT')).toThrow('(EASE_IN_AND_OUT, not EASE_IN_OUT)')
  expect(() => easingFrom('CUSTOM_SPRING')).toThrow('easing.easingFunctionSpring: {bounce} (0–1)')
  // Stands in for the file's variables: "e" holds an easing, "n" a number, and other ids give
  // null.
  const find = (id: string) =>
    ({ e: { name: 'Soft', type: 'EASING' }, n: { name: 'Gap', type: 'FLOAT' } })[id] ?? null
  const alias = (id: string) => ({ type: 'VARIABLE_ALIAS', id })
  // The same alias is refused where a plain easing is required, but accepted by `easingRefFrom`,
  // which can look it up.
  expect(() => easingFrom(alias('e'))).toThrow('easing: an easing value here, not a variable')
  expect(easingRefFrom(find, alias('e'))).toEqual({ variable: 'e' })
  // The result's own form is valid input too, so a reference can be read again unchanged.
  expect(easingRefFrom(find, { variable: 'e' })).toEqual({ variable: 'e' })
  expect(() => easingRefFrom(find, alias('x'))).toThrow('easing.id: no variable "x" in this file')
  expect(() => easingRefFrom(find, alias('n'))).toThrow('Gap is a FLOAT variable — easings bind to EASING')
})
