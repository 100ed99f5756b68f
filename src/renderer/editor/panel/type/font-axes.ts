import type { FontInfo, NodeRecord } from '../../../../../engine/index.ts'
import { axisTagNumber } from './text-summary.ts'

export type Axis = FontInfo['axes'][number] & { instances?: readonly number[] }
export type Variations = NonNullable<NodeRecord['fontVariations']>

/** English names of the common axes of variable fonts, in the order in which the panel lists them. */
export const AXIS_LABELS: Readonly<Record<string, string>> = {
  wght: 'Weight',
  wdth: 'Width',
  opsz: 'Optical size',
  slnt: 'Slant',
  ital: 'Italic',
  GRAD: 'Grade',
  CASL: 'Casual',
  CRSV: 'Cursive',
  MONO: 'Monospace',
  SOFT: 'Softness',
  WONK: 'Wonky',
  ROND: 'Roundness',
}
const AXIS_ORDER = Object.keys(AXIS_LABELS)
const orderIndexOf = (tag: string) => {
  const at = AXIS_ORDER.indexOf(tag)
  return at < 0 ? AXIS_ORDER.length : at
}
export const compareAxes = (a: Axis, b: Axis): number =>
  orderIndexOf(a.tag) - orderIndexOf(b.tag) || (a.tag < b.tag ? -1 : 1)

/**
 * Tags of axes that change single details of letter shapes. A font can have many of them and few users need them, so
 * they are listed separately.
 */
const PARAMETRIC_AXIS = /^[XY][A-Z]{3}$|^(HVSB|PARA)$/

export function separateParametricAxes(axes: readonly Axis[]): { shown: Axis[]; more: Axis[] } {
  const sorted = axes.filter(({ min, max }) => max > min).sort(compareAxes)
  return {
    shown: sorted.filter(({ tag }) => !PARAMETRIC_AXIS.test(tag)),
    more: sorted.filter(({ tag }) => PARAMETRIC_AXIS.test(tag)),
  }
}

/**
 * Returns a small and a big step for changing an axis. The small one is about a hundredth of the axis, rounded up to 1,
 * 2 or 5 times a power of ten.
 */
export function axisStepSizes({ min, max }: Pick<Axis, 'min' | 'max'>): { step: number; big: number } {
  const rough = (max - min || 1) / 100
  const power = 10 ** Math.floor(Math.log10(rough))
  const lead = rough / power
  const step = Number(((lead > 5 ? 10 : lead > 2 ? 5 : lead > 1 ? 2 : 1) * power).toFixed(6))
  return { step, big: step * 10 }
}

const MAX_MARKS = 15

/** Returns the values to mark on an axis: its default, and the values of named styles that are far enough apart. */
export function axisSliderMarks(axis: Axis): number[] {
  const { min, max, default: usual } = axis
  const apart = MAX_MARKS * axisStepSizes(axis).step
  const stops = [usual]
  for (const value of [...new Set(axis.instances ?? [])].sort((a, b) => a - b))
    if (value >= min && value <= max && stops.every((kept) => Math.abs(kept - value) >= apart))
      stops.push(value)
  return stops.length > MAX_MARKS ? [usual] : stops.sort((a, b) => a - b)
}

export function withAxisValue(variations: Variations, axis: Axis, value: number | null): Variations {
  const axisTag = axisTagNumber(axis.tag)
  const entry = { axisTag, axisName: axis.name, value: value ?? 0 }
  const at = variations.findIndex((each) => each.axisTag === axisTag)
  if (value === null) return variations.filter((each) => each.axisTag !== axisTag)
  return at < 0 ? [...variations, entry] : variations.with(at, entry)
}
