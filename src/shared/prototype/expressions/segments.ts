import type { EngineVariableData, GuidText } from '../../schema/index.ts'
import { findOperator, PREFIX_PRECEDENCE } from './operators.ts'
import { type ParsedExpression, parseTokens } from './parse.ts'
import { type ExpressionToken, type ExpressionVariable, tokenize } from './tokens.ts'

/**
 * A segment of a condition, as the editor shows it. Segments of a stored condition keep their original `data`. Parsing
 * their text instead could find another variable of the same name, or lose digits of a rounded number.
 */
export interface ExpressionSegment {
  kind: 'var' | 'op' | 'text'
  text: string
  id?: GuidText
  data?: EngineVariableData
}

type NameOf = (id: string) => string | null
const MISSING_NAME = '?'

interface FormattedSegment extends ExpressionSegment {
  /** Whether the text has a space on each side. */
  spaced?: boolean
}

const inParentheses = (pieces: FormattedSegment[]): FormattedSegment[] => [
  { kind: 'op', text: '(' },
  ...pieces,
  { kind: 'op', text: ')' },
]

/** Formats a number so that it can be parsed again: without an exponent and with at most six decimals. */
const numberText = (value: number): string => {
  const rounded = Math.round(value * 1e6) / 1e6 + 0
  const text = String(rounded)
  return text.includes('e')
    ? rounded.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 6 })
    : text
}

function formatSegments(
  data: EngineVariableData | undefined,
  outerPrecedence: number,
  variableNameOf: NameOf,
  modeNameOf: NameOf,
): FormattedSegment[] {
  if (!data) return []
  const { value = {}, dataType } = data
  const literal = (text: string): FormattedSegment[] => [{ kind: 'text', text, data }]
  if (dataType === 'BOOLEAN' || typeof value.boolValue === 'boolean')
    return literal(String(!!value.boolValue))
  if (dataType === 'FLOAT' || typeof value.floatValue === 'number')
    return literal(numberText(value.floatValue ?? 0))
  if (dataType === 'STRING' || typeof value.textValue === 'string') {
    const text = value.textValue ?? ''
    return literal(text.includes('"') ? `'${text}'` : `"${text}"`)
  }
  const variable = (of: EngineVariableData | undefined) => {
    const id = of?.value?.alias?.guid
    return { id, name: (id && variableNameOf(id)) ?? MISSING_NAME }
  }
  if (value.alias) {
    const { id, name } = variable(data)
    return [{ kind: 'var', text: name, id, data }]
  }
  const { expressionFunction: fn, expressionArguments: args = [] } = value.expressionValue ?? {}
  if (!fn) return []
  const [first, second] = args
  if (fn === 'NOT' || fn === 'NEGATE')
    return [
      { kind: 'op', text: fn === 'NOT' ? '!' : '-' },
      ...formatSegments(first, PREFIX_PRECEDENCE, variableNameOf, modeNameOf),
    ]
  if (fn === 'VAR_MODE_LOOKUP') {
    const { id, name } = variable(first)
    return [
      {
        kind: 'var',
        text: `${name}:${modeNameOf(second?.value?.textValue ?? '') ?? MISSING_NAME}`,
        id,
        data,
      },
    ]
  }
  const rule = findOperator(fn)
  if (!rule) return literal(fn.toLowerCase())
  const pieces = args.flatMap((arg, i): FormattedSegment[] => [
    ...(i > 0 ? [{ kind: 'op' as const, text: rule.text, spaced: true }] : []),
    ...formatSegments(arg, i > 0 ? rule.level + 0.5 : rule.level, variableNameOf, modeNameOf),
  ])
  return rule.level < outerPrecedence ? inParentheses(pieces) : pieces
}

export const expressionToSegments = (
  data: EngineVariableData | undefined,
  variables: readonly ExpressionVariable[],
): ExpressionSegment[] => {
  const names = new Map(variables.map(({ id, name }) => [id, name]))
  const modes = new Map(variables.flatMap((each) => each.modes.map(({ id, name }) => [id, name] as const)))
  const pieces = formatSegments(
    data,
    0,
    (id) => names.get(id) ?? null,
    (id) => modes.get(id) ?? null,
  )
  return pieces.map(({ spaced: _, ...piece }) => piece)
}

export const formatExpression = (
  data: EngineVariableData | undefined,
  variableNameOf: NameOf,
  modeNameOf: NameOf = () => null,
): string =>
  formatSegments(data, 0, variableNameOf, modeNameOf)
    .map(({ text, spaced }) => (spaced ? ` ${text} ` : text))
    .join('')

/** Parses a condition from segments, which may come from a stored condition, from a list or from the keyboard. */
export function parseSegments(
  segments: readonly ExpressionSegment[],
  variables: readonly ExpressionVariable[],
): ParsedExpression {
  const tokens: ExpressionToken[] = []
  let at = 0
  for (let i = 0; i < segments.length; ) {
    const { data, id, text } = segments[i]!
    if (data) {
      tokens.push({ kind: 'data', data, at })
      at += text.length + 1
      i++
      continue
    }
    // Names of variables may contain spaces, so typed words are joined before they are parsed. A variable chosen from a
    // list is identified by its id, as another one may have the same name.
    let end = i + 1
    while (!id && end < segments.length && !segments[end]!.data && !segments[end]!.id) end++
    const run = segments.slice(i, end).map((piece) => piece.text)
    const read = tokenize(run.join(' '), id ? variables.filter((each) => each.id === id) : variables)
    if ('error' in read) return { ok: false, error: read.error, at: at + read.at }
    for (const token of read) tokens.push({ ...token, at: at + token.at })
    at += run.join(' ').length + 1
    i = end
  }
  return parseTokens(tokens, Math.max(0, at - 1))
}
