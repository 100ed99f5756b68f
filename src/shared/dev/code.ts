/*
 * Picks the generator for a language, converts the units of its lines and joins the resulting
 * sections into text. `codeSections` returns structured lines, and `sectionsText` turns these into
 * one string, with a CSS rule around each section that has a selector. Units are converted per
 * line before any joining, so the formatting functions expect finished code.
 */
import { generateAndroidXml } from './android-xml.ts'
import { generateComposeCode } from './compose.ts'
import { cssComment, generateCssCode } from './css.ts'
import type { CodeLanguage, CodeSection, InspectInput } from './inspection.ts'
import { generateSwiftUICode } from './swiftui.ts'
import { generateUIKitCode } from './uikit.ts'
import {
  convertComposeLineUnits,
  convertCssLineUnits,
  convertSwiftUILineUnits,
  DEFAULT_UNITS,
  type UnitSettings,
} from './units.ts'

interface Writer {
  write: (input: InspectInput) => CodeSection[]
  /**
   * If this is missing, the chosen units have no effect on the language's code.
   */
  convert?: (code: string, units: UnitSettings) => string
}
const WRITERS: Readonly<Record<CodeLanguage, Writer>> = {
  css: { write: generateCssCode, convert: convertCssLineUnits },
  swiftui: { write: generateSwiftUICode, convert: convertSwiftUILineUnits },
  uikit: { write: generateUIKitCode },
  compose: { write: generateComposeCode, convert: convertComposeLineUnits },
  xml: { write: generateAndroidXml },
}

/**
 * Returns the code for a layer in the chosen language and units. The code panel, plugins, agents and "Copy as code" all
 * use this.
 */
export function codeSections(
  input: InspectInput,
  language: CodeLanguage,
  units: UnitSettings = DEFAULT_UNITS,
): CodeSection[] {
  // A language that isn't in the table at run time falls back to CSS. The own-key check also
  // covers inherited names such as "constructor".
  const { write, convert } = Object.hasOwn(WRITERS, language) ? WRITERS[language] : WRITERS.css
  const sections = write(input)
  if (!convert) return sections
  // Copies sections and lines instead of changing what the writer returned.
  return sections.map((section) => ({
    ...section,
    lines: section.lines.map((line) => ({ ...line, code: convert(line.code, units) })),
  }))
}

/**
 * Empty lines get no indentation, which avoids trailing spaces.
 */
export const formatSection = ({ lines }: CodeSection): string =>
  lines.map(({ code, indent }) => '  '.repeat(code ? indent : 0) + code).join('\n')
/** Returns the text that "Copy as code" puts on the clipboard. */
export const sectionsText = (sections: readonly CodeSection[]): string =>
  sections.map((section) => (section.selector ? ruleText(section) : formatSection(section))).join('\n\n')

const ruleText = ({ selector, name, lines, language }: CodeSection): string => {
  // Moves the lines one level deeper to fit between the braces, so indent 0 becomes two spaces.
  const indented = lines.map((line) => ({ ...line, indent: line.indent + 1 }))
  return `${cssComment(name)}\n${selector} {\n${formatSection({ name, language, lines: indented })}\n}`
}

/**
 * Omitted units are passed on as undefined, which makes `codeSections` use its default.
 */
export const layerCss = (input: InspectInput, units?: UnitSettings): string =>
  sectionsText(codeSections(input, 'css', units))
