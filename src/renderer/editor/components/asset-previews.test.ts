/*
 * Checks that `defaultModeValue` chooses a variable's value by the sort position of its
 * collection's modes, with plain records in place of an engine.
 */
import { expect, test } from 'vitest'
import { defaultModeValue } from './asset-previews.tsx'

const [RED, BLUE] = [
  { r: 1, g: 0, b: 0, a: 1 },
  { r: 0, g: 0, b: 1, a: 1 },
]

test('shows a colour variable with its value in the default mode of its collection', () => {
  const guid = (localID: number) => ({ sessionID: 9, localID })
  const mode = (localID: number, sortPosition: string) => ({ id: guid(localID), sortPosition, name: '' })
  const value = (localID: number, colorValue: typeof RED) => ({
    modeID: guid(localID),
    variableData: { dataType: 'COLOR', resolvedDataType: 'COLOR', value: { colorValue } },
  })
  // Mode 3 sorts before mode 2 ('a' before 'b') but is listed second in both records, so code that
  // took the first listed mode or entry would return RED.
  const records = {
    '9:1': { variableSetModes: [mode(2, 'b'), mode(3, 'a')] },
    '9:4': {
      variableSetID: { guid: '9:1' },
      variableDataValues: { entries: [value(2, RED), value(3, BLUE)] },
    },
  } as unknown as Record<string, never>
  expect(defaultModeValue(records['9:4'], (id) => records[id])).toEqual(BLUE)
})
