/*
 * Checks that conditions survive the way from text to stored data and back, and that invalid text
 * is reported with a message and a position. One shared list of variables serves the tests, and
 * ids are turned back into names through it. The last test works on segments instead of plain
 * text, where a variable can carry its id.
 */
import { expect, test } from 'vitest'
import type { EngineVariableData } from '../../schema/index.ts'
import {
  type ExpressionVariable,
  expressionToSegments,
  formatExpression,
  parseExpression,
  parseSegments,
} from './index.ts'

const variable = (id: string, name: string, ...modes: string[]): ExpressionVariable => ({
  id,
  name,
  type: 'FLOAT',
  collectionId: '1:0',
  modes: modes.map((mode, i) => ({ id: `9:${i}`, name: mode })),
})
/**
 * The names are chosen to be awkward: one contains a space, and the mode "Dark" is the beginning
 * of "Dark HC". `modeOf` relies on "theme" staying at index 3.
 */
const ALL = [
  variable('1:1', 'count'),
  variable('1:2', 'flag'),
  variable('1:3', 'user name'),
  variable('1:4', 'theme', 'Dark', 'Dark HC'),
  variable('1:5', 'a'),
  variable('1:6', 'b'),
  variable('1:7', 'c'),
]
const nameOf = (id: string) => ALL.find((each) => each.id === id)?.name ?? null
const modeOf = (id: string) => ALL[3]!.modes.find((each) => each.id === id)?.name ?? null
const read = (text: string) => {
  const parsed = parseExpression(text, ALL)
  if (!parsed.ok) throw new Error(parsed.error)
  return parsed.data
}

test('parses a condition and formats it again', () => {
  // A row with one text expects it back unchanged; a second text is the expected normal form.
  // Parentheses disappear where grouping from the left is implied, but stay in "a - (b - c)",
  // where they change the result.
  for (const [typed, written = typed] of [
    ['count > 3 and flag'],
    ['a or b and c'],
    ['a and (b or c)'],
    ['(a or b) and c'],
    ['a and (b and c)'],
    ['(a and b) and c', 'a and b and c'],
    ['a - (b - c)'],
    ['(a - b) - c', 'a - b - c'],
    ['!(a and b)'],
    ['!!flag'],
    ['-a * 2'],
    ['--5', '5'],
    ['theme:Dark HC == user name'],
    ['user name == "it\'s"'],
    ['user name == \'say "hi"\''],
    ['.5 < 1.5', '0.5 < 1.5'],
  ] as const) {
    const data = read(typed)
    expect(formatExpression(data, nameOf, modeOf)).toBe(written)
    // Reading the written form must give equal data, so dropping parentheses or rewriting "--5" as
    // "5" loses nothing.
    expect(read(written)).toEqual(data)
  }
  // A chain of the same operator becomes one call with three arguments, not two nested calls.
  expect(read('a and b and c').value!.expressionValue!.expressionArguments).toHaveLength(3)
})

test('reports why and where a condition is invalid', () => {
  // Positions count characters from 0: in "a == 'x" the opening quote is at 5, and an unfinished
  // "a +" is reported at its end, 3. The huge inputs must give an ordinary error instead of
  // overflowing the stack.
  for (const [text, error, at] of [
    ['  ', 'Type an expression', 0],
    ["a == 'x", "A string isn't closed", 5],
    ['theme:Light', '“theme” has no such mode', 6],
    ['counter', 'No variable named “counter”', 0],
    ['1.', 'Unexpected “.”', 1],
    ['a +', "The expression isn't finished", 3],
    ['(a', "A “(” isn't closed", 0],
    ['a and )', 'Unexpected “)”', 6],
    ['a b', 'Unexpected text after the expression', 2],
    ['('.repeat(20_000), 'The expression is nested too deeply', 64],
    ['!'.repeat(20_000), 'The expression is nested too deeply', 64],
    [Array(70).fill('a').join('+'), 'The expression is nested too deeply', 0],
  ] as const)
    expect(parseExpression(text, ALL)).toEqual({ ok: false, error, at })
})

test('segments of a stored condition keep their variables and exact numbers', () => {
  // Shares its name with variable 1:1, so only the id can tell the two apart.
  const twin = variable('2:1', 'count')
  // JavaScript prints this number as "1e-7", a form that differs from plain decimals.
  const small: EngineVariableData = { value: { floatValue: 1e-7 }, dataType: 'FLOAT' }
  // Refers to an id that no variable in the list has. The reference must still come back
  // unchanged.
  const gone: EngineVariableData = { value: { alias: { guid: '7:7' } }, dataType: 'ALIAS' }
  for (const left of [small, gone, { value: { alias: { guid: '2:1' } }, dataType: 'ALIAS' as const }]) {
    const stored: EngineVariableData = {
      value: { expressionValue: { expressionFunction: 'LESS', expressionArguments: [left, small] } },
      dataType: 'EXPRESSION',
    }
    const variables = [...ALL, twin]
    expect(parseSegments(expressionToSegments(stored, variables), variables)).toEqual({
      ok: true,
      data: stored,
    })
  }
  // A variable chosen from the list, followed by a name typed as two words.
  const parsed = parseSegments(
    [
      { kind: 'var', text: 'count', id: '2:1' },
      { kind: 'op', text: '==' },
      { kind: 'text', text: 'user' },
      { kind: 'text', text: 'name' },
    ],
    [...ALL, twin],
  )
  // The chosen id 2:1 wins over the other "count", and the two separate words are read together as
  // "user name", 1:3.
  expect(parsed).toMatchObject({
    data: {
      value: {
        expressionValue: {
          expressionArguments: [{ value: { alias: { guid: '2:1' } } }, { value: { alias: { guid: '1:3' } } }],
        },
      },
    },
  })
})
