import { SNAPPING_FRAME_RATES } from '../../../shared/motion/keyframe-fields.ts'

/** Formats, parses and snaps the times of a timeline. Times are in microseconds, rates in steps per second. */

export type TimeUnit = 'ms' | 'frames'

export const frameDurationUs = (rate: number): number => 1_000_000 / rate
export const snapToFrame = (time: number, rate: number): number =>
  Math.round(Math.round(time / frameDurationUs(rate)) * frameDurationUs(rate))

/** Snaps a time to the nearest target within the tolerance, or else to the frame grid. */
export function snapTime(
  timeUs: number,
  frameRate: number,
  targets: Iterable<number>,
  toleranceUs: number,
): number {
  let nearest: number | null = null
  for (const target of targets) {
    const distance = Math.abs(target - timeUs)
    if (distance <= toleranceUs && (nearest === null || distance < Math.abs(nearest - timeUs)))
      nearest = target
  }
  return nearest ?? snapToFrame(timeUs, frameRate)
}

export function formatTime(time: number, unit: TimeUnit, rate: number): string {
  return unit === 'frames' ? `${Math.round(time / frameDurationUs(rate))}f` : `${Math.round(time / 1000)}ms`
}

/** Parses a time that the user has typed. Returns null if it isn't valid. */
export function parseTimeUs(text: string, defaultUnit: TimeUnit, frameRate: number): number | null {
  const match = /^(\d+(?:[.,]\d+)?)\s*(ms|s|f)?$/.exec(text.trim().toLowerCase())
  if (!match) return null
  const scale = { s: 1_000_000, ms: 1000, f: frameDurationUs(frameRate) }
  const suffix = (match[2] ?? (defaultUnit === 'frames' ? 'f' : 'ms')) as keyof typeof scale
  const time = Math.round(Number(match[1]!.replace(',', '.')) * scale[suffix])
  return Number.isFinite(time) ? time : null
}

/** Possible distances between the labels of the ruler, in ms. */
const LABEL_STEPS_MS = [
  10, 20, 50, 100, 200, 500, 1000, 2000, 5000, 10_000, 15_000, 30_000, 60_000, 120_000, 300_000,
]
/**
 * Possible distances between the labels of the ruler, in frames. They are multiples of 5, so that the ticks between
 * labels are at whole frames, too.
 */
const LABEL_STEPS_FRAMES = [5, 10, 25, 50, 100, 250, 500, 1000, 2500, 5000, 10_000, 25_000, 50_000]
const MINOR_TICKS = 5

export interface Tick {
  timeUs: number
  x: number
  label: string | null
}

export function rulerTicks(
  durationUs: number,
  pxPerUs: number,
  unit: TimeUnit,
  frameRate: number,
  minLabelSpacingPx = 80,
): Tick[] {
  const [steps, unitUs] =
    unit === 'frames' ? [LABEL_STEPS_FRAMES, frameDurationUs(frameRate)] : [LABEL_STEPS_MS, 1000]
  const step =
    unitUs * (steps.find((units) => units * unitUs * pxPerUs >= minLabelSpacingPx) ?? steps.at(-1)!)
  const ticks: Tick[] = []
  for (let i = 0; (i * step) / MINOR_TICKS <= durationUs + 1; i++) {
    const timeUs = Math.round((i * step) / MINOR_TICKS)
    const label = i % MINOR_TICKS === 0 ? rulerLabel(timeUs, unit, frameRate) : null
    ticks.push({ timeUs, x: timeUs * pxPerUs, label })
  }
  return ticks
}

const rulerLabel = (time: number, unit: TimeUnit, rate: number) =>
  unit === 'ms' && time > 0 && time % 1_000_000 === 0 ? `${time / 1_000_000}s` : formatTime(time, unit, rate)

/**
 * The rate of the finest grid, with one step per millisecond. Users see it as "no grid", because such small steps
 * aren't noticeable.
 */
export const GRID_OFF_FPS = 1000

const sameRate = (a: number, b: number) => a.toFixed(3) === b.toFixed(3)

/**
 * Returns the grid rates that the user can choose from. The present rate comes first if it isn't one of the usual ones.
 */
export function gridRateOptions(unit: TimeUnit, currentRate: number): number[] {
  const rates = SNAPPING_FRAME_RATES.filter((one) => one.unit === unit).map(
    (one) => one.rate[0] / one.rate[1],
  )
  if (unit === 'ms') rates.push(GRID_OFF_FPS)
  return rates.some((one) => sameRate(one, currentRate)) ? rates : [currentRate, ...rates]
}

/** Returns a rate, or null if timelines don't support it. */
export const validGridRate = (fps: number): number | null => (fps >= 1 && fps <= GRID_OFF_FPS ? fps : null)
export const gridRateFromMs = (ms: number): number | null => validGridRate(1000 / ms)
