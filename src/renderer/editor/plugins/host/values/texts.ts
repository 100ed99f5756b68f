/*
 * Converts the text values of a node record to the plugin interface and back: font names, lengths,
 * decoration colours and hyperlinks. The functions ending in ToApi put defaults in place of absent
 * fields, while most of those ending in FromApi check what a plugin passed and refuse what doesn't
 * fit. Records call a length's unit `units` and know RAW as well, whereas plugins see `unit` with
 * PIXELS, PERCENT or AUTO. No function keeps state, so they can be called in any order.
 */
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { isNumber, isObject, numberOr, refuse } from '../context.ts'
import { type Paint, paintFromApi, paintToApi, requireOneOf } from './paints.ts'

type Length = NonNullable<NodeRecord['lineHeight']>

/**
 * Font weights by words in the names of font styles. The first entry whose word occurs in a name counts, so
 * "extralight" must come before "light".
 */
const WEIGHTS: readonly [word: string, weight: number][] = [
  ['hairline', 100],
  ['thin', 100],
  ['extralight', 200],
  ['ultralight', 200],
  ['light', 300],
  ['medium', 500],
  ['semibold', 600],
  ['demibold', 600],
  ['extrabold', 800],
  ['ultrabold', 800],
  ['bold', 700],
  ['black', 900],
  ['heavy', 900],
]
/**
 * Case, spaces and hyphens don't matter: "Semi-Bold Italic" becomes "semibolditalic" and gives
 * 600, because "semibold" stands before "bold" in the list. A name without a listed word, such as
 * "Regular", gives 400.
 */
export function fontWeightOf(style = 'Regular'): number {
  const name = style.toLowerCase().replace(/[\s-]/g, '')
  return WEIGHTS.find(([word]) => name.includes(word))?.[1] ?? 400
}

export const fontNameToApi = (font: NodeRecord['fontName']) => ({
  family: font?.family ?? 'Inter',
  style: font?.style ?? 'Regular',
})
/**
 * An empty family is refused like a missing one, but an empty style passes.
 */
export function fontNameFromApi(value: unknown, propertyName = 'fontName') {
  if (
    !isObject(value) ||
    typeof value.family !== 'string' ||
    typeof value.style !== 'string' ||
    !value.family
  )
    return refuse(`in set_${propertyName}: Expected {family, style}`)
  return { family: value.family, style: value.style, postscript: '' }
}

const UNITS = ['PIXELS', 'PERCENT'] as const

/**
 * Converts a line height to the plugin interface. Documents store a line height of 150 % as the factor 1.5. The value
 * 100 with the unit PERCENT means an automatic line height.
 */
export function lineHeightToApi(height: Length | undefined) {
  // An absent height reads as AUTO, like the stored 100 PERCENT. A RAW factor of 1 reads as 100
  // PERCENT, not as AUTO.
  const { value, units } = height ?? { value: 100, units: 'PERCENT' }
  if (units === 'RAW') return { unit: 'PERCENT', value: value * 100 }
  if (units === 'PIXELS') return { unit: 'PIXELS', value }
  return value === 100 ? { unit: 'AUTO' } : { unit: 'PERCENT', value }
}
export function lineHeightFromApi(value: unknown): Length {
  if (!isObject(value)) return refuse("lineHeight: expected {value, unit} or {unit: 'AUTO'}")
  if (value.unit === 'AUTO') return { value: 100, units: 'PERCENT' }
  // The division by 100 keeps an explicit 100 % (stored as RAW 1) apart from AUTO, which is stored
  // as 100 PERCENT.
  if (value.unit === 'PERCENT') return { value: numberOr(value.value) / 100, units: 'RAW' }
  if (value.unit === 'PIXELS') return { value: numberOr(value.value), units: 'PIXELS' }
  return refuse(`lineHeight.unit: invalid enum value '${String(value.unit)}'`)
}

export const letterSpacingToApi = (spacing: Length | undefined) => ({
  unit: spacing?.units === 'PIXELS' ? 'PIXELS' : 'PERCENT',
  value: spacing?.value ?? 0,
})
/**
 * Percentages are stored as given, without the factor that line heights use: 5 PERCENT stays 5.
 */
export function letterSpacingFromApi(value: unknown): Length {
  if (!isObject(value) || !isNumber(value.value)) return refuse('letterSpacing: expected {value, unit}')
  return { value: value.value, units: requireOneOf(value.unit, UNITS, 'letterSpacing.unit', 'PERCENT') }
}

export const metricToApi = (length: Length | undefined) =>
  length ? { unit: length.units === 'PIXELS' ? 'PIXELS' : 'PERCENT', value: length.value } : { unit: 'AUTO' }
/**
 * AUTO becomes null, matching `metricToApi`, which reports an absent length as AUTO.
 */
export function underlineMetricFromApi(value: unknown, propertyName: string): Length | null {
  if (!isObject(value))
    return refuse(`${propertyName}: expected {value, unit: 'PIXELS' | 'PERCENT'} or {unit: 'AUTO'}`)
  if (value.unit === 'AUTO') return null
  if (!UNITS.includes(value.unit as never))
    refuse(`${propertyName}.unit: invalid enum value '${String(value.unit)}'`)
  return { value: numberOr(value.value), units: value.unit as Length['units'] }
}

export const decorationColorToApi = (paints: readonly Paint[] | undefined) => ({
  value: paints?.[0] ? paintToApi(paints[0]) : 'AUTO',
})
/**
 * AUTO is stored as an empty list, which `decorationColorToApi` reads as AUTO again.
 */
export function decorationColorFromApi(value: unknown): Paint[] {
  if (!isObject(value)) return refuse("textDecorationColor: expected {value: SolidPaint} or {value: 'AUTO'}")
  if (value.value === 'AUTO') return []
  if (!isObject(value.value) || value.value.type !== 'SOLID')
    refuse('Text decoration color must be a single solid paint')
  return [paintFromApi(value.value, 'textDecorationColor.value')]
}

/**
 * A link with both a URL and a node is reported as a URL.
 */
export const hyperlinkToApi = (link: NodeRecord['hyperlink']) =>
  link?.url ? { type: 'URL', value: link.url } : link?.guid ? { type: 'NODE', value: link.guid } : null
export function hyperlinkFromApi(value: unknown): NodeRecord['hyperlink'] | null {
  if (value == null) return null
  const { type, value: target } = isObject(value) ? value : {}
  return type === 'NODE' ? { guid: String(target) } : { url: String(target ?? '') }
}
