import type { CodeLanguage } from './inspection.ts'
import { rounded } from './numbers.ts'

/** The units in which a developer reads lengths. */
export interface UnitSettings {
  unit: Record<CodeLanguage, string>
  /** What lengths are divided by: pixels a rem, or the density that a design is drawn at. */
  scale: Record<CodeLanguage, number>
  /** Only what belongs to text is told in rem. */
  remOnText: boolean
}

const unit = (value: string) => ({ value, label: value })
/** "px" leaves lengths as they are drawn. */
export const UNITS: Readonly<Record<CodeLanguage, readonly { value: string; label: string }[]>> = {
  css: [unit('px'), unit('rem')],
  swiftui: [unit('pt'), unit('px')],
  uikit: [unit('pt')],
  compose: [unit('dp'), unit('px')],
  xml: [unit('dp')],
}
const LANGUAGES = Object.keys(UNITS) as CodeLanguage[]
const DEFAULT_UNIT: UnitSettings['unit'] = { css: 'px', swiftui: 'pt', uikit: 'pt', compose: 'dp', xml: 'dp' }
const DEFAULT_SCALE: UnitSettings['scale'] = { css: 16, swiftui: 1, uikit: 1, compose: 1, xml: 1 }
export const DEFAULT_UNITS: UnitSettings = { unit: DEFAULT_UNIT, scale: DEFAULT_SCALE, remOnText: false }

/** Settings as they were stored; what can't be read is as it was at first. */
export function readUnits(stored: string | null): UnitSettings {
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
    const chosen = UNITS[language].find(({ value }) => value === unit?.[language])
    if (chosen) settings.unit[language] = chosen.value
    settings.scale[language] = scaleIn(scale?.[language]) ?? settings.scale[language]
  }
  // an older form had a field of its own for this one
  settings.scale.css = scaleIn(rootFontSize) ?? settings.scale.css
  return settings
}

const scaleIn = (value: unknown) => {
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

const divided = (value: string, by: number) => String(rounded(Number(value) / by, 5))

/** One line of CSS. Lengths in the names of variables stay. */
export function cssInUnit(code: string, { unit, scale, remOnText }: UnitSettings): string {
  const property = /^\s*([a-z-]+):/.exec(code)?.[1] ?? ''
  if (unit.css !== 'rem' || !(remOnText ? REM_TEXT : REM).has(property)) return code
  return code.replace(/(?<![\w-])(-?\d*\.?\d+)px\b/g, (_, value: string) => `${divided(value, scale.css)}rem`)
}

export const cssValueInUnit = (property: string, value: string, units: UnitSettings): string =>
  cssInUnit(`${property}:${value}`, units).slice(property.length + 1)

const TEXT = String.raw`"(?:\\.|[^"\\])*"`
const NUMBER = String.raw`-?\d+(?:\.\d+)?`
const SWIFT_LENGTH = new RegExp(
  [
    TEXT,
    String.raw`(\b(?:width|height|minWidth|maxWidth|minHeight|maxHeight|spacing|horizontalSpacing|verticalSpacing|size|radius|cornerRadius|lineWidth|x|y|topLeadingRadius|topTrailingRadius|bottomLeadingRadius|bottomTrailingRadius):\s*|\bCGFloat = |\.(?:padding|cornerRadius|kerning|blur|lineSpacing)\((?:\.[a-z]+,\s*)?)(${NUMBER})(?![\w.])`,
  ].join('|'),
  'g',
)

/** One line of SwiftUI. The words of a text stay, whatever they say. */
export function swiftUIInUnit(
  code: string,
  { unit, scale }: UnitSettings,
  language: CodeLanguage = 'swiftui',
): string {
  if (unit[language] === 'px' || scale[language] === 1 || /UnitPoint|\.scaleEffect\(/.test(code)) return code
  return code.replace(SWIFT_LENGTH, (all, before?: string, value?: string) =>
    value === undefined ? all : before + divided(value, scale[language]),
  )
}

const COMPOSE_LENGTH = new RegExp(String.raw`${TEXT}|(${NUMBER})(\.[ds]p\b)`, 'g')

export function composeInUnit(
  code: string,
  { unit, scale }: UnitSettings,
  language: CodeLanguage = 'compose',
): string {
  if (unit[language] === 'px' || scale[language] === 1) return code
  return code.replace(COMPOSE_LENGTH, (all, value?: string, dp?: string) =>
    value === undefined ? all : divided(value, scale[language]) + dp,
  )
}
