/*
 * Flattens the layers of a resolved motion into table rows, one for each property that has
 * keyframes. timingRows walks layers and properties in order and leaves the text of the columns to
 * the formatters below it. Property labels and easing names go through the translation function,
 * while numbers are shortened for display.
 */
import { t } from '../../i18n/index.ts'
import { EASING_LABELS, type Easing } from '../../motion/easing.ts'
import {
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
  keyframeFieldSpecOf,
} from '../../motion/keyframe-fields.ts'
import { formatShortNumber, roundToDigits } from '../numbers.ts'
import type { ResolvedMotion } from './groups.ts'

/** Lists the animated properties of a design, with their times, easing and values. */

export interface TimingRow {
  label: string
  time: string
  easing: string
  values: string
}

export const timingRows = ({ layers }: ResolvedMotion): TimingRow[] =>
  layers.flatMap(({ name, properties }) =>
    properties.flatMap(({ field, keyframes }) => {
      // The range is read from the two ends, so keyframes must be in time order. A property
      // without keyframes gets no row.
      const [first, last] = [keyframes[0], keyframes.at(-1)]
      if (!first || !last) return []
      const [start, end] = [formatShortNumber(first.timeUs / 1000), formatShortNumber(last.timeUs / 1000)]
      // An easing belongs to the stretch that leads into its keyframe, so the second keyframe
      // describes the first movement. Easings of later keyframes don't appear in the row.
      return {
        label: `${name} · ${animatedPropertyLabel(field)}`,
        time: start === end ? `${start} ms` : `${start}–${end} ms`,
        easing: formatEasing((keyframes[1] ?? first).easing ?? { type: 'LINEAR' }),
        values: formatKeyframeValues(keyframes.map(({ value }) => value)),
      }
    }),
  )

const ITEMS = { fills: 'Fill {n}', strokes: 'Stroke {n}', effects: 'Effect {n}' } as const

/**
 * Returns the translated name of an animated property. Parts of a paint or an effect have no name, so their key is
 * shown.
 */
function animatedPropertyLabel(field: KeyframeField): string {
  const spec = keyframeFieldSpecOf(field)
  if (spec) return t(spec.label)
  const key = keyframeFieldKey(field)
  // Only a whole item matches, such as fills[1], which reads "Fill 2" because indexes start at 0.
  // The key effects[0].RADIUS has a suffix and is shown as it is.
  return field.type === 'INDEXED_ITEM' && key === `${field.collection}[${field.index}]`
    ? t(ITEMS[field.collection], { n: field.index + 1 })
    : key
}

function formatEasing({
  type,
  easingFunctionCubicBezier: curve,
  easingFunctionSpring: spring,
}: Easing): string {
  const name = t(EASING_LABELS[type])
  if (type === 'CUSTOM_CUBIC_BEZIER' && curve)
    return `${name} (${[curve.x1, curve.y1, curve.x2, curve.y2].map((each) => roundToDigits(each, 2)).join(', ')})`
  return type === 'CUSTOM_SPRING' && spring
    ? `${name} (${t('Bounce')} ${roundToDigits(spring.bounce, 2)})`
    : name
}

const MOST_VALUES = 6

function formatKeyframeValues(values: readonly KeyframeValue[]): string {
  const texts = values.map(formatKeyframeValue)
  if (texts.length <= MOST_VALUES) return texts.join(' → ')
  // Keeps the first five values and the last, so the end value stays visible however long the list
  // is.
  return [...texts.slice(0, MOST_VALUES - 1), '…', texts.at(-1)].join(' → ')
}

function formatKeyframeValue(keyframeValue: KeyframeValue): string {
  if (keyframeValue.type === 'FLOAT') return formatShortNumber(keyframeValue.value)
  if (keyframeValue.type === 'VECTOR')
    return `${roundToDigits(keyframeValue.value.x, 1)}, ${roundToDigits(keyframeValue.value.y, 1)}`
  // Channels run from 0 to 1: 0.2 becomes 51.
  const { r, g, b, a } = keyframeValue.value
  return `rgba(${[r, g, b].map((channel) => Math.round(channel * 255)).join(', ')}, ${roundToDigits(a, 1)})`
}
