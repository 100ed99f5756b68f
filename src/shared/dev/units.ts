import type { CodeLanguage } from './inspection.ts'
import { roundToDigits } from './numbers.ts'

/** The units that a developer chose for lengths in code. */
export interface UnitSettings {
  unit: Record<CodeLanguage, string>
  /**
   * The numbers by which lengths are divided: pixels per rem for CSS, and the density of the design for the other
   * languages.
   */
  scale: Record<CodeLanguage, number>
  /** Whether only properties of text are written in rem. */
  remOnText: boolean
}

const unit = (value: string) => ({ value, label: value })
/** The units that can be chosen for each language. "px" leaves lengths unchanged. */
export const UNITS_OF_LANGUAGE: Readonly<Record<CodeLanguage, readonly { value: string; label: string }[]>> =
  {
    css: [unit('px'), unit('rem')],
    swiftui: [unit('pt'), unit('px')],
    uikit: [unit('pt')],
    compose: [unit('dp'), unit('px')],
    xml: [unit('dp')],
  }
const LANGUAGES = Object.keys(UNITS_OF_LANGUAGE) as CodeLanguage[]
const DEFAULT_UNIT: UnitSettings['unit'] = { css: 'px', swiftui: 'pt', uikit: 'pt', compose: 'dp', xml: 'dp' }
const DEFAULT_SCALE: UnitSettings['scale'] = { css: 16, swiftui: 1, uikit: 1, compose: 1, xml: 1 }
export const DEFAULT_UNITS: UnitSettings = { unit: DEFAULT_UNIT, scale: DEFAULT_SCALE, remOnText: false }

/** Reads the stored settings. Invalid values are replaced by their defaults. */
export function parseUnitSettings(stored: string | null): UnitSettings {
  let found: unknown
  try {
    found = JSON.parse(stored ?? 'null')
  } catch {
    return DEFAULT_UNITS
  }
  if (!found || typeof found !== 'object') return DEFAULT_UNITS
  const { unit, scale, remOnText, rootFontSize } = found as Record<
    string,
    Record<string, unknown> | undefined
  >
  const settings = {
    unit: { ...DEFAULT_UNIT },
    scale: { ...DEFAULT_SCALE },
    remOnText: (remOnText as unknown) === true,
  }
  for (const language of LANGUAGES) {
    const chosen = UNITS_OF_LANGUAGE[language].find(({ value }) => value === unit?.[language])
    if (chosen) settings.unit[language] = chosen.value
    settings.scale[language] = parseScale(scale?.[language]) ?? settings.scale[language]
  }
  // Older versions stored the scale for CSS in a separate field.
  settings.scale.css = parseScale(rootFontSize) ?? settings.scale.css
  return settings
}

const parseScale = (value: unknown) => {
  const scale = typeof value === 'number' || typeof value === 'string' ? Number(value) : 0
  return scale > 0 && Number.isFinite(scale) ? scale : undefined
}

const REM_TEXT = new Set([
  'font-size',
  'line-height',
  'letter-spacing',
  'text-decoration-thickness',
  'text-underline-offset',
])
const REM = new Set([
  ...REM_TEXT,
  ...['width', 'min-width', 'max-width', 'height', 'min-height', 'max-height', 'left', 'top'],
  ...['padding', 'padding-top', 'padding-right', 'padding-bottom', 'padding-left', 'gap', 'border-radius'],
])

const divideLength = (value: string, by: number) => String(roundToDigits(Number(value) / by, 5))

/**
 * Converts the lengths in a line of CSS to the chosen unit. Names of variables stay unchanged, even if they contain
 * lengths.
 */
export function convertCssLineUnits(code: string, { unit, scale, remOnText }: UnitSettings): string {
  const property = /^\s*([a-z-]+):/.exec(code)?.[1] ?? ''
  if (unit.css !== 'rem' || !(remOnText ? REM_TEXT : REM).has(property)) return code
  return code.replace(
    /(?<![\w-])(-?\d*\.?\d+)px\b/g,
    (_, value: string) => `${divideLength(value, scale.css)}rem`,
  )
}

export const convertCssValue = (property: string, value: string, units: UnitSettings): string =>
  convertCssLineUnits(`${property}:${value}`, units).slice(property.length + 1)

const TEXT = String.raw`"(?:\\.|[^"\\])*"`
const NUMBER = String.raw`-?\d+(?:\.\d+)?`
const SWIFT_LENGTH = new RegExp(
  [
    TEXT,
    String.raw`(\b(?:width|height|minWidth|maxWidth|minHeight|maxHeight|spacing|horizontalSpacing|verticalSpacing|size|radius|cornerRadius|lineWidth|x|y|topLeadingRadius|topTrailingRadius|bottomLeadingRadius|bottomTrailingRadius):\s*|\bCGFloat = |\.(?:padding|cornerRadius|kerning|blur|lineSpacing)\((?:\.[a-z]+,\s*)?)(${NUMBER})(?![\w.])`,
  ].join('|'),
  'g',
)

/**
 * Converts the lengths in a line of SwiftUI code to the chosen scale. Texts in quotes stay unchanged, even if they
 * contain numbers.
 */
export function convertSwiftUILineUnits(
  code: string,
  { unit, scale }: UnitSettings,
  language: CodeLanguage = 'swiftui',
): string {
  if (unit[language] === 'px' || scale[language] === 1 || /UnitPoint|\.scaleEffect\(/.test(code)) return code
  return code.replace(SWIFT_LENGTH, (all, before?: string, value?: string) =>
    value === undefined ? all : before + divideLength(value, scale[language]),
  )
}

const COMPOSE_LENGTH = new RegExp(String.raw`${TEXT}|(${NUMBER})(\.[ds]p\b)`, 'g')

export function convertComposeLineUnits(
  code: string,
  { unit, scale }: UnitSettings,
  language: CodeLanguage = 'compose',
): string {
  if (unit[language] === 'px' || scale[language] === 1) return code
  return code.replace(COMPOSE_LENGTH, (all, value?: string, dp?: string) =>
    value === undefined ? all : divideLength(value, scale[language]) + dp,
  )
}
