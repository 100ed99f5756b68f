import { expect, test } from 'vitest'
import { toCollectionRecord, toVariableRecord } from '../variables/records.ts'
import { type Literal, toVariableData, type VariableValue, type VarType } from '../variables/values.ts'
import { exportModeAsTokens, parseColor, parseColorInput, parseTokens } from './index.ts'

const collection = toCollectionRecord({
  guid: '1:1',
  name: 'Theme',
  variableSetModes: [{ id: '1:2', name: 'Light' }],
})
const variable = (id: string, name: string, type: VarType, value: VariableValue | Literal) =>
  toVariableRecord({
    guid: id,
    name,
    variableSetID: { guid: '1:1' },
    variableResolvedType: type,
    variableDataValues: {
      entries: [
        {
          modeID: '1:2',
          variableData: toVariableData(
            type,
            typeof value === 'object' && 'kind' in value ? value : { kind: 'literal', value },
          ),
        },
      ],
    },
  })

const written = (...variables: ReturnType<typeof variable>[]) =>
  exportModeAsTokens(
    collection,
    variables,
    '1:2',
    {
      variable: (id) => variables.find((each) => each.id === id),
      collection: (id) => (id === '1:1' ? collection : undefined),
    },
    () => null,
  )

test('converts names to groups, handles names that are also groups, and omits reserved ones', () => {
  const { text, left } = written(
    variable('2:1', 'blue/100', 'FLOAT', 1),
    variable('2:2', 'blue/50', 'FLOAT', 2),
    variable('2:3', 'blue/50/deep', 'FLOAT', 3),
    variable('2:4', '__proto__/polluted', 'STRING', 'x'),
    variable('2:5', 'blue/$value', 'FLOAT', 4),
    variable('2:6', 'copy', 'FLOAT', { kind: 'alias', id: '2:1' }),
    variable('2:9', 'copy/twice', 'FLOAT', { kind: 'alias', id: '2:2' }),
    variable('2:7', 'lost', 'FLOAT', { kind: 'alias', id: '9:9' }),
    variable('2:8', 'wait', 'TIMING', 300),
  )
  const json = JSON.parse(text)
  expect(left).toEqual(['blue/$value'])
  expect(Object.keys(json.blue)).toEqual(['50', '100'])
  expect(json.copy.$root.$value).toBe('{blue.100}')
  expect(json.copy.twice.$value).toBe('{blue.50.$root}')
  expect(json.lost).toMatchObject({
    $value: null,
    $extensions: { 'com.vuzir.aliasData': { targetVariableId: 'variable:9:9', targetVariableName: '' } },
  })
  expect(json.wait).toMatchObject({ $type: 'duration', $value: { value: 300, unit: 'ms' } })
  expect(({} as { polluted?: unknown }).polluted).toBeUndefined()
  const { modeName, tokens, unread } = parseTokens(text)
  expect(modeName).toBe('Light')
  expect(tokens.map(({ name }) => name)).toEqual([
    'blue/50',
    'blue/50/deep',
    'blue/100',
    '__proto__/polluted',
    'copy',
    'copy/twice',
    'lost',
  ])
  expect(tokens.find(({ name }) => name === 'copy/twice')?.value).toMatchObject({ name: 'blue/50' })
  expect(unread).toEqual(['wait'])
})

test('reads values of other programs if their meaning is certain', () => {
  const read = ($type: string, $value: unknown) =>
    parseTokens(JSON.stringify({ $type, token: { $value } })).tokens[0]?.value
  const literal = (value: unknown) => ({ kind: 'literal', value })
  const cases: [type: string, value: unknown, read: unknown][] = [
    ['dimension', '16px', literal(16)],
    ['dimension', { value: 4, unit: 'px' }, literal(4)],
    ['dimension', '1rem', undefined],
    ['dimension', '16', undefined],
    ['duration', '0.2s', literal(0.2)],
    ['duration', { value: 200, unit: 'ms' }, undefined],
    ['number', '12px', literal(12)],
    ['number', '-.5', literal(-0.5)],
    ['number', '5.', undefined],
    ['number', '1e3', undefined],
    ['boolean', 'true', literal(true)],
    ['boolean', 0, literal(false)],
    ['fontFamily', ['Inter'], undefined],
    ['string', 12, literal('12')],
    ['number', ' {spacing.md} ', { kind: 'reference', name: 'spacing/md' }],
    ['cubicBezier', [0, 0, 1, 1], undefined],
  ]
  for (const [type, value, expected] of cases)
    expect([type, value, read(type, value)]).toEqual([type, value, expected])
  for (const text of ['', '[]', '3', 'null']) expect(() => parseTokens(text)).toThrow()
})

test('reads colours from files and from typed text', () => {
  const red = (a: number) => ({ r: 1, g: 0, b: 0, a })
  expect(parseColor('#f008')).toEqual(red(0x88 / 255))
  expect(parseColor('#12345')).toBeNull()
  expect(parseColor({ colorSpace: 'display-p3', components: [1, 0, 0], hex: '#ff0000', alpha: 0.5 })).toEqual(
    red(0.5),
  )
  expect(parseColor({ colorSpace: 'display-p3', components: [1, 0, 0] })).toBeNull()
  expect(parseColor({ colorSpace: 'hsl', components: [360, 100, 50], alpha: 7 })).toEqual(red(1))
  expect(parseColorInput(' #f00 ', 0.3)).toEqual(red(0.3))
  expect(parseColorInput('ff0000 50 %')).toEqual(red(0.5))
  expect(parseColorInput('f00150%')).toEqual(red(1))
  expect(parseColorInput('#f008')).toBeNull()
})
