import { parseStyleName } from '../fonts/match.ts'

/** The properties that several texts, or parts of one, have in common. */
export interface StyleSummary {
  values: Record<string, unknown>
  /** The names of the properties in which the texts differ. */
  mixed: Set<string>
}

const equal = (a: unknown, b: unknown): boolean => {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  for (const key in left) if (!equal(left[key], right[key])) return false
  for (const key in right) if (!(key in left) && right[key] !== undefined) return false
  return true
}

/**
 * Combines several summaries into one. The values are those of the first summary. Properties that differ between the
 * summaries, or that some of them lack, are marked as mixed.
 */
export function mergeStyleSummaries(summaries: readonly StyleSummary[]): StyleSummary {
  const [first, ...others] = summaries
  const values = { ...first?.values }
  const mixed = new Set(first?.mixed)
  for (const other of others) {
    for (const field of other.mixed) mixed.add(field)
    for (const field in values)
      if (!mixed.has(field) && !equal(values[field], other.values[field])) mixed.add(field)
    for (const field in other.values)
      if (!(field in values) && other.values[field] !== undefined) mixed.add(field)
  }
  return { values, mixed }
}

const STYLE_NAMES: readonly [weight: number, name: string][] = [
  [100, 'Thin'],
  [200, 'Extra Light'],
  [300, 'Light'],
  [400, 'Regular'],
  [500, 'Medium'],
  [600, 'Semi Bold'],
  [700, 'Bold'],
  [800, 'Extra Bold'],
  [900, 'Black'],
]
/** The names of font styles by weight, from 100 to 900 as in CSS. */
export const FONT_STYLE_NAME_BY_WEIGHT: ReadonlyMap<number, string> = new Map(STYLE_NAMES)

/**
 * Returns the style of a font family with this weight and slant. If the family has none, returns the usual name of such
 * a style.
 */
export function fontStyleNameFor(
  weight: number,
  italic: boolean,
  availableStyles: readonly string[] = [],
): string {
  const own = availableStyles.find((style) => {
    const look = parseStyleName(style)
    return look.weight === weight && look.italic === italic
  })
  if (own) return own
  const name = FONT_STYLE_NAME_BY_WEIGHT.get(weight) ?? 'Regular'
  if (!italic) return name
  return name === 'Regular' ? 'Italic' : `${name} Italic`
}
