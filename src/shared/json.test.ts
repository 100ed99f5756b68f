/*
 * Compares the JSON writer with JSON.stringify, which drops undefined members and turns undefined
 * list items into null.
 */
import { expect, test } from 'vitest'
import { prettyPrintJson } from './json.ts'

test('puts several short values on a line, and parses to the same value', () => {
  const layer = { id: '1:2', padding: [1, 2], nothing: undefined, empty: {}, made: new Date(0) }
  // The 200 characters don't fit on one line, which forces the broken layout.
  const value = { summary: 'Line\n"two"', nodes: [layer, undefined, { words: 'x'.repeat(200), fills: [] }] }
  expect(JSON.parse(prettyPrintJson(value))).toEqual(JSON.parse(JSON.stringify(value)))
  expect(prettyPrintJson(layer)).toBe(
    '{"id": "1:2", "padding": [1, 2], "empty": {}, "made": "1970-01-01T00:00:00.000Z"}',
  )
})
