/*
 * Gathers what the web page needs to know about the player into one plain object, and derives the
 * colours around and behind the screen. Without a run, `report` returns resting values; with one,
 * it reads the run's current state and hands over the pending events. The reported colour falls
 * back in a fixed order: the screen's own fill, then the page's background, then a dark grey.
 */
import type { Color } from '../../src/shared/schema/index.ts'
import { isOpaque } from '../look/paints.ts'
import type { Player } from './player.ts'
import type { Run } from './run.ts'
import { stepsOf } from './scenes.ts'
import { isFixed } from './scrolls.ts'
import type { Shown } from './shown.ts'
import { surveyOf } from './survey.ts'
import type { PresentState } from './types.ts'

/**
 * 0x1e in each channel is the `#1e1e1e` that `RESTING` reports, so the two need to change
 * together.
 */
const GROUND: Color = { r: 0x1e / 255, g: 0x1e / 255, b: 0x1e / 255, a: 1 }

/** Returns the background colour around the designs. */
export const groundOf = (run: Run): Color => run.page.rec.prototypeBackgroundColor ?? GROUND

/**
 * Returns the colour behind the screen. Below a browser's translucent bar, a scrolling page continues in its own
 * colour.
 */
export function behindOf(run: Run): Color {
  const [screen] = run.shown
  const own = run.area.covered && screen?.most.y ? solidFillOf(screen) : undefined
  return own ?? groundOf(run)
}

/**
 * The search runs from the end, so [white, red] gives red. A paint that isn't opaque or has no
 * colour is skipped, not blended in.
 */
const solidFillOf = ({ node }: Shown): Color | undefined =>
  node.get('fillPaints').findLast((paint) => isOpaque(paint) && paint.color)?.color

const hasFixedLayers = ({ node }: Shown) => surveyOf(node).sticky.length > 0 || node.children.some(isFixed)

/**
 * Channels outside 0 to 1 are clamped and single digits padded: 1.2 gives `ff`, while 0.02 gives
 * 5.1, rounded to 5, and so `05`.
 */
const toHexByte = (channel: number) =>
  Math.round(Math.min(1, Math.max(0, channel)) * 255)
    .toString(16)
    .padStart(2, '0')
const toHexColor = ({ r, g, b }: Color) => `#${toHexByte(r)}${toHexByte(g)}${toHexByte(b)}`

const roundToHundredths = (value: number) => Math.round(value * 100) / 100

const RESTING = {
  active: false,
  screen: null,
  start: null,
  step: [0, 0],
  scaleOrder: [],
  allWide: false,
  firstFrameWidth: 0,
  device: false,
  deviceType: 'NONE',
  devicePreset: null,
  hasDeviceFrame: false,
  bareDevice: false,
  deviceScreen: null,
  baseScroll: [0, 0],
  viewScale: 1,
  content: [0, 0],
  overlays: [],
  holds: false,
  events: [],
  cursor: null,
  scrubbing: false,
  drags: false,
  hotspot: false,
  screenColor: '#1e1e1e',
  field: null,
} satisfies Partial<PresentState>

/** Returns the player's state for the web page. `peek` leaves the pending events for the next call. */
export function report({ options, run }: Player, peek: boolean): PresentState {
  const { responsive, deviceFrame, hints, shortcuts, websiteBehaviours } = options
  const chosen = { responsive, deviceFrame, hints, shortcuts, websiteBehaviours }
  // `RESTING` is shared between calls, so it is cloned. Otherwise a caller that changes one of its
  // arrays would change later reports.
  if (!run)
    return { ...structuredClone(RESTING), ...chosen, scale: options.scale ?? 'ACTUAL' } as PresentState
  const { state, area, shown, screens } = run
  const [screen] = shown
  const steps = stepsOf(run)
  const stored = run.page.rec.prototypeDevice
  // A device of another type is still reported as a device, but with `hasDeviceFrame` false.
  const isPreset = run.device !== null && stored?.type === 'PRESET'
  const events = run.events
  // A new array is assigned instead of emptying the old one, because the returned object holds the
  // old one.
  if (!peek) run.events = []
  const { device } = area
  const scrubbing = run.pointer.drag.scrubbing || run.media.scrubbing
  // Without a visible screen, `screen` is null and the scroll and content sizes are zero. The
  // first number in `step` counts from 0 and is -1 if the current screen isn't among the steps.
  return {
    active: true,
    screen: screen ? state.screen : null,
    start: state.start,
    step: [steps.findIndex(({ key }) => key === state.screen), steps.length],
    scale: run.scale,
    scaleOrder: [...run.scaleOrder],
    allWide: run.allWide,
    firstFrameWidth: roundToHundredths(screens[0]?.size.x ?? 0),
    device: run.device !== null,
    deviceType: stored?.type ?? 'NONE',
    devicePreset: stored?.presetIdentifier ?? null,
    hasDeviceFrame: isPreset,
    bareDevice: isPreset && deviceFrame && !responsive,
    deviceScreen: device && {
      x: roundToHundredths(device.x),
      y: roundToHundredths(device.y),
      w: roundToHundredths(device.width),
      h: roundToHundredths(device.height),
      scale: roundToHundredths(device.scale),
      landscape: device.width > device.height,
    },
    ...chosen,
    baseScroll: screen
      ? [
          roundToHundredths(screen.outer.x + screen.inner.x),
          roundToHundredths(screen.outer.y + screen.inner.y),
        ]
      : [0, 0],
    viewScale: roundToHundredths(area.scale),
    content: screen ? [roundToHundredths(screen.content.x), roundToHundredths(screen.content.y)] : [0, 0],
    overlays: state.overlays.map(({ id }) => id),
    holds: shown.length > 1 || (screen !== undefined && hasFixedLayers(screen)),
    events,
    cursor: run.pointer.cursor,
    scrubbing,
    drags: scrubbing || run.pointer.drag.within,
    hotspot: run.pointer.hotspot,
    screenColor: toHexColor((screen && solidFillOf(screen)) ?? groundOf(run)),
    field: run.fields.current,
  }
}
