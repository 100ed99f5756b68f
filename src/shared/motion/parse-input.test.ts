/*
 * Checks how input from plugins and agents becomes keyframe fields, typed values and easings.
 * Rejected inputs are matched by part of their message, because callers see these messages
 * unchanged. The fields that the first test parses are also the first argument when values are
 * parsed, so the second test builds its fields the same way.
 */
import { expect, test } from 'vitest'
import { keyframeFieldKey } from './keyframe-fields.ts'
import { parseEasing, parseEasingOrVariable, parseKeyframeField, parseKeyframeValue } from './parse-input.ts'

const item = (collection: string, index: number, more = {}) => ({
  type: 'INDEXED_ITEM',
  collection,
  index,
  ...more,
})

test('reads fields by name, or by index for paints and effects', () => {
  expect(parseKeyframeField('OPACITY')).toEqual({ type: 'PROPERTY', name: 'OPACITY' })
  // Only the exact value true selects a paint's opacity, so `opacity: 1` is dropped together with
  // the unknown key, and the whole paint is addressed.
  expect(parseKeyframeField(item('fills', 0, { opacity: 1, other: 2 }))).toEqual(item('fills', 0))
  expect(keyframeFieldKey(parseKeyframeField(item('fills', 2, { opacity: true })))).toBe('fills[2].opacity')
  expect(keyframeFieldKey(parseKeyframeField(item('effects', 0, { field: 'RADIUS' })))).toBe(
    'effects[0].RADIUS',
  )
  // "toString" exists on every plain object, so it proves that inherited names don't count as
  // fields. The "exports" case has a valid index because the index is checked before the
  // collection.
  for (const [input, message] of [
    ['toString', 'at: "toString" can\'t be keyframed — one of OPACITY, '],
    [item('fills', 1.5), 'at.index: a paint or effect index (0, 1 …)'],
    [item('effects', 0), 'at.field: an effect field — one of RADIUS, '],
    [item('exports', 0), 'at.collection: "fills", "strokes" or "effects"'],
    [null, 'at: a field name ("OPACITY") or'],
  ] as const)
    expect(() => parseKeyframeField(input, 'at')).toThrow(message)
})

test('values get the type of their field', () => {
  const opacity = parseKeyframeField('OPACITY')
  const fill = parseKeyframeField(item('fills', 0))
  expect(parseKeyframeValue(opacity, 0.5, 'v')).toEqual({ type: 'FLOAT', value: 0.5 })
  // The result is built from x and y alone, so z doesn't survive.
  expect(parseKeyframeValue(parseKeyframeField('TRANSLATION_XY'), { x: 1, y: 2, z: 3 }, 'v').value).toEqual({
    x: 1,
    y: 2,
  })
  expect(parseKeyframeValue(fill, { r: 1, g: 0, b: 0 }, 'v').value).toEqual({ r: 1, g: 0, b: 0, a: 1 })
  expect(() => parseKeyframeValue(opacity, { type: 'VECTOR', value: { x: 0, y: 0 } }, 'v')).toThrow(
    'v: OPACITY takes {type: "FLOAT", value} (not VECTOR)',
  )
  // NaN is neither a finite number nor an object, so it fails before its type is looked at.
  expect(() => parseKeyframeValue(opacity, Number.NaN, 'v')).toThrow('v')
  expect(() => parseKeyframeValue(opacity, null, 'v')).toThrow('v: OPACITY takes')
  // An empty object gets past the first check as a possible bare colour and fails only when r, g
  // and b are read, hence the longer path.
  expect(() => parseKeyframeValue(fill, {}, 'v')).toThrow('v.value: {r, g, b, a} in 0–1')
})

test('reads easings and variables that contain one', () => {
  expect(parseEasing({ type: 'LINEAR', easingFunctionSpring: { bounce: 1 } })).toEqual({ type: 'LINEAR' })
  expect(() => parseEasing('EASE_IN_OUT')).toThrow('(EASE_IN_AND_OUT, not EASE_IN_OUT)')
  expect(() => parseEasing('CUSTOM_SPRING')).toThrow('easing.easingFunctionSpring: {bounce} (0–1)')
  // Stands in for the document's variables: one easing, one number, and null for other ids.
  const find = (id: string) =>
    ({ e: { name: 'Soft', type: 'EASING' }, n: { name: 'Gap', type: 'FLOAT' } })[id] ?? null
  const alias = (id: string) => ({ type: 'VARIABLE_ALIAS', id })
  expect(() => parseEasing(alias('e'))).toThrow('easing: an easing value here, not a variable')
  // The alias and the short form give the same result, so a value that was read can be written
  // back.
  expect(parseEasingOrVariable(find, alias('e'))).toEqual({ variable: 'e' })
  expect(parseEasingOrVariable(find, { variable: 'e' })).toEqual({ variable: 'e' })
  expect(() => parseEasingOrVariable(find, alias('x'))).toThrow('easing.id: no variable "x" in this file')
  expect(() => parseEasingOrVariable(find, alias('n'))).toThrow(
    'Gap is a FLOAT variable — easings bind to EASING',
  )
})
