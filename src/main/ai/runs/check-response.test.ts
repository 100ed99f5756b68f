import { expect, test } from 'vitest'
import { extractAndValidateJson, findLastJsonObject, findSchemaErrors } from './check-response.ts'

test.each([
  ['So {"a":1}, or rather {"b":"}\\""} then', { b: '}"' }],
  ['{"a":1} and { so on', { a: 1 }],
  ['A lone { comes first: {"a":{"b":2}}', { a: { b: 2 } }],
  ['In {braces {"a":1} }', { a: 1 }],
  ['He said "{" and nothing', null],
])('finds JSON in %s', (text, value) => expect(findLastJsonObject(text)).toEqual(value && { value }))

test.each([
  [{ type: 'integer' }, 1.5, ['answer: expected integer, got number']],
  [{ type: 'number' }, 2, []],
  [
    { type: 'object', required: ['id'], properties: {}, additionalProperties: false },
    { x: 1 },
    ['answer: missing "id"', 'answer: unexpected "x"'],
  ],
  [{ items: { enum: ['a'] } }, ['a', 'b'], ['answer[1]: must be one of "a"']],
  [{ oneOf: [{ type: 'string' }, { minLength: 1 }] }, 'x', []],
  [{ anyOf: [{ type: 'null' }, { const: 1 }] }, 2, ['answer: matches none of the allowed shapes']],
  [
    { properties: { a: { type: ['string', 'null'], maxLength: 1 } } },
    { a: 'ab' },
    ['answer.a: longer than 1'],
  ],
])('schema %j, value %j', (schema, value, errors) => expect(findSchemaErrors(schema, value)).toEqual(errors))

test('uses JSON that a provider has returned separately from its text', () => {
  expect(extractAndValidateJson('Done', { required: ['a'] }, { a: 1 })).toEqual({
    json: { a: 1 },
    errors: [],
  })
  expect(extractAndValidateJson('Done', {}).errors).toEqual(['the answer has no JSON object'])
  expect(extractAndValidateJson('Done')).toEqual({ errors: [] })
})
