import { WHEEL_MOUSE, WHEEL_TRACKPAD } from '../../../../engine/index.ts'
import { IS_MAC, IS_WINDOWS } from './keys.ts'

/** On Windows, a delta of at least this size comes from a mouse wheel, not from a trackpad. */
const WHEEL_STEP_MIN = 99
/** The delta that Windows reports for one step of a mouse wheel. */
const WHEEL_STEP_UNIT = 120
/** The distance that a single step of the wheel scrolls, in px. */
const WHEEL_STEP_PX = 8
/** While the user turns the wheel quickly, each step scrolls this many times as far as the previous step. */
const WHEEL_ACCELERATION = 2.5
/** The maximum time between two quick steps of the wheel, in ms. */
const QUICK_STEP_MS = 50
/** The longest distance that a step of the wheel can scroll, in px. */
const MAX_STEP_PX = 120
/** The largest delta of a step of the wheel while zooming, in px. */
const MAX_ZOOM_STEP = 40

export interface WheelInput {
  dx: number
  dy: number
  shift: boolean
  ctrl: boolean
  time: number
}

/** Adjusts wheel events so that scrolling feels the same on all operating systems. */
export class WheelNormalizer {
  #last = { t: Number.NEGATIVE_INFINITY, sx: 0, sy: 0, factor: WHEEL_STEP_PX }

  constructor(readonly platform = { mac: IS_MAC, windows: IS_WINDOWS }) {}

  normalize({ dx, dy, shift, ctrl, time }: WheelInput): { dx: number; dy: number; source: number } {
    if (shift && !this.platform.mac) [dx, dy] = [dy, dx]
    let source = Number.isInteger(dx) && Number.isInteger(dy) ? WHEEL_TRACKPAD : WHEEL_MOUSE
    if (this.platform.windows && (Math.abs(dx) >= WHEEL_STEP_MIN || Math.abs(dy) >= WHEEL_STEP_MIN)) {
      const sx = Math.sign(dx)
      const sy = Math.sign(dy)
      const last = this.#last
      const repeats = time - last.t < QUICK_STEP_MS && sx === last.sx && sy === last.sy
      const factor = repeats ? Math.min(last.factor * WHEEL_ACCELERATION, 10000) : WHEEL_STEP_PX
      this.#last = { t: time, sx, sy, factor }
      dx *= factor / WHEEL_STEP_UNIT
      dy *= factor / WHEEL_STEP_UNIT
      const length = Math.hypot(dx, dy)
      const most = ctrl ? MAX_ZOOM_STEP : MAX_STEP_PX
      if (length > most) {
        dx *= most / length
        dy *= most / length
      }
      source = WHEEL_MOUSE
    }
    return { dx, dy, source }
  }
}
