import { type CodePart, splitAtVariables } from '../code-variables.ts'
import type { CodeLanguage, CodeLine, CodeSection } from '../inspection.ts'
import { UNITS_OF_LANGUAGE, type UnitSettings } from '../units.ts'

/**
 * Prepares code for the code panel, and builds the menu for choosing its language. Labels are English texts to
 * translate with `t`.
 */

export const LANGUAGE_NAME: Readonly<Record<CodeLanguage, string>> = {
  css: 'CSS',
  swiftui: 'SwiftUI',
  uikit: 'UIKit',
  compose: 'Compose',
  xml: 'XML',
}
const PLATFORM = { css: 'web', swiftui: 'ios', uikit: 'ios', compose: 'android', xml: 'android' } as const

/** Names of sections that are translated. Other sections are named after texts in the design, which stay unchanged. */
export const SECTION_NAMES: ReadonlySet<string> = new Set([
  ...['Layout', 'Position', 'Other', 'Typography', 'Style', 'Text', 'View', 'Variables'],
  ...['Picture', 'Border'],
])

const HINTS: Readonly<Record<string, string>> = {
  single_paint: 'The layer has several fills. Only the first one is written.',
  unsupported_gradient_paint: 'Gradients can’t be written here. This is the gradient’s first color.',
  unsupported_paint: 'This fill can’t be written as a color.',
  unsupported_fill_look: 'A fill’s own opacity, rotation or blend mode can’t be written here.',
  mask: 'A mask isn’t drawn: the layers above it show only through it.',
  negative_gap: 'Gaps can’t be negative in code: the layers inside have negative margins.',
  parent_not_positioned: 'Counted from the layer around it: give that one “position: relative”.',
  exported_drawing:
    'Export this drawing and add it to your project. Its rotation and effects are part of the file.',
  one_corner_radius: 'The corners have different radii. Only the largest one can be written here.',
  leading_trim: 'Not all browsers support this property yet.',
  transform_included_in_svg: 'The layer’s rotation is part of the SVG.',
}
export const hintText = (id: string): string | null => (Object.hasOwn(HINTS, id) ? HINTS[id]! : null)

/** Converts code that is already formatted to lines. */
export const splitCodeLines = (code: string): CodeLine[] =>
  code.split('\n').map((line) => ({ code: line, indent: 0 }))

/** Returns the visible lines of a section, and the number of hidden ones. */
export function visibleLines(
  { lines, collapseAfterIndex = Number.POSITIVE_INFINITY }: CodeSection,
  isExpanded: boolean,
): { lines: readonly CodeLine[]; hidden: number } {
  const shown = isExpanded ? lines : lines.slice(0, collapseAfterIndex)
  return { lines: shown, hidden: lines.length - shown.length }
}

export interface ShownCode {
  /** Name of the CSS property, including its colon. Empty if the line isn't a declaration. */
  property: string
  value: CodePart[]
  end: string
}

export function splitDeclaration(code: string, language: CodeSection['language']): ShownCode {
  const colon = language === 'css' && !/^\s*\/\*/.test(code) ? code.indexOf(': ') : -1
  if (colon < 0) return { property: '', value: splitAtVariables(code || ' ', language), end: '' }
  const end = code.endsWith(';') ? ';' : ''
  const value = code.slice(colon + 2, code.length - end.length)
  return { property: code.slice(0, colon + 2), value: splitAtVariables(value, language), end }
}

/** A language for which a plugin writes the code. */
export interface PluginLanguage {
  pluginId: string
  pluginName: string
  label: string
  value: string
}
export const pluginLanguageId = ({ pluginId, value }: PluginLanguage): string =>
  `${encodeURIComponent(pluginId)}/${encodeURIComponent(value)}`

interface Item {
  id: string
  label: string
  checked?: boolean
  items?: Item[]
}
export type CodeMenuEntry = '-' | { header: string } | Item

export interface CodeChoice {
  language: CodeLanguage
  units: UnitSettings
  plugins: readonly PluginLanguage[]
  /** The chosen language of a plugin, which replaces `language`. */
  plugin: PluginLanguage | null
}

export function codeMenuEntries({ language, units, plugins, plugin }: CodeChoice): CodeMenuEntry[] {
  const chosen = plugin && pluginLanguageId(plugin)
  const own = (value: CodeLanguage): Item => ({
    id: `lang:${value}`,
    label: LANGUAGE_NAME[value],
    checked: !plugin && value === language,
  })
  const platform = (id: 'ios' | 'android', label: string, items: Item[]): Item => ({
    id,
    label,
    checked: items.some(({ checked }) => checked),
    items,
  })
  const isShared = ({ label }: PluginLanguage) => plugins.filter((each) => each.label === label).length > 1
  const others = plugins.map((each) => ({
    id: `plugin:${pluginLanguageId(each)}`,
    label: isShared(each) ? `${each.label} (${each.pluginName})` : each.label,
    checked: pluginLanguageId(each) === chosen,
  }))
  return [
    own('css'),
    platform('ios', 'iOS', [own('swiftui'), own('uikit')]),
    platform('android', 'Android', [own('compose'), own('xml')]),
    ...(others.length ? (['-', { header: 'Plugins' }, ...others] as const) : []),
    '-',
    { header: 'Settings' },
    ...UNITS_OF_LANGUAGE[language].map(({ value, label }) => ({
      id: `unit:${value}`,
      label,
      checked: units.unit[language] === value,
    })),
    { id: 'scale', label: 'Set unit scale…' },
  ]
}

export type CodeMenuChoice =
  { language: CodeLanguage } | { plugin: PluginLanguage | null } | { units: UnitSettings } | 'scale'

/** Returns what a click on a menu entry changes. Returns null for entries that only open a submenu. */
export function resolveCodeMenuChoice(
  entryId: string,
  { language, units, plugins }: CodeChoice,
): CodeMenuChoice | null {
  if (entryId === 'scale') return 'scale'
  const [kind, value] = [entryId.slice(0, entryId.indexOf(':')), entryId.slice(entryId.indexOf(':') + 1)]
  if (kind === 'lang' && Object.hasOwn(LANGUAGE_NAME, value)) return { language: value as CodeLanguage }
  if (kind === 'unit') return { units: { ...units, unit: { ...units.unit, [language]: value } } }
  // The plugin may have been removed while the menu was open.
  if (kind === 'plugin') return { plugin: plugins.find((each) => pluginLanguageId(each) === value) ?? null }
  return null
}

export const NATIVE_SCALES: readonly { value: number; label: string }[] = [0.5, 0.75, 1, 1.5, 2, 3, 4].map(
  (value) => ({ value, label: `${value}x` }),
)
const SCALE_DESCRIPTIONS = {
  web: 'Pixels for one rem: the font size of the page’s root.',
  ios: 'Pixels of the design for one point.',
  android: 'Pixels of the design for one density-independent pixel.',
} as const
export const scaleDescription = (language: CodeLanguage): string => SCALE_DESCRIPTIONS[PLATFORM[language]]

/** Returns the entry of `NATIVE_SCALES` that matches a stored scale, or 1 if there is none. */
export const nearestNativeScale = (scale: number): number =>
  NATIVE_SCALES.find(({ value }) => Math.abs(value - scale) < 1e-6)?.value ?? 1
/** Rounds a scale that the user entered for CSS. It is at least 0.1. */
export const normalizeCssScale = (entered: number): number => Math.max(0.1, Math.round(entered * 100) / 100)
