/*
 * Turns raw field values into the texts that lists of changes show. `formatPropertyValue` picks a
 * format by field name first and by the type of the value after that, with shortened JSON as the
 * last resort. The texts also affect the comparison of designs: a changed position, size or main
 * component is dropped if both of its texts are equal.
 */
import { isObject } from '../../json.ts'
import type { EnginePaint } from '../../schema/index.ts'
import { formatPercent, formatShortNumber } from '../numbers.ts'
import { colorToHexCode } from '../paints.ts'

/** Formats the value of a layer's property as a short text. */

const LONGEST = 80
/**
 * Stands for a value that isn't set, unlike "None", which stands for an empty list of paints or
 * effects.
 */
export const NONE = '—'

type Values = Record<string, unknown>
/**
 * Missing parts count as 0, so an incomplete size or transform still gives a readable text.
 */
const numberOf = (value: unknown) => (typeof value === 'number' ? value : 0)
/** Converts a constant such as "GRADIENT_LINEAR" to "gradient linear". */
const constantToWords = (name: unknown) =>
  typeof name === 'string' ? name.toLowerCase().replaceAll('_', ' ') : ''

/** Functions that format fields whose values are objects. Objects in all other fields are formatted as JSON. */
const RECORDS: Readonly<Record<string, (value: Values) => string>> = {
  size: ({ x, y }) => `${formatShortNumber(numberOf(x))} × ${formatShortNumber(numberOf(y))}`,
  // The sign of m10 is flipped, so m00 = 0 and m10 = -1 give atan2(1, 0), which is 90°. Angles
  // that round to 0 are left out.
  transform({ m00, m02, m10, m12 }) {
    const angle = Math.round((Math.atan2(-numberOf(m10), numberOf(m00)) * 180) / Math.PI) || 0
    return `X ${formatShortNumber(numberOf(m02))}, Y ${formatShortNumber(numberOf(m12))}${angle ? `, ${angle}°` : ''}`
  },
  // JSON adds the quotes and escapes line breaks, which keeps the text on one line.
  textData: ({ characters }) => JSON.stringify(characters ?? ''),
  fontName: ({ family, style }) => `${family ?? ''} ${style ?? ''}`.trim(),
  lineHeight: formatTextSpacing,
  letterSpacing: formatTextSpacing,
  parentIndex: ({ guid }) => String(guid ?? NONE),
  // Only the id of the main component is shown. The instance's overrides are listed separately, layer by layer.
  symbolData: ({ symbolID }) => String(symbolID ?? NONE),
}

/**
 * Units other than pixels and percent are read as a factor: RAW 1.2 becomes 120%, while PERCENT -2
 * stays -2%.
 */
function formatTextSpacing({ units, value }: Values): string {
  const amount = numberOf(value)
  if (units === 'PIXELS') return formatShortNumber(amount)
  return formatPercent(units === 'PERCENT' ? amount : amount * 100)
}

export function formatPropertyValue(field: string, value: unknown): string {
  if (value == null) return NONE
  if (field === 'fillPaints' || field === 'strokePaints') return formatPaints(value)
  // Checking for an own key keeps inherited names such as "toString" from being taken for
  // formatters.
  if (isObject(value) && Object.hasOwn(RECORDS, field)) return RECORDS[field]!(value)
  if (field === 'effects' && Array.isArray(value))
    return value.map((effect: Values | null) => constantToWords(effect?.type)).join(', ') || 'None'
  if (typeof value === 'number')
    return field === 'opacity' ? formatPercent(value * 100) : formatShortNumber(value)
  if (typeof value === 'boolean') return value ? 'On' : 'Off'
  if (typeof value === 'string') return value
  // `JSON.stringify` throws on a bigint, so these are converted to numbers first.
  const text = JSON.stringify(value, (_, each) => (typeof each === 'bigint' ? Number(each) : each))
  // A text of 81 characters is cut to 77 plus the ellipsis; one of 80 stays whole.
  return text.length > LONGEST ? `${text.slice(0, LONGEST - 3)}…` : text
}

export function formatPaints(list: unknown): string {
  if (!Array.isArray(list) || !list.length) return 'None'
  return (list as EnginePaint[])
    .map(({ type, color, opacity = 1, visible }) => {
      const hidden = visible === false ? ' (hidden)' : ''
      if (type !== 'SOLID' || !color) return `${constantToWords(type) || 'paint'}${hidden}`
      // The opacity of the paint and the alpha of its color multiply: 0.5 and 0.5 read as 25%.
      const alpha = opacity * (color.a ?? 1)
      return `${colorToHexCode(color)}${alpha < 0.999 ? ` ${formatPercent(alpha * 100)}` : ''}${hidden}`
    })
    .join(', ')
}
