/** The arithmetic of the rulers. Values count from the ruler's origin, pixels from the strip's start. */

export interface Axis {
  /** Where the document's 0 falls, in px. */
  offset: number
  zoom: number
  /** What the ruler counts from, in document units. */
  origin: number
}

export const toScreen = ({ offset, zoom, origin }: Axis, value: number): number =>
  offset + (value + origin) * zoom
export const toValue = ({ offset, zoom, origin }: Axis, px: number): number => (px - offset) / zoom - origin

const MOST_TICKS = 2000
/** Between two labels, in px. */
const ROOM = 50
const STEPS = [1, 2, 5, 10, 25, 50]

/** The smallest round number whose labels don't crowd. */
export function rulerStep(zoom: number): number {
  const wanted = ROOM / zoom
  const small = STEPS.find((step) => step >= wanted)
  if (small) return small
  const power = 10 ** Math.floor(Math.log10(wanted))
  return ([1, 2.5, 5, 10].find((factor) => factor * power >= wanted) ?? 10) * power
}

export const rulerLabel = (value: number): string => String(Math.round(value * 100) / 100 || 0)

/** One step beyond both ends, so that half labels show at the edges. */
export function rulerTicks(axis: Axis, length: number, step = rulerStep(axis.zoom)): number[] {
  const first = Math.floor(toValue(axis, -step * axis.zoom) / step) * step
  const last = toValue(axis, length + step * axis.zoom)
  const ticks: number[] = []
  for (let i = 0; i < MOST_TICKS; i++) {
    const value = first + i * step
    if (value > last) break
    ticks.push(Math.round(value * 1e6) / 1e6)
  }
  return ticks
}

const HIDDEN = 26
const WHOLE = 42

/** Labels make room for those of the selection's edges. */
export function labelAlpha(px: number, edges: readonly number[]): number {
  const near = Math.min(...edges.map((edge) => Math.abs(edge - px)), WHOLE)
  return Math.max(0, (near - HIDDEN) / (WHOLE - HIDDEN))
}
