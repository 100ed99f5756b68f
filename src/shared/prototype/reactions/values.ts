import { colorToHex, parseColorValue } from '../../design/tool-colors.ts'
import {
  type EngineVariableData,
  type ExpressionFunction,
  MODEL,
  type VariableResolvedDataType,
} from '../../schema/index.ts'
import {
  type Given,
  isGiven,
  isThere,
  json,
  type Lookup,
  normalizeId,
  refOf,
  refText,
  upper,
} from './given.ts'

/** Converts the values that variables are set to and that conditions compare: literals, variables and expressions. */

type Type = VariableResolvedDataType
type LiteralType = 'BOOLEAN' | 'FLOAT' | 'STRING' | 'COLOR'

export const EXPRESSION_FUNCTIONS = [...MODEL.def('ExpressionFunction').byName.keys()]
const TAKES_BOOLEANS: readonly string[] = ['AND', 'OR', 'NOT']
const BOOL_FUNCTIONS: readonly string[] = [
  ...TAKES_BOOLEANS,
  ...['IS_TRUTHY', 'EQUAL', 'NOT_EQUAL', 'LESS', 'LESS_OR_EQUAL', 'GREATER', 'GREATER_OR_EQUAL'],
]

export function variableDataToDoc(
  value: unknown,
  expected: Type | undefined,
  path: string,
  errors: string[],
  lookup: Lookup,
): EngineVariableData | undefined {
  if (!isThere(value)) {
    errors.push(`${path}: a value (a literal, {type: "VARIABLE_ALIAS", id} or an EXPRESSION)`)
    return
  }
  if (typeof value === 'boolean') return literal('BOOLEAN', value, expected, path, errors)
  if (typeof value === 'number') return literal('FLOAT', value, expected, path, errors)
  if (typeof value === 'string')
    return literal(expected === 'COLOR' ? 'COLOR' : 'STRING', value, expected, path, errors)
  if (!isGiven(value)) {
    errors.push(`${path}: a literal or an object`)
    return
  }
  if ('dataType' in value)
    return lookup.record('VariableData', value, path, errors) as EngineVariableData | undefined
  const type = upper(value.type)
  if (type === 'VARIABLE_ALIAS' || type === 'ALIAS' || ('alias' in value && !type))
    return alias(value, expected, path, errors, lookup)
  const inner = type === 'EXPRESSION' && isGiven(value.value) ? value.value : value
  if ('expressionFunction' in inner) return expression(inner, expected, path, errors, lookup)
  if (type && 'value' in value) return literal(type, value.value, expected, path, errors)
  errors.push(
    `${path}: a literal, {type: "VARIABLE_ALIAS", id}, {type: BOOLEAN | FLOAT | STRING | COLOR, value} or {type: "EXPRESSION", value: {expressionFunction, expressionArguments}}`,
  )
}

function alias(
  given: Given,
  expected: Type | undefined,
  path: string,
  errors: string[],
  lookup: Lookup,
): EngineVariableData | undefined {
  const ref = isGiven(given.value) ? given.value.id : (given.id ?? given.alias)
  const variable = isThere(ref) ? lookup.variable(normalizeId(ref)) : null
  if (!variable) {
    errors.push(`${path}: no variable ${json(ref)} (get_variable_defs lists them)`)
    return
  }
  const { id, name, resolvedType } = variable
  if (expected && resolvedType !== expected) {
    errors.push(`${path}: ${name} is ${resolvedType}, a ${expected} is needed here`)
    return
  }
  return { value: { alias: refOf(id) }, dataType: 'ALIAS', resolvedDataType: resolvedType }
}

function expression(
  given: Given,
  expected: Type | undefined,
  path: string,
  errors: string[],
  lookup: Lookup,
): EngineVariableData | undefined {
  const name = upper(given.expressionFunction)
  const list = given.expressionArguments
  if (!EXPRESSION_FUNCTIONS.includes(name)) {
    const names = EXPRESSION_FUNCTIONS.join(', ')
    errors.push(`${path}.expressionFunction: ${json(given.expressionFunction)} is not one of ${names}`)
    return
  }
  if (!Array.isArray(list) || list.length === 0) {
    errors.push(`${path}.expressionArguments: a list of values`)
    return
  }
  const wanted = TAKES_BOOLEANS.includes(name) ? 'BOOLEAN' : undefined
  const read = list.map((each, i) =>
    variableDataToDoc(each, wanted, `${path}.expressionArguments[${i}]`, errors, lookup),
  )
  const resolvedDataType = resultOf(name, read, expected)
  if (expected && resolvedDataType !== expected) {
    errors.push(`${path}: the expression gives a ${resolvedDataType}, a ${expected} is needed here`)
    return
  }
  const expressionArguments = read.filter((each) => each !== undefined)
  return {
    value: { expressionValue: { expressionFunction: name as ExpressionFunction, expressionArguments } },
    dataType: 'EXPRESSION',
    resolvedDataType,
  }
}

function resultOf(name: string, read: readonly (EngineVariableData | undefined)[], expected?: Type): Type {
  if (BOOL_FUNCTIONS.includes(name)) return 'BOOLEAN'
  if (name === 'STRINGIFY') return 'STRING'
  if (name === 'TERNARY') return read[1]?.resolvedDataType ?? expected ?? 'FLOAT'
  return read.some((each) => each?.resolvedDataType === 'STRING') ? 'STRING' : 'FLOAT'
}

const LITERALS: Readonly<
  Record<LiteralType, readonly [wanted: string, read: (value: unknown) => EngineVariableData['value'] | null]>
> = {
  BOOLEAN: ['true or false', (value) => (typeof value === 'boolean' ? { boolValue: value } : null)],
  FLOAT: ['a number', (value) => (Number.isFinite(value) ? { floatValue: value as number } : null)],
  STRING: ['a string', (value) => (typeof value === 'string' ? { textValue: value } : null)],
  COLOR: [
    'a colour "#RRGGBB(AA)"',
    (value) => {
      const colorValue = parseColorValue(value)
      return colorValue && { colorValue }
    },
  ],
}

function literal(
  type: string,
  value: unknown,
  expected: Type | undefined,
  path: string,
  errors: string[],
): EngineVariableData | undefined {
  if (!Object.hasOwn(LITERALS, type)) {
    errors.push(`${path}: type ${type} is not BOOLEAN, FLOAT, STRING, COLOR, VARIABLE_ALIAS or EXPRESSION`)
    return
  }
  if (expected && expected !== type) {
    errors.push(`${path}: a ${expected} value (got ${type} ${json(value)})`)
    return
  }
  const dataType = type as LiteralType
  const [wanted, read] = LITERALS[dataType]
  const stored = read(value)
  if (stored) return { value: stored, dataType, resolvedDataType: dataType }
  errors.push(`${path}: ${wanted}`)
}

export function variableDataFromDoc(data: EngineVariableData | undefined): unknown {
  if (!data) return undefined
  const { dataType: type, value = {} } = data
  switch (type) {
    case 'BOOLEAN':
      return { type, value: value.boolValue === true }
    case 'FLOAT':
      return { type, value: value.floatValue ?? 0 }
    case 'STRING':
      return { type, value: value.textValue ?? '' }
    case 'COLOR':
      return { type, value: colorToHex(value.colorValue) }
    case 'ALIAS':
      return { type: 'VARIABLE_ALIAS', id: refText(value.alias) }
    case 'EXPRESSION': {
      const { expressionFunction, expressionArguments = [] } = value.expressionValue ?? {}
      return {
        type,
        resolvedType: data.resolvedDataType,
        value: { expressionFunction, expressionArguments: expressionArguments.map(variableDataFromDoc) },
      }
    }
    default:
      return data
  }
}
