/** Describes which part of the document a ruler shows, to convert its values to pixels and back. */
export interface RulerAxis {
  /** Position of the document's 0 on the ruler, in px. */
  offset: number
  zoom: number
  /** The position in the document at which the ruler shows 0, in document units. */
  origin: number
}

export const valueToPx = ({ offset, zoom, origin }: RulerAxis, value: number): number =>
  offset + (value + origin) * zoom
export const pxToValue = ({ offset, zoom, origin }: RulerAxis, px: number): number =>
  (px - offset) / zoom - origin

const MAX_TICKS = 2000
/** Minimum distance between two labels, in px. */
const MIN_LABEL_DISTANCE = 50
const STEPS = [1, 2, 5, 10, 25, 50]

/**
 * Returns the interval between the values that have a label. This is the smallest round number that leaves enough space
 * for the labels.
 */
export function labelStep(zoom: number): number {
  const wanted = MIN_LABEL_DISTANCE / zoom
  const small = STEPS.find((step) => step >= wanted)
  if (small) return small
  const power = 10 ** Math.floor(Math.log10(wanted))
  return ([1, 2.5, 5, 10].find((factor) => factor * power >= wanted) ?? 10) * power
}

export const rulerLabel = (value: number): string => String(Math.round(value * 100) / 100 || 0)

/**
 * Returns the values at which a ruler has ticks. They include one before the start and one after the end, whose labels
 * may be partly visible.
 */
export function rulerTickValues(axis: RulerAxis, lengthPx: number, step = labelStep(axis.zoom)): number[] {
  const first = Math.floor(pxToValue(axis, -step * axis.zoom) / step) * step
  const last = pxToValue(axis, lengthPx + step * axis.zoom)
  const ticks: number[] = []
  for (let i = 0; i < MAX_TICKS; i++) {
    const value = first + i * step
    if (value > last) break
    ticks.push(Math.round(value * 1e6) / 1e6)
  }
  return ticks
}

const HIDDEN_BELOW_PX = 26
const OPAQUE_FROM_PX = 42

/**
 * Returns the opacity of a label at the position `px`. Labels fade out close to the labels of the selection's edges, so
 * that they don't overlap.
 */
export function labelOpacity(px: number, edges: readonly number[]): number {
  const near = Math.min(...edges.map((edge) => Math.abs(edge - px)), OPAQUE_FROM_PX)
  return Math.max(0, (near - HIDDEN_BELOW_PX) / (OPAQUE_FROM_PX - HIDDEN_BELOW_PX))
}
