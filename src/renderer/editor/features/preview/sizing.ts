import type { Vector } from '../../../../shared/schema/index.ts'

/** Position and size of the preview in px. The height includes the header above the viewer. */
export interface PreviewBox {
  x: number
  y: number
  w: number
  h: number
}

export type Edge =
  'top' | 'bottom' | 'left' | 'right' | 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'

export const HEADER_HEIGHT = 40
const MIN_VIEWER: Vector = { x: 200, y: 160 }

/**
 * Scales a size down to fit into `max`, keeping its proportions. If that would make a side shorter than in `min`, the
 * size is scaled to that minimum instead, and may then exceed `max`.
 */
export function shrinkToFit(size: Vector, max: Vector, min: Vector): Vector {
  const byHeight = max.y / size.y
  const by = Math.min(byHeight, max.x / size.x)
  if (by >= 1) return size
  return scaleWithinLimits(
    size,
    by,
    by === byHeight,
    (x) => x <= min.x && min.x,
    (y) => y <= min.y && min.y,
  )
}

/**
 * Scales a size up to be at least as large as `min`, keeping its proportions. If that would make a side longer than in
 * `max`, the size is scaled to that maximum instead, and may then be smaller than `min`.
 */
export function growToMinimum(size: Vector, max: Vector, min: Vector): Vector {
  const byHeight = min.y / size.y
  const by = Math.max(byHeight, min.x / size.x)
  if (by <= 1) return size
  return scaleWithinLimits(
    size,
    by,
    by === byHeight,
    (x) => x >= max.x && max.x,
    (y) => y >= max.y && max.y,
  )
}

type SideLimit = (side: number) => number | false

function scaleWithinLimits(
  size: Vector,
  factor: number,
  limitByHeight: boolean,
  widthLimit: SideLimit,
  heightLimit: SideLimit,
): Vector {
  const [x, y] = [size.x * factor, size.y * factor]
  const ratio = size.y / size.x
  if (limitByHeight) {
    const width = widthLimit(x)
    return width === false ? { x, y } : { x: width, y: width * ratio }
  }
  const height = heightLimit(y)
  return height === false ? { x, y } : { x: height / ratio, y: height }
}

/**
 * Returns the viewer's size when the preview opens. This is the screen's size, scaled so that it fits into `maxSize`
 * but isn't too small to use.
 */
export function initialViewerSize(screenSize: Vector, maxSize: Vector): Vector {
  const { x, y } = growToMinimum(shrinkToFit(screenSize, maxSize, MIN_VIEWER), maxSize, MIN_VIEWER)
  // very wide or very tall screens can't meet both limits without losing their proportions
  const w = Math.round(Math.max(MIN_VIEWER.x, Math.min(x, maxSize.x)))
  // don't make the viewer taller than the screen at this width, because the background would be visible as a line below
  // the screen
  return { x: w, y: Math.floor(Math.max(MIN_VIEWER.y, Math.min((w * y) / x, maxSize.y))) }
}

/**
 * Returns the box after the user has dragged an edge or corner by `dx` and `dy`. The opposite edge or corner stays in
 * place.
 */
export function resizePreviewBox(
  startBox: PreviewBox,
  edge: Edge,
  dx: number,
  dy: number,
  keepRatio: boolean,
  headerHeight = HEADER_HEIGHT,
  fixedRatio?: number,
): PreviewBox {
  const sideways = edge.includes('left') || edge.includes('right')
  const upright = edge.startsWith('top') || edge.startsWith('bottom')
  const wider = edge.includes('right') ? dx : edge.includes('left') ? -dx : 0
  const higher = edge.startsWith('bottom') ? dy : edge.startsWith('top') ? -dy : 0
  let w = Math.max(MIN_VIEWER.x, startBox.w + wider)
  let viewer = Math.max(MIN_VIEWER.y, startBox.h - headerHeight + higher)
  if (keepRatio && startBox.w > 0) {
    const ratio = fixedRatio ?? (startBox.h - headerHeight) / startBox.w
    if (sideways && (!upright || Math.abs(dx) > Math.abs(dy))) viewer = w * ratio
    else w = viewer / ratio
    if (w < MIN_VIEWER.x) [w, viewer] = [MIN_VIEWER.x, MIN_VIEWER.x * ratio]
    if (viewer < MIN_VIEWER.y) [w, viewer] = [MIN_VIEWER.y / ratio, MIN_VIEWER.y]
  }
  const h = viewer + headerHeight
  return {
    x: edge.includes('left') ? startBox.x + startBox.w - w : startBox.x,
    y: edge.startsWith('top') ? startBox.y + startBox.h - h : startBox.y,
    w,
    h,
  }
}

/**
 * Returns the preview's box for a new viewer size. The box keeps its position, unless it would extend beyond the
 * editor's window.
 */
export function resizeBoxToViewer(box: PreviewBox, viewerSize: Vector, windowSize: Vector): PreviewBox {
  const size = shrinkToFit(viewerSize, { x: windowSize.x, y: windowSize.y - HEADER_HEIGHT }, MIN_VIEWER)
  const w = Math.round(Math.max(size.x, MIN_VIEWER.x))
  const h = Math.round(Math.min(Math.max(size.y, MIN_VIEWER.y), windowSize.y - HEADER_HEIGHT)) + HEADER_HEIGHT
  return {
    x: Math.max(0, Math.min(box.x, windowSize.x - w)),
    y: Math.max(0, Math.min(box.y, windowSize.y - h)),
    w,
    h,
  }
}
