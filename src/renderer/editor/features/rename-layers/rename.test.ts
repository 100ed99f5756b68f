/*
 * Checks `renameAll` with a table of names, partial rules and expected results.
 */
import { expect, test } from 'vitest'
import { renameAll } from './rename.ts'

const RULE = { match: '', renameTo: '', start: 1 }

// In the last case only the `$&` inside the replacement is a placeholder, so `.*` becomes `$.*$'`.
// It also shows that `match` is plain text, not a pattern.
test.each([
  ['no change', ['a', 'b'], {}, ['a', 'b']],
  ['numbers from bottom to top', ['a', 'b', 'c'], { renameTo: 'Row $nn' }, ['Row 3', 'Row 2', 'Row 1']],
  ['numbers from top to bottom', ['a', 'b', 'c'], { renameTo: '$& $NN', start: 9 }, ['a 9', 'b 10', 'c 11']],
  ['all occurrences of a part', ['ab-ab', 'x'], { match: 'ab', renameTo: '[$&$NN]' }, ['[ab1]-[ab1]', 'x']],
  ['removing a part', ['Copy of a', 'b'], { match: 'Copy of ' }, ['a', 'b']],
  ['special characters are kept', ['a$&.*'], { match: '.*', renameTo: "$$&$'" }, ["a$&$.*$'"]],
])('renames layers: %s', (_, names, rule, expected) => {
  expect(renameAll(names, { ...RULE, ...rule })).toEqual(expected)
})
