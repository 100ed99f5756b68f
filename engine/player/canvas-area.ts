import type { Box } from '../../src/shared/geometry/matrix.ts'
import type { PresentationScale } from '../../src/shared/prototype/screens.ts'
import type { OverlayEdgeBehavior, OverlayPositionType } from '../../src/shared/schema/index.ts'
import type { Vector } from '../layer.ts'
import type { PresentOptions } from './types.ts'

/** Computes where on the canvas a prototype's designs are shown, and at which scale. */

export interface AreaInput {
  /** Size of the canvas in CSS pixels. */
  canvas: Vector
  /** Size of the current screen in the document. */
  screen: Vector
  /** Size of the simulated device's screen, or null without a device. */
  device: Vector | null
  scale: PresentationScale
  responsive: boolean
  ignoreDevice: boolean
  bars: PresentOptions['bars']
  around: PresentOptions['around']
  /** How far the user has scrolled the simulated device, in CSS pixels, if it is larger than the canvas. */
  pushed: Vector
}

export interface CanvasArea {
  /** The part of the canvas that shows the designs, in CSS pixels. */
  box: Box
  /** CSS pixels per unit of the designs. */
  scale: number
  /**
   * Position and size of the device's screen including its bars. `scale` is the number of CSS pixels per pixel of the
   * device.
   */
  device: (Box & { scale: number }) | null
  /** The size that screens are laid out in. Null if they keep their original size. */
  fit: Vector | null
  /**
   * Additional distance by which a screen can be scrolled, because bars cover its lower edge. In units of the designs.
   */
  covered: number
}

const NO_BARS = { top: 0, bottom: 0, under: false }

export function computeCanvasArea(input: AreaInput): CanvasArea {
  const { canvas, device } = input
  if (device) return computeDeviceArea(input, device)
  const whole = { x: 0, y: 0, width: canvas.x, height: canvas.y }
  const scale = presentationScaleFor(input, canvas)
  const fit = input.scale === 'RESPONSIVE' ? canvas : null
  return { box: whole, scale, device: null, fit, covered: 0 }
}

function presentationScaleFor(
  { scale, screen, ignoreDevice }: AreaInput,
  { x: width, y: height }: Vector,
): number {
  const [across, down] = [width / Math.max(1, screen.x), height / Math.max(1, screen.y)]
  switch (scale) {
    case 'FIT':
      return Math.min(1, across, down)
    case 'FIT_WIDTH':
      return ignoreDevice ? across : Math.min(1, across)
    case 'FILL':
      return Math.min(across, down)
    default:
      return 1
  }
}

function computeDeviceArea(
  { canvas, screen, scale, responsive, bars, around, pushed }: AreaInput,
  deviceSize: Vector,
): CanvasArea {
  const [left, top, right, bottom] = around
  const room = { x: Math.max(1, canvas.x - left - right), y: Math.max(1, canvas.y - top - bottom) }
  const shown = responsive ? room : deviceSize
  const fitting = Math.min(room.x / deviceSize.x, room.y / deviceSize.y)
  const wanted = responsive || scale === 'ACTUAL' ? 1 : scale === 'FILL' ? fitting : Math.min(1, fitting)
  // use a whole number of pixels as the width: otherwise the background shows through next to the last column
  const zoom = wanted === 1 ? 1 : Math.max(1, Math.floor(shown.x * wanted)) / shown.x
  const [width, height] = [shown.x * zoom, shown.y * zoom]
  const device = {
    x: Math.round(centreOrScroll(left, room.x, width, pushed.x)),
    y: Math.round(centreOrScroll(top, room.y, height, pushed.y)),
    width,
    height,
    scale: zoom,
  }
  const taken = bars.under ? NO_BARS : bars
  const box = {
    ...device,
    y: device.y + taken.top * zoom,
    height: Math.max(1, height - (taken.top + taken.bottom) * zoom),
  }
  const units = responsive ? 1 : width / Math.max(1, screen.x)
  return {
    box: { x: box.x, y: box.y, width: box.width, height: box.height },
    scale: units,
    device,
    fit: responsive ? { x: box.width, y: box.height } : null,
    covered: bars.under ? (bars.bottom * zoom) / units : 0,
  }
}

/**
 * Returns the position at which something is centred in the available space. If it is larger than that space, it can be
 * scrolled from edge to edge by `scrolledBy`.
 */
const centreOrScroll = (from: number, room: number, size: number, scrolledBy: number) =>
  size <= room ? from + Math.round((room - size) / 2) : from - Math.min(size - room, Math.max(0, scrolledBy))

/**
 * Returns the size of a screen that adapts to the available space. Screens that hug their contents keep their height;
 * others fill at least the space.
 */
export const responsiveSizeOf = (
  designSize: Vector,
  availableSize: Vector,
  hugsHeight: boolean,
  fillsDeviceHeight: boolean,
): Vector => ({
  x: availableSize.x,
  y: hugsHeight
    ? designSize.y
    : fillsDeviceHeight
      ? availableSize.y
      : Math.max(designSize.y, availableSize.y),
})

// ---------------------------------------------------------------- overlays

export interface OverlayPosition {
  type: OverlayPositionType
  edge: OverlayEdgeBehavior
  /** The upper left corner of an overlay with the position type `MANUAL`. */
  at: Vector
}

/** Returns the upper left corner of an overlay in the visible area. All values have the same unit. */
export function overlayPositionIn(
  { type, edge, at }: OverlayPosition,
  containerSize: Vector,
  overlaySize: Vector,
): Vector {
  const share = { LEFT: 0, CENTER: 0.5, RIGHT: 1, TOP: 0, BOTTOM: 1 }
  const [down, across = 'CENTER'] = type.split('_') as (keyof typeof share)[]
  const corner =
    type === 'MANUAL'
      ? at
      : {
          x: (containerSize.x - overlaySize.x) * share[across as 'LEFT'],
          y: (containerSize.y - overlaySize.y) * share[type === 'CENTER' ? 'CENTER' : (down as 'TOP')],
        }
  if (edge === 'CLIP') return corner
  return {
    x: clampToRoom(corner.x, containerSize.x - overlaySize.x),
    y: clampToRoom(corner.y, containerSize.y - overlaySize.y),
  }
}

const clampToRoom = (at: number, room: number) => Math.max(0, Math.min(at, room))

/** Returns the direction in which overlays with the same position are stacked: 1 downwards, −1 upwards. */
export const stackDirection = (type: OverlayPositionType): 1 | -1 => (type.startsWith('BOTTOM') ? -1 : 1)
