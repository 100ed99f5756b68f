/*
 * Checks how pieces are joined into lines.
 */
import { expect, test } from 'vitest'
import { WholeLines } from './whole-lines.ts'

test('lines come whole, however they were cut, and one without end is left out', () => {
  const lines = new WholeLines(10)
  expect(['a', 'b\nc', '\n\nd', '\n'].map((piece) => lines.push(piece))).toEqual([
    [],
    ['ab'],
    ['c', ''],
    ['d'],
  ])
  // With a limit of 10, the third piece makes 11 characters, so that line is dropped.
  expect(['12345', '67890', '1', '2\nok', '\n'].flatMap((piece) => lines.push(piece))).toEqual(['ok'])
})
