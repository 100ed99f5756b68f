/*
 * Checks joining and dropping with a limit of ten characters.
 */
import { expect, test } from 'vitest'
import { BoundedLineSplitter } from './bounded-line-splitter.ts'

test('joins chunks to whole lines and drops lines that are too long', () => {
  const lines = new BoundedLineSplitter(10)
  expect(['a', 'b\nc', '\n\nd', '\n'].map((piece) => lines.push(piece))).toEqual([
    [],
    ['ab'],
    ['c', ''],
    ['d'],
  ])
  // Ten characters still fit; the eleventh drops everything up to the line break.
  expect(['12345', '67890', '1', '2\nok', '\n'].flatMap((piece) => lines.push(piece))).toEqual(['ok'])
})
