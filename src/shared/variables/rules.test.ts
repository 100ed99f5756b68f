/*
 * Exercises the rules for variables as plain functions on small literal inputs: naming and
 * grouping, ordering, scopes, bound fields, alias resolution and expressions. Nothing is shared
 * between the tests. Those that need variables pass in their own lookup, either inline callbacks
 * or the map wrapped by `lookupOf`. Results are compared exactly nearly everywhere, so changed
 * output order or rounding fails here too.
 */
import { expect, test } from 'vitest'
import type { VariableData } from '../schema/index.ts'
import { evaluateExpression } from './expressions.ts'
import { bindingWarning, fieldsForBoundValue, isScopeAllowed } from './fields.ts'
import { formatVariableValue } from './format.ts'
import { buildGroupTree, nextFreeName, sortByGroup } from './names.ts'
import { sortModes } from './records.ts'
import { setScopeEnabled } from './scopes.ts'
import { sortKeyBetween } from './sort-keys.ts'
import {
  resolveVariable,
  toVariableData,
  type VariableLookup,
  type VariableValue,
  wouldCreateAliasCycle,
} from './values.ts'

test('numbers new names after the highest number in use', () => {
  expect(nextFreeName('Collection', [])).toBe('Collection')
  expect(nextFreeName('Collection', ['Collection'])).toBe('Collection 2')
  // "Collection 9b" doesn't count because its ending isn't a plain number, so the highest is 7 and
  // the next is 8. The bare name counts as 1, which is why the case above gives 2.
  expect(nextFreeName('Collection', ['Collection', 'Collection 7', 'Collection 9b'])).toBe('Collection 8')
})

test('derives groups from names, and lists a group’s own variables first', () => {
  // A group's count includes its subgroups: "a" has 2, from "a/b/x" and "a/y". "z" has no slash
  // and creates no group.
  expect(buildGroupTree(['a/b/x', 'a/y', 'z'])).toEqual([
    { path: 'a', name: 'a', count: 2, children: [{ path: 'a/b', name: 'b', count: 1, children: [] }] },
  ])
  const listed = sortByGroup(['b/1', 'a', 'b/c/2', 'b/3'].map((name) => ({ name })))
  expect(listed.map(({ name }) => name)).toEqual(['a', 'b/1', 'b/3', 'b/c/2'])
  // a file from elsewhere may contain any number of nested groups
  expect(sortByGroup([{ name: 'a/'.repeat(20_000) }, { name: 'b' }])).toHaveLength(2)
})

test('there is always another key between two sort keys', () => {
  // An empty low key and a null high key stand for the two open ends of a list.
  let [low, high]: [string, string | null] = ['', null]
  for (let i = 0; i < 200; i++) {
    const key = sortKeyBetween(low, high)
    expect(key > low && (high === null || key < high), `${i}: ${low} < ${key} < ${high}`).toBe(true)
    // Two of three rounds raise `low` and the third lowers `high`, so the gap shrinks from both
    // sides. Round 0 sets `high`, so only the first key is made with an open end.
    if (i % 3) low = key
    else high = key
  }
})

test('modes with the same position have the same order for everybody', () => {
  const mode = (localID: number, sortPosition?: string) => ({ id: { sessionID: 1, localID }, sortPosition })
  const order = (...modes: ReturnType<typeof mode>[]) => sortModes(modes).map(({ id }) => id!.localID)
  // Modes 1 and 2 share "!", so their ids decide, whatever order they arrive in. Without
  // positions, as in the last case, the given order stays.
  expect(order(mode(2, '!'), mode(3, '"'), mode(1, '!'))).toEqual([1, 2, 3])
  expect(order(mode(1, '!'), mode(2, '!'), mode(3, '"'))).toEqual([1, 2, 3])
  expect(order(mode(2), mode(1))).toEqual([2, 1])
})

test('checkboxes for scopes keep a group and its parts consistent', () => {
  const all = ['FILL_COLOR', 'STROKE_COLOR', 'EFFECT_COLOR']
  expect(setScopeEnabled('COLOR', all.slice(0, 2), 'EFFECT_COLOR', true)).toEqual(['ALL_SCOPES'])
  expect(setScopeEnabled('COLOR', null, 'ALL_SCOPES', false)).toEqual([])
  // Turning off one part splits the group: "FILL_COLOR" becomes its three parts, and then the text
  // part is removed.
  expect(setScopeEnabled('COLOR', ['FILL_COLOR'], 'TEXT_FILL_COLOR', false)).toEqual([
    'FRAME_FILL_COLOR',
    'SHAPE_FILL_COLOR',
  ])
  expect(setScopeEnabled('COLOR', ['FRAME_FILL_COLOR', 'SHAPE_FILL_COLOR'], 'TEXT_FILL_COLOR', true)).toEqual(
    ['FILL_COLOR'],
  )
  // A group covers its parts, but one part doesn't cover the group.
  expect(isScopeAllowed(['FILL_COLOR'], 'TEXT_FILL_COLOR')).toBe(true)
  expect(isScopeAllowed(['TEXT_FILL_COLOR'], 'FILL_COLOR')).toBe(false)
})

test('sets fields only from values of the right type', () => {
  expect(fieldsForBoundValue('TEXT_DATA', 5, {})).toBe(null)
  expect(fieldsForBoundValue('TEXT_DATA', '', {})).toEqual({ textData: { characters: '' } })
  // An empty text is valid content for a text layer, but not a font family, so nothing is set.
  expect(fieldsForBoundValue('FONT_FAMILY', '', {})).toBe(null)
  expect(fieldsForBoundValue('OPACITY', 140, {})).toEqual({ opacity: 1 })
  const least = { minSize: { value: { x: 10, y: 0 } } }
  // A width of 0 is also below the minimum of 10, but the message about 0 takes precedence.
  expect(bindingWarning('WIDTH', 0, least)).toBe('Must be greater than 0')
  expect(bindingWarning('WIDTH', 5, least)).toBe('Less than the min width')
  expect(bindingWarning('HEIGHT', 5, least)).toBe(null)
  expect(formatVariableValue('COLOR', { r: 1, g: 0.5, b: 0, a: 0.5 })).toBe('FF8000 50%')
  // An alpha of 0.996 rounds to 100%, and the suffix is left out at full opacity. In the color,
  // 0.5 × 255 = 127.5 rounds up to 80 in hex.
  expect(formatVariableValue('COLOR', { r: 1, g: 0.5, b: 0, a: 0.996 })).toBe('FF8000')
})

test('follows aliases to their value, and stops at cycles', () => {
  const aliases: Record<string, VariableValue> = {
    a: { kind: 'alias', id: 'b' },
    b: { kind: 'alias', id: 'c' },
    c: { kind: 'literal', value: 7 },
    x: { kind: 'alias', id: 'y' },
    y: { kind: 'alias', id: 'x' },
    gone: { kind: 'alias', id: 'nowhere' },
  }
  const lookup = lookupOf(aliases)
  expect(['a', 'x', 'gone'].map((id) => resolveVariable(id, lookup))).toEqual([7, null, null])
  // Pointing "c" at "a" would close the loop a → b → c → a. The reverse is fine, as "c" holds a
  // literal and leads nowhere.
  expect(wouldCreateAliasCycle('c', 'a', lookup)).toBe(true)
  expect(wouldCreateAliasCycle('a', 'a', lookup)).toBe(true)
  expect(wouldCreateAliasCycle('a', 'c', lookup)).toBe(false)
  expect(toVariableData('FLOAT', { kind: 'literal', value: 7 })).toMatchObject({ value: { floatValue: 7 } })
})

/**
 * Wraps a map of values as a lookup with a single mode "m", which is also the default, so each
 * variable has exactly one value. Unknown ids give undefined, which `resolveVariable` turns into
 * null.
 */
function lookupOf(values: Record<string, VariableValue>): VariableLookup {
  return {
    variable: (id) => {
      const value = values[id]
      return value && { id, type: 'FLOAT', collection: 'set', values: new Map([['m', value]]) }
    },
    collection: () => ({ parent: null, modes: [], defaultMode: 'm', overrides: new Map() }),
  }
}

test('finds the document’s copy of a variable by its key in the library', () => {
  const alias = { dataType: 'ALIAS', value: { alias: { assetRef: { key: 'count' } } } } as const
  const variable = (id: string) => (id === '1:2' ? 3 : null)
  // The alias has only a library key, so `copyOf` must first turn "count" into the local id "1:2".
  // Without `copyOf`, the result is null.
  expect(evaluateExpression(alias, { variable, copyOf: (key) => (key === 'count' ? '1:2' : null) })).toBe(3)
  expect(evaluateExpression(alias, { variable })).toBeNull()
})

test('evaluates long sums in linear time, and limits the length of texts', () => {
  let asked = 0
  const at = { variable: () => (asked++, 1) }
  const alias: VariableData = { dataType: 'ALIAS', value: { alias: { guid: { sessionID: 1, localID: 2 } } } }
  const add = (...expressionArguments: VariableData[]): VariableData => ({
    dataType: 'EXPRESSION',
    value: { expressionValue: { expressionFunction: 'ADD', expressionArguments } },
  })
  // Nests 15 additions to the left over 16 aliases. Evaluating an operand twice per level would
  // multiply the lookups, so exactly 16 are expected.
  const sum = Array.from({ length: 15 }).reduce<VariableData>((left) => add(left, alias), alias)
  // `asked` is read after the evaluation, since array elements are evaluated from left to right.
  expect([evaluateExpression(sum, at), asked]).toEqual([16, 16])
  let text = 'x'
  const doubled = () => evaluateExpression(add(alias, alias), { variable: () => text })
  // Each round joins the text with itself, and the loop ends only when the evaluator returns null.
  // The last accepted length is 2 ** 16, so a result of 2 ** 17 is refused.
  for (let next = doubled(); next !== null; next = doubled()) text = next as string
  expect(text.length).toBe(2 ** 16)
})
