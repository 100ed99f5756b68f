import type { CodeSyntaxPlatform } from '../schema/index.ts'
import type { BoundVariable, CodeSection, InspectInput, VariableWriter } from './inspection.ts'

/** What the developers call a variable; a line of code holds no line breaks. */
export const syntaxOf = (
  { codeSyntax }: Pick<BoundVariable, 'codeSyntax'>,
  platform: CodeSyntaxPlatform,
): string | undefined => codeSyntax[platform]?.replace(/\s+/g, ' ').trim() || undefined

/** The literal stands in for a page that lacks the variable. */
export const cssVariables =
  ({ variables }: Pick<InspectInput, 'variables'>): VariableWriter =>
  (target, literal) => {
    const variable = variables[target]
    if (!variable) return literal
    return syntaxOf(variable, 'WEB') ?? `var(${cssVariableName(variable.name)}, ${literal})`
  }

/** "Colors/Primary 500" is --Colors-Primary-500; names with other signs are cut into words. */
export function cssVariableName(name: string): string {
  const joined = cleanName(name).replace(/[\s/]+/g, '-')
  if (/^[\w-]+$/.test(joined)) return `--${joined}`
  const text = camelCase(name)
    .replace(/[A-Z]|\d+/g, (part) => `-${part}`)
    .toLowerCase()
    .replace(/^[^a-z\d-]+/, '')
  return `--${text || 'unnamed'}`
}

const cleanName = (name: string) => name.replace(/[\p{C}]+/gu, '').trim()

/** "Colors/Primary 500" is colorsPrimary500. */
export const camelCase = (name: string): string =>
  (name.match(/[\p{L}\p{M}]+|\p{N}+/gu) ?? [])
    .flatMap((part) => part.replace(/(\p{Ll})(?=\p{Lu})/gu, '$1 ').split(' '))
    .map((word, i) => (i ? word[0].toUpperCase() + word.slice(1).toLowerCase() : word.toLowerCase()))
    .join('')

const VARIABLES: Partial<Record<CodeSection['language'], RegExp>> = {
  css: /(?<=var\()--[\w\-\u0080-\uffff]+/g,
  swift: /\bConstants\.[\p{L}_][\p{L}\p{N}_]*/gu,
  kotlin: /\bVariables\.[\p{L}_][\p{L}\p{N}_]*/gu,
}

export interface CodePart {
  text: string
  variable?: true
}
/** A line cut where it names variables. */
export function variableParts(code: string, language: CodeSection['language']): CodePart[] {
  const parts: CodePart[] = []
  let end = 0
  for (const { 0: text, index } of VARIABLES[language] ? code.matchAll(VARIABLES[language]) : []) {
    if (index > end) parts.push({ text: code.slice(end, index) })
    parts.push({ text, variable: true })
    end = index + text.length
  }
  if (end < code.length || !parts.length) parts.push({ text: code.slice(end) })
  return parts
}
