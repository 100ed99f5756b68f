/** Calculates how arrow keys, dragging and the mouse wheel change a number. */

import { formatNumber, type Limits, roundAndClamp } from '../../../shared/design/expression.ts'
import {
  type Modifiers,
  SCRUB_PX_PER_STEP,
  SCRUB_SPEED_DISTANCES,
  SCRUB_SPEEDS,
} from '../../../shared/design/interaction.ts'

export interface Steps extends Limits {
  step?: number
  /** The step while Shift is held. */
  bigStep?: number
  shift?: boolean
  /** Speed factor of a drag or of the wheel; 1 is normal. */
  rate?: number
}

function stepSizeOf({ step = 1, bigStep = 10, shift = false }: Steps): number {
  const unit = shift ? bigStep : step
  return unit > 0 ? unit : 1
}

/**
 * Returns the value that is `steps` steps away from `start`. If `start` isn't a multiple of the step size, the first
 * step only leads to the next multiple.
 */
function valueAfterSteps(start: number, steps: number, options: Steps): number {
  const unit = stepSizeOf(options)
  const k = start / unit
  const whole = Math.round(k)
  const base = Math.abs(k - whole) < 1e-6 ? whole : steps > 0 ? Math.floor(k) : Math.ceil(k)
  return roundAndClamp((base + steps) * unit, options)
}

export const valueAfterKeyStep = (base: number, direction: 1 | -1, options: Steps = {}): number =>
  roundAndClamp(base + direction * stepSizeOf(options), options)

const countScrubSteps = (dx: number, rate = 1): number => Math.trunc((dx * rate) / SCRUB_PX_PER_STEP) + 0

export function valueAfterScrub(start: number, dx: number, options: Steps = {}): number {
  const steps = countScrubSteps(dx, options.rate)
  return steps === 0 ? start : valueAfterSteps(start, steps, options)
}

/** Returns an item's new value after a drag that changes several different values by the same `offset`. */
export const applyScrubOffset = (start: number, offset: number, limits: Limits = {}): number =>
  roundAndClamp(start + offset, limits)

/**
 * Returns the speed factor of a drag. The value changes faster while the pointer is above the point where the drag
 * started, and more slowly below it. `verticalOffset` is the distance below that point, in px.
 */
export function scrubSpeedAt(
  verticalOffset: number,
  screenHeight = globalThis.screen?.height || 768,
): number {
  const share = Math.min(1, Math.max(-1, verticalOffset / screenHeight))
  for (const [at, edge] of SCRUB_SPEED_DISTANCES.entries()) {
    if (share < -edge) return SCRUB_SPEEDS[at] ?? 1
    if (share > edge) return SCRUB_SPEEDS.at(-1 - at) ?? 1
  }
  return 1
}

/** Returns the text that shows a drag's speed under the field, such as "2×". Empty at normal speed. */
export const scrubSpeedLabel = (rate: number): string => (rate === 1 ? '' : `${formatNumber(rate)}×`)

/**
 * Returns how far the wheel was turned, in px, positive upwards. Browsers may report lines instead; a line counts as 16
 * px.
 */
export function upwardWheelDistance(
  event: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode'> & Modifiers,
  speedFactor = 1,
) {
  // While Shift is held, browsers report a vertical wheel as a horizontal one.
  const travel = event.deltaY || event.deltaX
  const line = event.deltaMode === 0 ? 1 : 16
  return -travel * line * speedFactor
}

export function valueAfterWheel(start: number, distance: number, options: Steps = {}): number {
  const unit = stepSizeOf(options)
  const wanted = start + distance * (options.rate ?? 1) * 0.5
  return roundAndClamp(unit * Math.round(wanted / unit), options)
}
