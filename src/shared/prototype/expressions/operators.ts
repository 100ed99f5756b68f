import type { ExpressionFunction } from '../../schema/index.ts'
import type { Operator } from './tokens.ts'

interface OperatorRule {
  fn: ExpressionFunction
  /** Precedence of the operator. 1 binds most loosely. */
  level: number
  /** The operator as shown to users. */
  text: string
}

/** Operators with two operands, by their token. */
export const BINARY_OPERATORS: Readonly<Partial<Record<Operator, OperatorRule>>> = {
  '||': { fn: 'OR', level: 1, text: 'or' },
  '&&': { fn: 'AND', level: 2, text: 'and' },
  '==': { fn: 'EQUAL', level: 3, text: '==' },
  '!=': { fn: 'NOT_EQUAL', level: 3, text: '!=' },
  '<': { fn: 'LESS', level: 3, text: '<' },
  '<=': { fn: 'LESS_OR_EQUAL', level: 3, text: '<=' },
  '>': { fn: 'GREATER', level: 3, text: '>' },
  '>=': { fn: 'GREATER_OR_EQUAL', level: 3, text: '>=' },
  '+': { fn: 'ADD', level: 4, text: '+' },
  '-': { fn: 'SUBTRACT', level: 4, text: '-' },
  '*': { fn: 'MULTIPLY', level: 5, text: '*' },
  '/': { fn: 'DIVIDE', level: 5, text: '/' },
}

export const HIGHEST_BINARY_PRECEDENCE = 5
export const PREFIX_PRECEDENCE = 6

export const findOperator = (fn: ExpressionFunction): OperatorRule | undefined =>
  Object.values(BINARY_OPERATORS).find((rule) => rule.fn === fn)
