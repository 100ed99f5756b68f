import { isText } from '../document/layer-kinds.ts'
import type { EngineNodeChange } from '../schema/index.ts'
import { rotationAndMirror } from './box.ts'
import { toCamelCase, variableCodeName } from './code-variables.ts'
import type { CodeHint, CodeLine, InspectInput } from './inspection.ts'

export interface Constant {
  name: string
  type: string
  value: string
}

/** Reserved words of Swift and Kotlin, which can't be used as names. */
const KEYWORDS = new Set(
  'as break class continue default do else enum extension false for fun func if import in init is let nil null object operator private protocol public return self static struct super switch this throw true try typealias typeof val var when where while'.split(
    ' ',
  ),
)

/**
 * Collects the variables that occur in a layer's code. Variables for which developers have set a name are written with
 * this name. The others are defined as constants.
 */
export class VariableBindings {
  readonly constants: Constant[] = []

  constructor(
    private readonly input: Pick<InspectInput, 'variables'>,
    private readonly platform: 'iOS' | 'ANDROID',
  ) {}

  variableOrLiteral(propertyKey: string, type: string, literal: string): string {
    const variable = this.input.variables[propertyKey]
    if (!variable) return literal
    const syntax = variableCodeName(variable, this.platform)
    if (syntax) return syntax
    const name = constantName(variable.name)
    if (!this.constants.some((constant) => constant.name === name))
      this.constants.push({ name, type, value: literal })
    return `${this.platform === 'iOS' ? 'Constants' : 'Variables'}.${name}`
  }
}

function constantName(name: string): string {
  const plain = toCamelCase(name) || 'unnamed'
  return /^\p{N}/u.test(plain) || KEYWORDS.has(plain) ? `_${plain}` : plain
}

const ESCAPES: Partial<Record<string, string>> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' }

export const toSwiftString = (text: string): string =>
  `"${text.replace(/["\\]/g, '\\$&').replace(/\p{Cc}|[\u2028\u2029]/gu, (sign) => ESCAPES[sign] ?? `\\u{${sign.charCodeAt(0).toString(16)}}`)}"`

export const toKotlinString = (text: string): string =>
  `"${text.replace(/["\\$]/g, '\\$&').replace(/\p{Cc}|[\u2028\u2029]/gu, (sign) => ESCAPES[sign] ?? `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`)}"`

/** Converts a name to a valid name for an Android resource. */
export const toAndroidResourceName = (name: string): string => {
  const plain = name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '_')
    .replace(/^_+|_+$/g, '')
  return /^[a-z]/.test(plain) ? plain : plain ? `layer_${plain}` : 'layer'
}

/** Returns the rotation as the Design panel shows it, in degrees counter-clockwise. */
export const counterClockwiseRotation = (node: EngineNodeChange): number =>
  -rotationAndMirror(node).rotate || 0

export const textCharactersOf = ({ type, textData }: EngineNodeChange): string =>
  isText(type) ? (textData?.characters ?? '') : ''

/** Hint for a line with the file name of an exported image. */
export const EXPORTED_IMAGE_HINT: CodeHint = { id: 'exported_drawing' }

export const indentLines = (lines: readonly CodeLine[], by = 1): CodeLine[] =>
  lines.map((line) => ({ ...line, indent: line.indent + by }))

export const codeLine = (code: string, indent = 0, hint?: CodeHint): CodeLine => ({
  code,
  indent,
  ...(hint && { hint }),
})
