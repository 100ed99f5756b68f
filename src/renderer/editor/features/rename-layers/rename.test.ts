import { expect, test } from 'vitest'
import { renameAll } from './rename.ts'

const RULE = { match: '', renameTo: '', start: 1 }

test.each([
  ['nothing asked', ['a', 'b'], {}, ['a', 'b']],
  ['numbers grow upwards', ['a', 'b', 'c'], { renameTo: 'Row $nn' }, ['Row 3', 'Row 2', 'Row 1']],
  ['or downwards', ['a', 'b', 'c'], { renameTo: '$& $NN', start: 9 }, ['a 9', 'b 10', 'c 11']],
  ['a part, each time', ['ab-ab', 'x'], { match: 'ab', renameTo: '[$&$NN]' }, ['[ab1]-[ab1]', 'x']],
  ['a part that goes', ['Copy of a', 'b'], { match: 'Copy of ' }, ['a', 'b']],
  ['signs stay signs', ['a$&.*'], { match: '.*', renameTo: "$$&$'" }, ["a$&$.*$'"]],
])('new names: %s', (_, names, rule, expected) => {
  expect(renameAll(names, { ...RULE, ...rule })).toEqual(expected)
})
