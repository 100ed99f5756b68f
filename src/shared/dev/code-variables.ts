import type { CodeSyntaxPlatform } from '../schema/index.ts'
import type { BoundVariable, CodeSection, InspectInput, VariableWriter } from './inspection.ts'

/**
 * Returns the name that developers have set for a variable in the code of a platform. Line breaks are replaced, because
 * the name is inserted into a line of code.
 */
export const variableCodeName = (
  { codeSyntax }: Pick<BoundVariable, 'codeSyntax'>,
  platform: CodeSyntaxPlatform,
): string | undefined => codeSyntax[platform]?.replace(/\s+/g, ' ').trim() || undefined

/**
 * Returns a function that writes the value of a CSS property. If a variable is bound to the property, the function
 * refers to the variable and adds the value as a fallback, for pages that don't define the variable.
 */
export const createCssVariableWriter =
  ({ variables }: Pick<InspectInput, 'variables'>): VariableWriter =>
  (target, literal) => {
    const variable = variables[target]
    if (!variable) return literal
    return variableCodeName(variable, 'WEB') ?? `var(${cssVariableName(variable.name)}, ${literal})`
  }

/**
 * Returns the CSS name of a variable: "--Colors-Primary-500" for "Colors/Primary 500". If the name contains other
 * special characters, it is converted to words in lower case.
 */
export function cssVariableName(name: string): string {
  const joined = cleanName(name).replace(/[\s/]+/g, '-')
  if (/^[\w-]+$/.test(joined)) return `--${joined}`
  const text = toCamelCase(name)
    .replace(/[A-Z]|\d+/g, (part) => `-${part}`)
    .toLowerCase()
    .replace(/^[^a-z\d-]+/, '')
  return `--${text || 'unnamed'}`
}

const cleanName = (name: string) => name.replace(/[\p{C}]+/gu, '').trim()

/** Converts a name to camel case: "Colors/Primary 500" becomes "colorsPrimary500". */
export const toCamelCase = (name: string): string =>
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
/** Splits a line of code so that the names of variables are separate parts. */
export function splitAtVariables(code: string, language: CodeSection['language']): CodePart[] {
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
