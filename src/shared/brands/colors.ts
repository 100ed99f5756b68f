import { escapeVariantValue } from '../components/variants.ts'
import { hexToRgba } from '../design/color.ts'
import { contrastRatio } from '../design/contrast.ts'
import { normalizeForSearch } from '../store/browse.ts'
import type { Brand } from './records.ts'

/**
 * Colours and fonts that every brand has in the shared brand library, so that a post can switch from one brand to
 * another.
 */

export const COLOR_SLOTS = ['Primary', 'Secondary', 'Accent', 'Background', 'Text'] as const
export const ON_PRIMARY = 'On primary'
const FALLBACK: Readonly<Record<string, string>> = {
  Primary: '#111111',
  Background: '#FFFFFF',
  Text: '#111111',
}

/** Returns black or white, whichever has more contrast with the primary colour. */
function contrastingColor(hex: string): string {
  const color = hexToRgba(hex)
  if (!color) return '#FFFFFF'
  const [black, white] = ['#000000', '#FFFFFF'].map((each) => contrastRatio(hexToRgba(each)!, color))
  return black! > white! ? '#000000' : '#FFFFFF'
}

/**
 * Returns a brand's colours by name: the standard ones that every brand has, the colour for text on the primary colour,
 * and the brand's other colours.
 */
export function brandColorsWithFallbacks({ colors }: Pick<Brand, 'colors'>): Map<string, string> {
  const left = colors
    .filter(({ hex }) => hexToRgba(hex))
    .map(({ name, hex }) => ({ name: name.trim(), hex: hex.toUpperCase() }))
  const slots = new Map<string, string>()
  for (const slot of COLOR_SLOTS) {
    const at = left.findIndex(({ name }) => normalizeForSearch(name) === normalizeForSearch(slot))
    if (at >= 0) slots.set(slot, left.splice(at, 1)[0]!.hex)
  }
  for (const slot of COLOR_SLOTS) if (!slots.has(slot) && left.length) slots.set(slot, left.shift()!.hex)
  const primary = slots.get('Primary') ?? FALLBACK.Primary!
  const named = new Map<string, string>(
    COLOR_SLOTS.map((slot) => [slot, slots.get(slot) ?? FALLBACK[slot] ?? primary]),
  )
  named.set(ON_PRIMARY, contrastingColor(primary))
  for (const [at, { name, hex }] of left.entries())
    named.set(name || `Color ${COLOR_SLOTS.length + at + 1}`, hex)
  return named
}

const FONT = 'Inter'
export const brandFonts = ({ fonts }: Pick<Brand, 'fonts'>): { heading: string; body: string } => ({
  heading: fonts[0] ?? FONT,
  body: fonts[1] ?? fonts[0] ?? FONT,
})

const LONGEST = 64

/**
 * Returns the name of a brand's variable mode and of its variants. The name contains no "," or "=", because these
 * separate variant values. Names that are too long for a mode are shortened and end with a part of the brand's id, to
 * keep them unique.
 */
export function brandModeName({ id, name }: Pick<Brand, 'id' | 'name'>): string {
  const safe = escapeVariantValue(name)
  return safe.length <= LONGEST ? safe : `${safe.slice(0, LONGEST - 7).trim()} ${id.slice(0, 6)}`
}
