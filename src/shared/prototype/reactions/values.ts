/*
 * Converts variable values in both directions between the form that callers use and the stored
 * `VariableData`. `variableDataToDocument` picks a reader for a literal, a variable or an
 * expression, and the reader for expressions calls it again for each argument, so values can be
 * nested. An expected type is passed along and compared with the resolved type of the result;
 * undefined accepts any type. Errors go to a shared list with the path of the value, and undefined
 * is returned instead of a value.
 */
import { colorToHex, parseColorValue } from '../../design/tool-colors.ts'
import {
  type EngineVariableData,
  type ExpressionFunction,
  MODEL,
  type VariableResolvedDataType,
} from '../../schema/index.ts'
import {
  type DocumentLookup,
  type InputRecord,
  isInputRecord,
  isProvided,
  normalizeLayerId,
  toJsonText,
  toUpperCaseText,
  variableReference,
  variableReferenceText,
} from './read-values.ts'

/**
 * Converts the values that interactions assign to variables or compare in conditions. A value is a literal, a variable
 * or an expression.
 */

type Type = VariableResolvedDataType
type LiteralType = 'BOOLEAN' | 'FLOAT' | 'STRING' | 'COLOR'

/**
 * Taken from the schema, so a function added there is accepted at once. Unless it is listed below
 * or handled in `expressionResultType`, its result counts as a number or a string.
 */
export const EXPRESSION_FUNCTIONS = [...MODEL.definition('ExpressionFunction').byName.keys()]
/**
 * The functions whose arguments must all be `BOOLEAN`; those of other functions may have any type.
 */
const TAKES_BOOLEANS: readonly string[] = ['AND', 'OR', 'NOT']
const BOOL_FUNCTIONS: readonly string[] = [
  ...TAKES_BOOLEANS,
  ...['IS_TRUTHY', 'EQUAL', 'NOT_EQUAL', 'LESS', 'LESS_OR_EQUAL', 'GREATER', 'GREATER_OR_EQUAL'],
]

/**
 * The order of the checks matters: plain literals first, then the stored form, variables,
 * expressions and finally typed literals such as {type: "FLOAT", value: 3}.
 */
export function variableDataToDocument(
  value: unknown,
  expectedType: Type | undefined,
  path: string,
  errors: string[],
  lookup: DocumentLookup,
): EngineVariableData | undefined {
  if (!isProvided(value)) {
    errors.push(`${path}: a value (a literal, {type: "VARIABLE_ALIAS", id} or an EXPRESSION)`)
    return
  }
  if (typeof value === 'boolean') return parseLiteral('BOOLEAN', value, expectedType, path, errors)
  if (typeof value === 'number') return parseLiteral('FLOAT', value, expectedType, path, errors)
  // A bare string is a colour only where a colour is expected. Elsewhere "#FF0000" stays a
  // `STRING`.
  if (typeof value === 'string')
    return parseLiteral(expectedType === 'COLOR' ? 'COLOR' : 'STRING', value, expectedType, path, errors)
  if (!isInputRecord(value)) {
    errors.push(`${path}: a literal or an object`)
    return
  }
  // `dataType` occurs only in the stored form, which is handed to `lookup` as a whole. Callers'
  // objects use `type` instead.
  if ('dataType' in value)
    return lookup.record('VariableData', value, path, errors) as EngineVariableData | undefined
  const type = toUpperCaseText(value.type)
  if (type === 'VARIABLE_ALIAS' || type === 'ALIAS' || ('alias' in value && !type))
    return parseVariableAlias(value, expectedType, path, errors, lookup)
  // An expression may be wrapped in {type: "EXPRESSION", value} or given directly; both lead to
  // the same reader.
  const inner = type === 'EXPRESSION' && isInputRecord(value.value) ? value.value : value
  if ('expressionFunction' in inner) return parseExpressionInput(inner, expectedType, path, errors, lookup)
  if (type && 'value' in value) return parseLiteral(type, value.value, expectedType, path, errors)
  errors.push(
    `${path}: a literal, {type: "VARIABLE_ALIAS", id}, {type: BOOLEAN | FLOAT | STRING | COLOR, value} or {type: "EXPRESSION", value: {expressionFunction, expressionArguments}}`,
  )
}

function parseVariableAlias(
  input: InputRecord,
  expectedType: Type | undefined,
  path: string,
  errors: string[],
  lookup: DocumentLookup,
): EngineVariableData | undefined {
  // The id may be in `value.id`, `id` or `alias`, in this order.
  const ref = isInputRecord(input.value) ? input.value.id : (input.id ?? input.alias)
  const variable = isProvided(ref) ? lookup.variable(normalizeLayerId(ref)) : null
  if (!variable) {
    errors.push(`${path}: no variable ${toJsonText(ref)} (get_variable_defs lists them)`)
    return
  }
  const { id, name, resolvedType } = variable
  // Types have to match exactly; a number variable isn't converted where a string is needed.
  if (expectedType && resolvedType !== expectedType) {
    errors.push(`${path}: ${name} is ${resolvedType}, a ${expectedType} is needed here`)
    return
  }
  // The reference is made from the id of the variable that was found, not from the caller's text.
  // The resolved type is stored with it, so an enclosing expression can work out its own type
  // without another lookup.
  return { value: { alias: variableReference(id) }, dataType: 'ALIAS', resolvedDataType: resolvedType }
}

function parseExpressionInput(
  input: InputRecord,
  expectedType: Type | undefined,
  path: string,
  errors: string[],
  lookup: DocumentLookup,
): EngineVariableData | undefined {
  const name = toUpperCaseText(input.expressionFunction)
  const list = input.expressionArguments
  if (!EXPRESSION_FUNCTIONS.includes(name)) {
    const names = EXPRESSION_FUNCTIONS.join(', ')
    errors.push(`${path}.expressionFunction: ${toJsonText(input.expressionFunction)} is not one of ${names}`)
    return
  }
  if (!Array.isArray(list) || list.length === 0) {
    errors.push(`${path}.expressionArguments: a list of values`)
    return
  }
  const wanted = TAKES_BOOLEANS.includes(name) ? 'BOOLEAN' : undefined
  // Reads all arguments even if one fails, so that each error is reported with its own path, such
  // as `expressionArguments[1]`.
  const read = list.map((each, i) =>
    variableDataToDocument(each, wanted, `${path}.expressionArguments[${i}]`, errors, lookup),
  )
  // Has to run before the failed arguments are removed, because the type of a `TERNARY` depends on
  // the position of its arguments.
  const resolvedDataType = expressionResultType(name, read, expectedType)
  if (expectedType && resolvedDataType !== expectedType) {
    errors.push(`${path}: the expression gives a ${resolvedDataType}, a ${expectedType} is needed here`)
    return
  }
  const expressionArguments = read.filter((each) => each !== undefined)
  return {
    value: { expressionValue: { expressionFunction: name as ExpressionFunction, expressionArguments } },
    dataType: 'EXPRESSION',
    resolvedDataType,
  }
}

/**
 * Works out the type from the function and its arguments. Outside the named cases, one string is
 * enough to make the result a string: 2 and "px" give `STRING`, 2 and 3 give `FLOAT`.
 */
function expressionResultType(
  functionName: string,
  argumentData: readonly (EngineVariableData | undefined)[],
  expected?: Type,
): Type {
  if (BOOL_FUNCTIONS.includes(functionName)) return 'BOOLEAN'
  if (functionName === 'STRINGIFY') return 'STRING'
  // The second argument is the value for a true condition and decides the type. If it couldn't be
  // read, the expected type is assumed, which avoids a second error about the same problem.
  if (functionName === 'TERNARY') return argumentData[1]?.resolvedDataType ?? expected ?? 'FLOAT'
  return argumentData.some((each) => each?.resolvedDataType === 'STRING') ? 'STRING' : 'FLOAT'
}

/**
 * For each type, the wording for the error message and a reader that gives null for an unsuitable
 * value. Nothing is converted: "3" isn't a `FLOAT`, and neither are NaN and Infinity.
 */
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

function parseLiteral(
  type: string,
  value: unknown,
  expectedType: Type | undefined,
  path: string,
  errors: string[],
): EngineVariableData | undefined {
  if (!Object.hasOwn(LITERALS, type)) {
    errors.push(`${path}: type ${type} is not BOOLEAN, FLOAT, STRING, COLOR, VARIABLE_ALIAS or EXPRESSION`)
    return
  }
  // Checked before the value is read, so a literal of the wrong type gets one error that names the
  // type needed.
  if (expectedType && expectedType !== type) {
    errors.push(`${path}: a ${expectedType} value (got ${type} ${toJsonText(value)})`)
    return
  }
  const dataType = type as LiteralType
  const [wanted, read] = LITERALS[dataType]
  const stored = read(value)
  // The readers wrap what they read in an object, so false, 0 and an empty string pass this check
  // as well.
  if (stored) return { value: stored, dataType, resolvedDataType: dataType }
  errors.push(`${path}: ${wanted}`)
}

/**
 * The reverse of `variableDataToDocument`. A literal without a stored value gets a neutral one:
 * false, 0 or an empty string.
 */
export function variableDataFromDocument(data: EngineVariableData | undefined): unknown {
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
      return { type: 'VARIABLE_ALIAS', id: variableReferenceText(value.alias) }
    case 'EXPRESSION': {
      const { expressionFunction, expressionArguments = [] } = value.expressionValue ?? {}
      // Arguments are converted by the same function, so nested expressions are unfolded
      // completely. `resolvedType` is only information for the reader: on the way back the type is
      // worked out again.
      return {
        type,
        resolvedType: data.resolvedDataType,
        value: { expressionFunction, expressionArguments: expressionArguments.map(variableDataFromDocument) },
      }
    }
    default:
      // Other kinds of data are returned in their stored form. They still have `dataType`, so
      // `variableDataToDocument` recognizes them when they are written back.
      return data
  }
}
