import { CURSOR_IMAGES, type CursorImageName } from './cursor-images.ts'

/** The image for each kind of cursor, and the browser's own cursor to show if the image doesn't work. */
const IMAGE_BY_CURSOR: Readonly<Record<string, readonly [CursorImageName, string]>> = {
  DEFAULT: ['black-ui3', 'default'],
  HAND: ['hand-new-ui3', 'grab'],
  GRABBING: ['hand-press-ui3', 'grabbing'],
  CROSSHAIR: ['crosshair-ui3', 'crosshair'],
  PEN: ['pen-ui3', 'crosshair'],
  PEN_ADD: ['pen-insert-ui3', 'crosshair'],
  PEN_REMOVE: ['pen-remove-ui3', 'crosshair'],
  PEN_CLOSE: ['pen-snap-ui3', 'crosshair'],
  MOVE_DUPLICATE: ['duplicate-ui3', 'copy'],
  ZOOM_IN: ['zoom-in-ui3', 'zoom-in'],
  ZOOM_OUT: ['zoom-out-ui3', 'zoom-out'],
  EYEDROPPER: ['dropper-ui3', 'crosshair'],
  NOT_ALLOWED: ['not-allowed-ui3', 'not-allowed'],
  COMMENT: ['comments-next-pin-ui3', 'crosshair'],
  SCALE: ['black-ui3', 'default'],
  PENCIL: ['pencil-ui3', 'crosshair'],
  BEND: ['bend-ui3', 'default'],
  PAINT_BUCKET: ['paint-bucket-ui3', 'crosshair'],
  CUT: ['cut-open', 'crosshair'],
  LASSO: ['vector-lasso', 'crosshair'],
  BRUSH: ['brush', 'crosshair'],
  TEXT_PATH: ['text-curve', 'text'],
}

/**
 * Rotated cursors are rounded to a multiple of this many degrees, so that there are only a few different images. The
 * browser keeps each cursor image that it has ever shown, which takes 90 kB.
 */
const ANGLE_STEP = 7.5

const roundAngle = (angle: number, full: number) =>
  (((Math.round(angle / ANGLE_STEP) * ANGLE_STEP) % full) + full) % full

/** Returns the CSS value for a cursor that the engine requests, such as "RESIZE" or "PEN". */
export function cssCursorFor(kind: string, angleDegrees: number): string {
  if (kind === 'RESIZE') {
    const a = roundAngle(angleDegrees, 180)
    const fallback =
      a < 22.5 || a >= 157.5
        ? 'ew-resize'
        : a < 67.5
          ? 'nwse-resize'
          : a < 112.5
            ? 'ns-resize'
            : 'nesw-resize'
    return imageCursor('resize-ui3', fallback, a)
  }
  if (kind === 'ROTATE') return imageCursor('rotate-ui3', 'alias', (roundAngle(angleDegrees, 360) + 45) % 360)
  if (kind === 'SPACING') {
    const a = roundAngle(angleDegrees, 180)
    return imageCursor('resize-padding-ui3', a < 45 || a >= 135 ? 'col-resize' : 'row-resize', a)
  }
  if (kind === 'IBEAM') return 'text'
  const drawn = Object.hasOwn(IMAGE_BY_CURSOR, kind) ? IMAGE_BY_CURSOR[kind] : undefined
  return drawn ? imageCursor(...drawn) : 'default'
}

const cssByCursor = new Map<string, string>()

/** Returns the CSS value for a cursor image that is rotated by `rotationDegrees` degrees. */
export function imageCursor(name: CursorImageName, fallback: string, rotationDegrees = 0): string {
  const key = `${name} ${rotationDegrees} ${fallback}`
  let value = cssByCursor.get(key)
  if (!value) {
    const { width, height, hot, body } = CURSOR_IMAGES[name]
    const turned = rotationDegrees
      ? `<g transform="rotate(${rotationDegrees} ${width / 2} ${height / 2})">${body}</g>`
      : body
    value = svgCursor(turned, hot[0], hot[1], fallback, width, height)
    cssByCursor.set(key, value)
  }
  return value
}

export function svgCursor(
  svgContent: string,
  hotX: number,
  hotY: number,
  fallback: string,
  width = 32,
  height = width,
): string {
  const picture = (scale: number) => {
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width * scale}" height="${height * scale}" viewBox="0 0 ${width} ${height}">${svgContent}</svg>`
    return `url("data:image/svg+xml,${encodeURIComponent(svg)}") ${scale}x`
  }
  return `image-set(${picture(1)}, ${picture(2)}) ${hotX} ${hotY}, ${fallback}`
}
