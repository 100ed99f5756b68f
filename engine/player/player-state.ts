/*
 * Condenses a prototype run into one state object for the web page, and picks the colours shown
 * behind and around its screen. With no run, the state is a fixed resting value combined with the
 * player's options. Otherwise it is read afresh from the run's scene, area, pointer and fields,
 * with most measurements rounded to hundredths. Reading has one side effect: the run's pending
 * events are handed over and its queue is emptied, unless the caller asks to keep them.
 */
import type { Color } from '../../src/shared/schema/index.ts'
import { isOpaqueColor } from '../look/paints.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import { orderedScreensOf } from './navigation.ts'
import type { Player } from './player.ts'
import type { PrototypeRun } from './run.ts'
import { isFixed } from './scroll-offsets.ts'
import type { PresentState } from './types.ts'
import type { VisibleScreen } from './visible-designs.ts'

/**
 * Used when the page sets no background colour. It is the same grey as `screenColor` in `RESTING`,
 * so change both together.
 */
const GROUND: Color = { r: 0x1e / 255, g: 0x1e / 255, b: 0x1e / 255, a: 1 }

/** Returns the background colour around the screen. */
export const backgroundColorOf = (run: PrototypeRun): Color => run.page.rec.prototypeBackgroundColor ?? GROUND

/**
 * Returns the colour behind the screen. If a translucent bar of the simulated device covers the end of a scrolling
 * screen, this is the screen's own colour, so that the screen seems to continue below the bar.
 */
export function colorBehindScreen(run: PrototypeRun): Color {
  const [screen] = run.visibleScreens
  // Undefined when no screen is visible, nothing is covered, the screen can't scroll vertically or
  // it has no opaque fill; the background colour then applies.
  const own = run.area.covered && screen?.most.y ? solidFillOf(screen) : undefined
  return own ?? backgroundColorOf(run)
}

/**
 * Searches from the end, so the last of several opaque colours wins.
 */
const solidFillOf = ({ node }: VisibleScreen): Color | undefined =>
  node.get('fillPaints').findLast((paint) => isOpaqueColor(paint) && paint.color)?.color

/**
 * Only direct children are checked for being fixed.
 */
const hasFixedLayers = ({ node }: VisibleScreen) =>
  interactiveLayersOf(node).sticky.length > 0 || node.children.some(isFixed)

/**
 * Clamping and padding ensure exactly two digits: 0.02 gives 5.1, rounds to 5 and becomes "05",
 * while 1.2 becomes "ff".
 */
const toHexByte = (channel: number) =>
  Math.round(Math.min(1, Math.max(0, channel)) * 255)
    .toString(16)
    .padStart(2, '0')
/**
 * Alpha is dropped.
 */
const toHexColor = ({ r, g, b }: Color) => `#${toHexByte(r)}${toHexByte(g)}${toHexByte(b)}`

const roundToHundredths = (value: number) => Math.round(value * 100) / 100

/**
 * Has no `scale`, which comes from the options. The cast where this is used hides missing fields
 * from the type checker, so add new ones here by hand.
 */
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

/** Returns the player's state for the web page. `keepEvents` leaves the pending events for the next call. */
export function takePlayerState({ options, run }: Player, keepEvents: boolean): PresentState {
  const { responsive, deviceFrame, hints, shortcuts, websiteBehaviours } = options
  const chosen = { responsive, deviceFrame, hints, shortcuts, websiteBehaviours }
  // The clone keeps callers from changing the arrays shared through `RESTING`.
  if (!run)
    return { ...structuredClone(RESTING), ...chosen, scale: options.scale ?? 'ACTUAL' } as PresentState
  const { state, area, visibleScreens, screens } = run
  const [screen] = visibleScreens
  // The third of five screens gives a `step` of [2, 5], as the index counts from zero.
  const steps = orderedScreensOf(run)
  const stored = run.page.rec.prototypeDevice
  const isPreset = run.deviceScreenSize !== null && stored?.type === 'PRESET'
  const events = run.events
  // Assigns a new array instead of clearing the old one, which the returned state still holds.
  if (!keepEvents) run.events = []
  const { device } = area
  const scrubbing = run.pointer.drag.controlsTransition || run.media.isTimelineDragged
  return {
    active: true,
    screen: screen ? state.screen : null,
    start: state.start,
    step: [steps.findIndex(({ key }) => key === state.screen), steps.length],
    scale: run.scale,
    scaleOrder: [...run.scaleOrder],
    allWide: run.allWide,
    firstFrameWidth: roundToHundredths(screens[0]?.size.x ?? 0),
    device: run.deviceScreenSize !== null,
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
    holds: visibleScreens.length > 1 || (screen !== undefined && hasFixedLayers(screen)),
    events,
    cursor: run.pointer.cursor,
    scrubbing,
    drags: scrubbing || run.pointer.drag.scrollsInnerFrame,
    hotspot: run.pointer.isOverClickableLayer,
    screenColor: toHexColor((screen && solidFillOf(screen)) ?? backgroundColorOf(run)),
    field: run.fields.focusedField,
  }
}
