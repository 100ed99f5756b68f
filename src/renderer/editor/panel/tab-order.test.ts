/*
 * Checks that `sortFieldsFirst` moves fields before buttons without mixing groups.
 */
import { expect, test } from 'vitest'
import { sortFieldsFirst } from './tab-order.ts'

test('puts the fields of each section before its buttons', () => {
  // The part before the colon is the group, so `tab` forms its own.
  const stops = ['tab', 'numbers:align', 'numbers:X', 'numbers:turn', 'numbers:W', 'fill:+', 'fill:hex'].map(
    (name) => ({
      name,
      group: name.split(':')[0],
      isField: /[XW]|hex/.test(name),
    }),
  )
  expect(sortFieldsFirst(stops).map(({ name }) => name)).toEqual([
    'tab',
    'numbers:X',
    'numbers:W',
    'numbers:align',
    'numbers:turn',
    'fill:hex',
    'fill:+',
  ])
})
