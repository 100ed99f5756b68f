import { t } from '../../i18n/index.ts'
import type { EngineVariableData, GuidText } from '../../schema/index.ts'

/** Splits the text of a condition, such as "count > 3 and flag", into tokens. */

export interface ExpressionVariable {
  id: GuidText
  /** The variable's full name. It includes the names of its groups, separated by "/". */
  name: string
  type: string
  collectionId: string
  modes: readonly { id: string; name: string }[]
}

export type Operator = '||' | '&&' | Symbol
type Symbol = '==' | '!=' | '<=' | '>=' | '<' | '>' | '+' | '-' | '*' | '/' | '!'

export type ExpressionToken = { at: number } & (
  | { kind: '(' | ')' }
  | { kind: 'str'; value: string }
  | { kind: 'num'; value: number }
  | { kind: 'bool'; value: boolean }
  | { kind: 'var'; id: GuidText; mode?: string }
  /** A value of a stored condition, which is used unchanged instead of being parsed from its text. */
  | { kind: 'data'; data: EngineVariableData }
  | { kind: 'op'; value: Operator }
)

export interface ExpressionError {
  error: string
  at: number
}

/** Longer operators come first, so that "<=" isn't read as "<". */
const OPS: readonly Symbol[] = ['==', '!=', '<=', '>=', '<', '>', '+', '-', '*', '/', '!']
const WORDS: Readonly<Record<string, Operator>> = { and: '&&', or: '||' }

const isWordCharacter = (character: string | undefined) =>
  character !== undefined && /[\p{L}\p{N}_]/u.test(character)
const sortByNameLength = <Named extends { name: string }>(all: readonly Named[]): Named[] =>
  all.filter(({ name }) => name).sort((a, b) => b.name.length - a.name.length)

export function tokenize(
  text: string,
  variables: readonly ExpressionVariable[],
): ExpressionToken[] | ExpressionError {
  const known = sortByNameLength(variables)
  const tokens: ExpressionToken[] = []
  let at = 0
  while (at < text.length) {
    const start = at
    const character = text[at]!
    const rest = text.slice(at)
    if (/\s/.test(character)) {
      at++
      continue
    }
    if (character === '(' || character === ')') {
      tokens.push({ kind: character, at: at++ })
      continue
    }
    if (character === '"' || character === "'") {
      const end = text.indexOf(character, at + 1)
      if (end < 0) return { error: t("A string isn't closed"), at }
      tokens.push({ kind: 'str', value: text.slice(at + 1, end), at })
      at = end + 1
      continue
    }
    const number = /^(?:\d+(?:\.\d+)?|\.\d+)/.exec(rest)?.[0]
    if (number) {
      tokens.push({ kind: 'num', value: Number(number), at })
      at += number.length
      continue
    }
    const variable = known.find(
      ({ name }) =>
        rest.startsWith(name) && !(isWordCharacter(rest[name.length]) && isWordCharacter(name.at(-1))),
    )
    if (variable) {
      at += variable.name.length
      if (text[at] !== ':' || variable.modes.length === 0) {
        tokens.push({ kind: 'var', id: variable.id, at: start })
        continue
      }
      const mode = sortByNameLength(variable.modes).find(({ name }) => text.startsWith(name, at + 1))
      if (!mode) return { error: t('“{name}” has no such mode', { name: variable.name }), at: at + 1 }
      tokens.push({ kind: 'var', id: variable.id, mode: mode.id, at: start })
      at += 1 + mode.name.length
      continue
    }
    const word = /^[\p{L}_][\p{L}\p{N}_]*/u.exec(rest)?.[0]
    if (word) {
      const operator = WORDS[word.toLowerCase()]
      if (word === 'true' || word === 'false') tokens.push({ kind: 'bool', value: word === 'true', at })
      else if (operator) tokens.push({ kind: 'op', value: operator, at })
      else return { error: t('No variable named “{name}”', { name: word }), at }
      at += word.length
      continue
    }
    const operator = OPS.find((each) => rest.startsWith(each))
    if (!operator) return { error: t('Unexpected “{text}”', { text: character }), at }
    tokens.push({ kind: 'op', value: operator, at })
    at += operator.length
  }
  return tokens
}
