import { t } from '../../i18n/index.ts'
import type { EngineVariableData, ExpressionFunction } from '../../schema/index.ts'
import { MAX_EXPRESSION_DEPTH } from '../../variables/expressions.ts'
import { BINARY_OPERATORS, HIGHEST_BINARY_PRECEDENCE } from './operators.ts'
import { type ExpressionError, type ExpressionToken, type ExpressionVariable, tokenize } from './tokens.ts'

export type ParsedExpression = { ok: true; data: EngineVariableData } | ({ ok: false } & ExpressionError)

class ExpressionSyntaxError extends Error {
  constructor(
    message: string,
    readonly at: number,
  ) {
    super(message)
  }
}

const functionCall = (fn: ExpressionFunction, ...args: EngineVariableData[]): EngineVariableData => ({
  value: { expressionValue: { expressionFunction: fn, expressionArguments: args } },
  dataType: 'EXPRESSION',
})
const numberData = (floatValue: number): EngineVariableData => ({ value: { floatValue }, dataType: 'FLOAT' })

/** Whether an expression is nested deeper than the prototype's player can evaluate. */
const isTooDeep = ({ value }: EngineVariableData, depth = 0): boolean =>
  depth > MAX_EXPRESSION_DEPTH ||
  !!value?.expressionValue?.expressionArguments?.some((argument) => isTooDeep(argument, depth + 1))

export function parseExpression(text: string, variables: readonly ExpressionVariable[]): ParsedExpression {
  const tokens = tokenize(text, variables)
  return 'error' in tokens ? { ok: false, ...tokens } : parseTokens(tokens, text.length)
}

/**
 * Parses the tokens of a condition. `endPosition` is the position that is reported for an error at the end of the text.
 */
export function parseTokens(tokens: readonly ExpressionToken[], endPosition: number): ParsedExpression {
  let next = 0
  let depth = 0
  if (tokens.length === 0) return { ok: false, error: t('Type an expression'), at: 0 }

  const binary = (level: number): EngineVariableData => {
    if (level > HIGHEST_BINARY_PRECEDENCE) return prefix()
    let left = binary(level + 1)
    for (;;) {
      const token = tokens[next]
      const rule = token?.kind === 'op' ? BINARY_OPERATORS[token.value] : undefined
      if (rule?.level !== level) return left
      next++
      const right = binary(level + 1)
      const before = left.value?.expressionValue
      const joins = (rule.fn === 'AND' || rule.fn === 'OR') && before?.expressionFunction === rule.fn
      left = joins
        ? functionCall(rule.fn, ...(before.expressionArguments ?? []), right)
        : functionCall(rule.fn, left, right)
    }
  }

  const prefix = (): EngineVariableData => {
    const token = tokens[next]
    if (token?.kind !== 'op' || (token.value !== '!' && token.value !== '-')) return primary()
    next++
    const operand = nested(prefix, token.at)
    if (token.value === '!') return functionCall('NOT', operand)
    const number = operand.dataType === 'FLOAT' ? operand.value?.floatValue : undefined
    return number === undefined ? functionCall('NEGATE', operand) : numberData(-number)
  }

  const nested = (read: () => EngineVariableData, at: number) => {
    if (++depth > MAX_EXPRESSION_DEPTH)
      throw new ExpressionSyntaxError(t('The expression is nested too deeply'), at)
    const inner = read()
    depth--
    return inner
  }

  const primary = (): EngineVariableData => {
    const token = tokens[next++]
    if (!token) throw new ExpressionSyntaxError(t("The expression isn't finished"), endPosition)
    switch (token.kind) {
      case 'num':
        return numberData(token.value)
      case 'str':
        return { value: { textValue: token.value }, dataType: 'STRING' }
      case 'bool':
        return { value: { boolValue: token.value }, dataType: 'BOOLEAN' }
      case 'data':
        return token.data
      case 'var': {
        const alias: EngineVariableData = { value: { alias: { guid: token.id } }, dataType: 'ALIAS' }
        if (!token.mode) return alias
        return functionCall('VAR_MODE_LOOKUP', alias, {
          value: { textValue: token.mode },
          dataType: 'STRING',
        })
      }
      case '(': {
        const inner = nested(() => binary(1), token.at)
        if (tokens[next]?.kind !== ')') throw new ExpressionSyntaxError(t("A “(” isn't closed"), token.at)
        next++
        return inner
      }
      default: {
        const text = token.kind === 'op' ? (BINARY_OPERATORS[token.value]?.text ?? token.value) : token.kind
        throw new ExpressionSyntaxError(t('Unexpected “{text}”', { text }), token.at)
      }
    }
  }

  try {
    const data = binary(1)
    const left = tokens[next]
    if (left) throw new ExpressionSyntaxError(t('Unexpected text after the expression'), left.at)
    if (isTooDeep(data)) throw new ExpressionSyntaxError(t('The expression is nested too deeply'), 0)
    return { ok: true, data }
  } catch (error) {
    if (!(error instanceof ExpressionSyntaxError)) throw error
    return { ok: false, error: error.message, at: error.at }
  }
}
