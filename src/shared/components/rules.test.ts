/*
 * Pins down edge cases of variant names, variant choice, overrides, property names and bindings,
 * and slot limits by calling the functions directly on small literal objects. Each test builds its
 * own data, so the tests share no state and can run in any order. Within a test, later
 * expectations often reuse an earlier result, which also shows that the calls leave their input
 * intact.
 */
import { expect, test } from 'vitest'
import { slotGuidelines, slotViolations } from './asset-lists.ts'
import { findOverride, withOverride, withoutOverrides } from './overrides.ts'
import { propertyPublishErrors, replaceFieldBinding, uniquePropertyName } from './properties.ts'
import {
  defaultVariantByPosition,
  findToggleValues,
  findVariantWithValue,
  parseVariantName,
  renameInVariantName,
  variantErrors,
} from './variants.ts'

test('reads and renames property values in the name of a variant', () => {
  const values = (name: string) => parseVariantName(name)?.map((pair) => pair.join(':'))
  expect(values('Size=Large, State=Hover')).toEqual(['Size:Large', 'State:Hover'])
  // Blank pieces between commas are dropped, but a property with nothing after its equals sign
  // keeps an empty value.
  expect(values('Size=Large,, State=')).toEqual(['Size:Large', 'State:'])
  expect(values('a=b=c')).toEqual(['a:b=c'])
  // One piece without a name before an equals sign makes the whole name unreadable; `?.` turns the
  // resulting null into undefined.
  expect([values('Large, State=Hover'), values('=Large')]).toEqual([undefined, undefined])
  const name = 'Size=Large, State=Hover'
  expect(renameInVariantName(name, 'Size', { property: 'Scale' })).toBe('Scale=Large, State=Hover')
  // The value is Large, not Small, so nothing is renamed and the result is null.
  expect(renameInVariantName(name, 'Size', { value: ['Small', 'Tiny'] })).toBe(null)
})

test('changing a property value selects the variant whose other values are most similar', () => {
  const [current, small, hover] = [
    'Size=Large, State=Hover',
    'Size=Small, State=Default',
    'Size=Small, State=Hover',
  ].map((name) => ({ name }))
  // With no definitions and no `variantPropSpecs`, the values are read from the names.
  const pick = (variants: { name: string }[]) =>
    findVariantWithValue(current!, variants, [], 'Size', 'Small')?.name
  // Both candidates have Size=Small, but `hover` also shares State=Hover, so its score of 1 beats
  // 0 despite its later place.
  expect(pick([current!, small!, hover!])).toBe(hover!.name)
  // A score of 0 is enough, because the search starts from -1.
  expect(pick([current!, small!])).toBe(small!.name)
  expect(pick([current!])).toBeUndefined()
  // The names together define Size and State, so a variant with Size alone is incomplete.
  expect(
    variantErrors([current!, { name: current!.name }, { name: 'Size=Small' }, { name: 'x' }], []),
  ).toEqual(['DUPLICATE_STATE_ERROR', 'DUPLICATE_STATE_ERROR', 'MISSING_PROPERTIES_ERROR', 'PARSE_ERROR'])
})

test('the default variant is the topmost, or the leftmost in the top row', () => {
  const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
  const [right, left, lower] = [at(50, 100), at(10, 100.4), at(0, 101)]
  // A difference of 0.4 is within the row tolerance of 0.5, so x decides: 10 is left of 50.
  expect(defaultVariantByPosition([right, left])).toBe(left)
  // Here y differs by 1, so the higher variant wins although its x is larger.
  expect(defaultVariantByPosition([lower, right])).toBe(right)
})

test('a property becomes a toggle only if its two values mean on and off', () => {
  expect(findToggleValues(['Off', 'On'])).toEqual({ on: 'On', off: 'Off' })
  // Three values are too many, and True and Off come from different pairs.
  expect([findToggleValues(['Yes', 'No', 'Maybe']), findToggleValues(['True', 'Off'])]).toEqual([null, null])
})

test('stores all overrides of a layer in one entry', () => {
  const path = ['1:2', '3:4']
  const start = {
    symbolOverrides: [{ guidPath: { guids: path }, name: 'A' }, { guidPath: { guids: ['9:9'] } }],
  }
  const changed = withOverride(start, path, { visible: false })
  expect(changed.symbolOverrides).toHaveLength(2)
  expect(findOverride(changed, path)).toMatchObject({ name: 'A', visible: false })
  expect(findOverride(withoutOverrides(changed, ['name', 'visible']), path)).toBeUndefined()
  // `changed` must still hold `visible` after the removal above.
  expect(findOverride(withoutOverrides(changed, ['name']), path)).toMatchObject({ visible: false })
})

test('generates unique property names, binds one property per field and reports duplicate names', () => {
  const named = (...names: string[]) => uniquePropertyName(names.map((name) => ({ name })))
  // The highest number counts, not the first gap: 0012 is read as 12, which gives 13.
  expect([named(), named('Property'), named('Property', 'Property 3', 'Property 0012')]).toEqual([
    'Property',
    'Property 2',
    'Property 13',
  ])
  const layer = { parameterConsumptionMap: replaceFieldBinding({}, 'VISIBLE', { id: '1:1', type: 'BOOL' }) }
  expect(replaceFieldBinding(layer, 'VISIBLE', { id: '1:2', type: 'BOOL' }).entries).toHaveLength(1)
  expect(replaceFieldBinding(layer, 'VISIBLE', null).entries).toEqual([])
  // `BINDING_OF` has no entry for VARIANT, so no binding is added.
  expect(replaceFieldBinding({}, 'VISIBLE', { id: '1:3', type: 'VARIANT' }).entries).toEqual([])
  const errors = (...types: string[]) =>
    propertyPublishErrors(types.map((type) => ({ type, name: 'Label' }))).map(({ kind }) => kind)
  // Only the TEXT property is reported, since variant properties are counted under a separate key.
  expect(errors('TEXT', 'VARIANT')).toEqual(['CONFLICTING_NAMES_WITH_VARIANT_ERROR'])
  // Both types share one key, and a repeated key is reported once.
  expect(errors('TEXT', 'BOOL')).toEqual(['CONFLICTING_NAMES_ERROR'])
  expect(errors('VARIANT', 'VARIANT')).toEqual(['CONFLICTING_NAMES_ERROR'])
})

test('reports whether a slot has too few or too many layers', () => {
  const config = { minChildren: 2, maxChildren: 4 }
  const layers = (count: number) => Array.from({ length: count }, () => ({ preferred: true }))
  expect(slotViolations(config, layers(5), 0)).toEqual(['ABOVE_MAX'])
  expect(slotViolations(config, layers(1), 0)).toEqual(['BELOW_MIN'])
  expect(slotGuidelines(config, layers(3), 0)).toEqual([{ text: '2–4 layers', ok: true }])
})
