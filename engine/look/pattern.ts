import type { Canvas, Paint as NativePaint, Shader, SkPicture } from 'canvaskit-wasm'
import { boundsOfLayer, boxContains, expandBox } from '../../src/shared/geometry/matrix.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { hasOwnPaints, paintsChildren, visibleTransformInParent } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { findAndTrackPaintSource } from '../doc/paint-sources.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { nativeBlendMode } from './blend.ts'
import { kit, type TemporaryObjects } from './kit.ts'
import { outlineOf } from './outline.ts'
import { paintedBoundsOf } from './painted-bounds.ts'
import { isVisiblePaint, nativeMatrix } from './paints.ts'
import { withoutCulling } from './without-culling.ts'

/** How deeply patterns can be nested: the layer that a pattern repeats can have a pattern itself. */
const MAX_NESTED_PATTERNS = 4
/** The layers that are being recorded for a pattern at the moment, outermost first. */
const layersBeingRecorded: DocNode[] = []

/**
 * How a pattern repeats a layer. `drawn` and `step` are in the units of the repeated layer, `corner` is in those of the
 * painted one.
 */
export interface PatternRepeat {
  source: DocNode
  /** The box around everything that the repeated layer shows, which may be larger than the layer's box. */
  drawn: Box
  /** The distance from one copy to the next. */
  step: Vector
  tiling: string
  /** The position of the first copy. */
  corner: Vector
  /** The size of the copies, relative to the repeated layer. */
  scale: number
}

export function patternRepeatOf(paint: Paint, layer: Layer): PatternRepeat | null {
  const source = findAndTrackPaintSource(layer, paint.sourceNodeId)
  // Conflicting changes by two users can make layers contain each other. Such layers are on no page, and painting them
  // would never end
  if (
    !source?.page ||
    layersBeingRecorded.length >= MAX_NESTED_PATTERNS ||
    layersBeingRecorded.includes(source)
  )
    return null
  const { x: tw, y: th } = source.laid.size
  const scale = paint.scale ?? 1
  if (!(tw > 0 && th > 0 && scale > 0)) return null
  const gap = paint.patternSpacing ?? { x: paint.spacing ?? 0, y: paint.spacing ?? 0 }
  const { x: w, y: h } = layer.laid.size
  const start = (align: string | undefined, room: number, side: number) =>
    align === 'CENTER' ? (room - side) / 2 : align === 'END' ? room - side : 0
  return {
    source,
    drawn: paintedBoundsOf(source),
    step: { x: Math.max(tw * (1 + gap.x), 0.01), y: Math.max(th * (1 + gap.y), 0.01) },
    tiling: paint.patternTileType ?? 'RECTANGULAR',
    corner: {
      x: start(paint.horizontalAlignment, w, tw * scale),
      y: start(paint.verticalAlignment, h, th * scale),
    },
    scale,
  }
}

/** Records the drawing of the repeated layer in the layer's own coordinates, without its position and rotation. */
function recordRepeatedLayer(
  { source, drawn }: PatternRepeat,
  settings: PaintSettings,
  scratch: TemporaryObjects,
): SkPicture {
  // the layer's page may not be laid out yet. If the layer looks different after that, the pattern is painted again
  if (source.page) settings.instance.preparePageLayout(source.page)
  const ink = [drawn.x, drawn.y, drawn.x + drawn.width, drawn.y + drawn.height]
  return recordPicture(scratch, ink, (canvas) => {
    const { m02, m12, m00, m01, m10, m11 } = source.laid.transform
    const det = m00 * m11 - m01 * m10 || 1
    const [a, b, c, d] = [m11 / det, -m01 / det, -m10 / det, m00 / det]
    canvas.concat([a, b, -(a * m02 + b * m12), c, d, -(c * m02 + d * m12), 0, 0, 1])
    layersBeingRecorded.push(source)
    try {
      withoutCulling(settings).child(canvas, source)
    } finally {
      layersBeingRecorded.pop()
    }
  })
}

/** Returns the smallest part of the pattern that can be repeated without seams, relative to the first copy. */
const seamlessTileOf = ({ step, tiling }: PatternRepeat): Box => ({
  x: 0,
  y: 0,
  width: step.x * (tiling === 'VERTICAL_HEXAGONAL' ? 2 : 1),
  height: step.y * (tiling === 'HORIZONTAL_HEXAGONAL' ? 2 : 1),
})

/**
 * Creates a shader that repeats another layer. Returns null if that layer doesn't exist or is already being recorded.
 * So a pattern that contains itself is painted only once, and equal instances of it look the same.
 */
export function createPatternShader(
  paint: Paint,
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
): Shader | null {
  const repeat = patternRepeatOf(paint, layer)
  if (!repeat) return null
  const { scale, corner } = repeat
  const motif = recordRepeatedLayer(repeat, settings, scratch)
  const tile = seamlessTileOf(repeat)
  const bounds = [0, 0, tile.width, tile.height]
  const picture = recordPicture(scratch, bounds, (canvas) =>
    drawPatternCopies(canvas, motif, repeat, tile, settings),
  )
  const module = kit()
  return scratch.deleteLater(
    picture.makeShader(
      module.TileMode.Repeat,
      module.TileMode.Repeat,
      module.FilterMode.Linear,
      nativeMatrix({ m00: scale, m01: 0, m02: corner.x, m10: 0, m11: scale, m12: corner.y }),
      bounds,
    ),
  )
}

/** The number of pixels up to which the drawing module keeps the image in a shader sharp. Larger images get blurred. */
const MAX_TILE_PIXELS = 2048 * 2048
/**
 * When zooming in, the canvas reuses recorded drawings up to this magnification, so patterns need enough pixels for it.
 */
const NEARER = 1.5
/** Maximum number of copies that are drawn one by one. Patterns with more use a shader. */
const MAX_DRAWN_COPIES = 2000

let joined = 0
/**
 * Returns how often copies of a pattern have been joined without a seam so far. If this number rises while a drawing is
 * recorded, the recording can't be reused at a much smaller scale, because gaps between the copies would become
 * visible.
 */
export const countSeamlessCopies = (): number => joined

/**
 * Paints with a pattern by drawing its copies one by one, if its tiles are too large for a shader. `drawMask` fills the
 * area that the pattern has to cover. Returns false if a shader must be used.
 */
export function paintPatternIfLarge(
  canvas: Canvas,
  paint: Paint,
  alpha: number,
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
  drawMask: (pen: NativePaint) => void,
): boolean {
  // each animated character moves its part of the pattern along, which needs a shader
  if (paint.type !== 'PATTERN' || !isVisiblePaint(paint) || layer.animationState?.elements) return false
  const repeat = patternRepeatOf(paint, layer)
  if (!repeat) return false
  const { scale, corner } = repeat
  const tile = seamlessTileOf(repeat)
  const near = settings.scale * scale * (settings.leaves ? 1 : NEARER)
  if (tile.width * tile.height * near * near <= MAX_TILE_PIXELS) return false
  const { x, y, width, height } = paintedBoundsOf(layer)
  const room = {
    x: (x - corner.x) / scale,
    y: (y - corner.y) / scale,
    width: width / scale,
    height: height / scale,
  }
  if ((room.width / repeat.step.x + 2) * (room.height / repeat.step.y + 2) > MAX_DRAWN_COPIES) return false
  const module = kit()
  const pen = scratch.deleteLater(new module.Paint())
  pen.setAntiAlias(true)
  const whole = scratch.deleteLater(new module.Paint())
  whole.setAlphaf((paint.opacity ?? 1) * alpha)
  whole.setBlendMode(nativeBlendMode(paint.blendMode))
  const inside = scratch.deleteLater(new module.Paint())
  inside.setBlendMode(module.BlendMode.SrcIn)
  const motif = recordRepeatedLayer(repeat, settings, scratch)
  canvas.saveLayer(whole)
  drawMask(pen)
  canvas.saveLayer(inside)
  canvas.translate(corner.x, corner.y)
  canvas.scale(scale, scale)
  drawPatternCopies(canvas, motif, repeat, room, settings)
  canvas.restore()
  canvas.restore()
  return true
}

/** Whether a layer is painted up to all of its edges, either by the layer's fill or by one of its children. */
export function isFilledToEdges(layer: Layer): boolean {
  const { box, round } = outlineOf(layer)
  if (box && !round && hasOwnPaints(layer) && layer.get('fillPaints').some(isVisiblePaint)) return true
  const own = { x: 0, y: 0, width: layer.laid.size.x, height: layer.laid.size.y }
  return (
    paintsChildren(layer) &&
    layer.children.some((child) => {
      const place = visibleTransformInParent(child)
      const isAround =
        place.m01 === 0 && boxContains(expandBox(boundsOfLayer(place, child.laid.size), MIN_OVERLAP), own)
      return isAround && child.get('visible') && isFilledToEdges(child)
    })
  )
}

/**
 * Draws the copies of a pattern. Where two copies touch, both cover the pixels at the edge only partly, so the
 * background would show through. Copies that fill their box are therefore clipped to whole pixels, and the colours next
 * to their edges are extended outwards. Copies that don't fill their box, such as dots, are drawn unchanged, because
 * they would merge otherwise.
 */
function drawPatternCopies(
  canvas: Canvas,
  motif: SkPicture,
  repeat: PatternRepeat,
  area: Box,
  settings: PaintSettings,
): void {
  const { source, drawn, step, scale } = repeat
  // half a pixel is enough in exports; on the canvas, a recording may also be reused at a smaller scale
  const rim = (settings.leaves ? 0.5 : 0.75) / (settings.scale * scale)
  const places = [...copyPositionsIn(area, repeat)]
  /**
   * Divides the width or height of a copy into parts. Each part has a start, an end and a distance by which its content
   * is shifted.
   */
  const parts = (side: number, by: number, from: number, ink: number): [number, number, number][] => {
    const joins =
      places.length > 1 &&
      Math.abs(by - side) < MIN_OVERLAP &&
      Math.abs(from) < MIN_OVERLAP &&
      Math.abs(ink - side) < MIN_OVERLAP &&
      side > 2 * rim &&
      isFilledToEdges(source)
    if (!joins) return [[from - rim, from + ink + rim, 0]]
    joined++
    return [
      [0, rim, -rim],
      [rim, by - rim, 0],
      [by - rim, by, rim],
    ]
  }
  const { x: width, y: height } = source.laid.size
  const columns = parts(width, step.x, drawn.x, drawn.width)
  const rows = parts(height, step.y, drawn.y, drawn.height)
  const [reachX, reachY] = [drawn.x - rim, drawn.y - rim]
  for (const [x, y] of places) {
    // when zoomed in, most copies of a large pattern are outside the view
    const [left, top] = [x + reachX, y + reachY]
    if (canvas.quickReject([left, top, left + drawn.width + 2 * rim, top + drawn.height + 2 * rim])) continue
    for (const [top, bottom, down] of rows) {
      for (const [left, right, across] of columns) {
        canvas.save()
        // each part starts exactly where the last one ends, so that no pixel belongs to both
        canvas.clipRect([x + left, y + top, x + right, y + bottom], kit().ClipOp.Intersect, false)
        canvas.translate(x + across, y + down)
        canvas.drawPicture(motif)
        canvas.restore()
      }
    }
  }
}

function recordPicture(
  scratch: TemporaryObjects,
  bounds: number[],
  draw: (canvas: Canvas) => void,
): SkPicture {
  const recorder = new (kit().PictureRecorder)()
  try {
    draw(recorder.beginRecording(bounds))
    return scratch.deleteLater(recorder.finishRecordingAsPicture())
  } finally {
    recorder.delete()
  }
}

/**
 * Maximum number of overlapping copies to draw on each side of a point. Copies that are further away are hidden by
 * these.
 */
const MOST_NEIGHBOURS = 8
/** Overlaps smaller than this are invisible, and don't count. */
export const MIN_OVERLAP = 1e-3

/**
 * Returns the positions of all copies that are visible in a box, including their strokes and shadows. The order is
 * always the same. Otherwise, overlapping copies would look different on the two sides of a tile's edge.
 */
export function* copyPositionsIn(
  box: Box,
  { drawn, step, tiling }: PatternRepeat,
): Iterable<[number, number]> {
  const span = (from: number, side: number, ink: number, inkSide: number, by: number) => {
    const reach = (beyond: number) => Math.max(0, Math.min(MOST_NEIGHBOURS, Math.ceil(beyond / by)))
    return [Math.floor(from / by) - reach(ink + inkSide), Math.ceil((from + side) / by) + reach(-ink)]
  }
  const [top, bottom] = span(box.y, box.height, drawn.y, drawn.height, step.y)
  const [left, right] = span(box.x, box.width, drawn.x, drawn.width, step.x)
  for (let row = top; row <= bottom; row++) {
    for (let column = left; column <= right; column++) {
      // in hexagonal patterns, every second row or column is shifted by half a step
      const x = column * step.x + (tiling === 'HORIZONTAL_HEXAGONAL' && row & 1 ? step.x / 2 : 0)
      const y = row * step.y + (tiling === 'VERTICAL_HEXAGONAL' && column & 1 ? step.y / 2 : 0)
      const [fromX, fromY] = [x + drawn.x - box.x, y + drawn.y - box.y]
      const isIn =
        fromX < box.width - MIN_OVERLAP &&
        fromX + drawn.width > MIN_OVERLAP &&
        fromY < box.height - MIN_OVERLAP &&
        fromY + drawn.height > MIN_OVERLAP
      if (isIn) yield [x, y]
    }
  }
}
