import type { Expression, VariableData } from '../schema/index.ts'
import { idText, type Literal, parseVariableData } from './values.ts'

/**
 * Provides the values of the variables and properties in an expression. They depend on the layer that uses the
 * expression, or on the state of a running prototype.
 */
export interface ExpressionScope {
  variable(id: string, mode?: string): Literal | null
  /** Returns the id of a library variable's copy in the document. `key` is the variable's key in the library. */
  copyOf?(key: string): string | null
  /** Returns the value of a component property in the instance that contains the layer. */
  property?(id: string): unknown
}

/** How deeply expressions can be nested. Deeper ones count as invalid. */
export const MAX_EXPRESSION_DEPTH = 64
/**
 * The maximum length of a computed text. A prototype that repeatedly joins a text to itself would otherwise fill the
 * memory.
 */
const MAX_TEXT_LENGTH = 100_000

/** Computes a value. Returns null if it is invalid or unavailable, and never throws an error. */
export function evaluateExpression(
  data: VariableData | undefined,
  scope: ExpressionScope,
  depth = 0,
): unknown {
  if (!data?.value || depth > MAX_EXPRESSION_DEPTH) return null
  const { alias, expressionValue, propRefValue, fontStyleValue, textDataValue, symbolIdValue } = data.value
  if (expressionValue) return applyFunction(expressionValue, scope, depth)
  if (propRefValue) return scope.property?.(idText(propRefValue.defId) ?? '') ?? null
  if (alias) return scope.variable(variableIdOf(alias, scope) ?? '')
  if (fontStyleValue)
    return evaluateExpression(fontStyleValue.asString ?? fontStyleValue.asFloat, scope, depth + 1)
  if (textDataValue) return textDataValue.characters ?? ''
  if (symbolIdValue) return idText(symbolIdValue.guid)
  const value = parseVariableData(data)
  return value?.kind === 'literal' ? value.value : null
}

const variableIdOf = (
  alias: { guid?: unknown; assetRef?: { key?: string } },
  at: ExpressionScope,
): string | null =>
  idText(alias.guid) ?? (alias.assetRef?.key ? (at.copyOf?.(alias.assetRef.key) ?? null) : null)

/** Whether a value counts as true, for example in a condition or for a layer's visibility. */
export function isTruthy(value: unknown): boolean {
  return value !== null && value !== undefined && value !== 0 && value !== '' && value !== false
}

const TOLERANCE = 1e-6

function applyFunction(
  { expressionFunction, expressionArguments = [] }: Expression,
  scope: ExpressionScope,
  depth: number,
): unknown {
  const value = (i: number) => evaluateExpression(expressionArguments[i], scope, depth + 1)
  const numbers = (fn: (a: number, b: number) => number) => applyToNumbers(value(0), value(1), fn)
  const order = (fn: (sign: number) => boolean) => {
    const [a, b] = [value(0), value(1)]
    if (typeof a === 'number' && typeof b === 'number') return fn(Math.sign(a - b))
    if (typeof a === 'string' && typeof b === 'string') return fn(a < b ? -1 : a > b ? 1 : 0)
    return null
  }
  switch (expressionFunction) {
    case 'IS_TRUTHY':
      return isTruthy(value(0))
    case 'NOT':
      return !isTruthy(value(0))
    case 'AND':
      return expressionArguments.every((_, i) => isTruthy(value(i)))
    case 'OR':
      return expressionArguments.some((_, i) => isTruthy(value(i)))
    case 'NEGATE': {
      const number = value(0)
      return typeof number === 'number' ? -number : null
    }
    case 'ADD': {
      const [a, b] = [value(0), value(1)]
      if (a === null || b === null) return null
      return typeof a === 'string' || typeof b === 'string'
        ? joinTexts([a, b])
        : applyToNumbers(a, b, (x, y) => x + y)
    }
    case 'SUBTRACT':
      return numbers((a, b) => a - b)
    case 'MULTIPLY':
      return numbers((a, b) => a * b)
    case 'DIVIDE':
      return numbers((a, b) => a / b)
    case 'EQUAL':
      return areEqualWithinTolerance(value(0), value(1))
    case 'NOT_EQUAL':
      return !areEqualWithinTolerance(value(0), value(1))
    case 'LESS':
      return order((sign) => sign < 0)
    case 'LESS_OR_EQUAL':
      return order((sign) => sign <= 0)
    case 'GREATER':
      return order((sign) => sign > 0)
    case 'GREATER_OR_EQUAL':
      return order((sign) => sign >= 0)
    case 'STRINGIFY':
      return joinTexts(expressionArguments.map((_, i) => value(i)))
    case 'TERNARY':
      return isTruthy(value(0)) ? value(1) : value(2)
    case 'VAR_MODE_LOOKUP': {
      const alias = expressionArguments[0]?.value?.alias
      const id = alias && variableIdOf(alias, scope)
      const mode = value(1)
      return id && typeof mode === 'string' ? scope.variable(id, mode) : null
    }
  }
  return null
}

function applyToNumbers(a: unknown, b: unknown, fn: (a: number, b: number) => number): number | null {
  if (typeof a !== 'number' || typeof b !== 'number') return null
  const result = fn(a, b)
  return Number.isFinite(result) ? result : null
}

function joinTexts(values: readonly unknown[]): string | null {
  const texts = values.map(valueToText)
  return texts.reduce((sum, { length }) => sum + length, 0) > MAX_TEXT_LENGTH ? null : texts.join('')
}

/** Converts a value to text. Numbers are rounded to two decimals. */
export function valueToText(value: unknown): string {
  if (typeof value === 'number') return String(Math.round(value * 100) / 100)
  return typeof value === 'string' || typeof value === 'boolean' ? String(value) : ''
}

function areEqualWithinTolerance(a: unknown, b: unknown): boolean {
  if (typeof a === 'number' && typeof b === 'number') return Math.abs(a - b) <= TOLERANCE
  if (typeof a !== typeof b) return false
  if (typeof a !== 'object' || !a || !b) return a === b
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  return Object.keys({ ...left, ...right }).every((key) => areEqualWithinTolerance(left[key], right[key]))
}
