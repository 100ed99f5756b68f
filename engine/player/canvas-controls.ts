/*
 * Paints the player's own controls over the designs, using a single paint for a whole pass. Most
 * of them are drawn in the coordinates of the layer they belong to, through a helper that combines
 * the layer's matrix with the pixel ratio, so they follow its position and scale. Video controls
 * are the exception: they take only the position from the layer and are drawn in CSS pixels, so
 * they keep their size at any zoom. Everything is read from the run, and nothing here changes its
 * state.
 */
import type { Canvas, CanvasKit, Paint } from 'canvaskit-wasm'
import { multiply, scaling } from '../../src/shared/geometry/matrix.ts'
import type { Color } from '../../src/shared/schema/index.ts'
import type { Layer, Vector } from '../layer.ts'
import { isOpaqueColor } from '../look/paints.ts'
import { toNativeMatrix } from '../paint/page-painter.ts'
import { hasTrigger } from './hit-testing.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import { CONTROLS_HEIGHT } from './media-playback.ts'
import { CLICKABLE_TRIGGERS } from './pointer.ts'
import type { PrototypeRun } from './run.ts'
import { scrollStateOf } from './scroll-animations.ts'

const BLUE: Color = { r: 0.05, g: 0.6, b: 1, a: 1 }
const [DARK, LIGHT]: readonly Color[] = [
  { r: 0, g: 0, b: 0, a: 0.5 },
  { r: 1, g: 1, b: 1, a: 0.5 },
]
/**
 * Thickness of a scrollbar whose layer doesn't set its own width.
 */
const BAR = 6
/** Minimum length of a scrollbar's thumb in CSS pixels, so that it can be seen and dragged. */
const LEAST_BAR = 24

/**
 * Draws what the player shows on top of the designs: scrollbars, the caret of a text field, video controls, and briefly
 * the clickable areas.
 */
export function drawPlayerControls(canvas: Canvas, run: PrototypeRun, pixelRatio: number) {
  const { kit } = run.it
  // The paint lives in CanvasKit's own memory, which JavaScript doesn't collect, so it is deleted
  // even if drawing throws. The highlighting has to stay last, because it leaves the paint in
  // stroke style, while the other controls rely on the initial fill style.
  const paint = new kit.Paint()
  paint.setAntiAlias(true)
  try {
    drawScrollbars(canvas, run, pixelRatio, paint)
    drawTextSelection(canvas, run, pixelRatio, paint)
    drawVideoControls(canvas, run, pixelRatio, paint)
    if (run.clock.time < run.highlightUntil) highlightClickableAreas(canvas, run, pixelRatio, paint)
  } finally {
    paint.delete()
  }
}

/** Calls `draw` while the canvas uses a layer's own coordinates. */
function drawInLayerSpace(
  canvas: Canvas,
  run: PrototypeRun,
  layer: Layer,
  pixelRatio: number,
  draw: () => void,
) {
  const matrix = run.layerToCanvas(layer)
  if (!matrix) return
  canvas.save()
  // The layer's matrix applies first and leads to CSS pixels; the pixel ratio then turns these
  // into device pixels.
  canvas.concat(toNativeMatrix(multiply(scaling(pixelRatio, pixelRatio), matrix)))
  draw()
  canvas.restore()
}

const setPaintColor = (paint: Paint, { r, g, b, a }: Color, opacity = 1) =>
  paint.setColorComponents(r, g, b, a * opacity)

function drawTextSelection(canvas: Canvas, run: PrototypeRun, pixelRatio: number, paint: Paint) {
  const { selectionGeometry } = run.fields
  if (!selectionGeometry) return
  const { layer, boxes, caret } = selectionGeometry
  const { kit } = run.it
  drawInLayerSpace(canvas, run, layer, pixelRatio, () => {
    setPaintColor(paint, BLUE, 0.3)
    for (const { x, y, width, height } of boxes) canvas.drawRect(kit.XYWHRect(x, y, width, height), paint)
    // A selection with at least one box has no caret.
    if (boxes.length) return
    setPaintColor(paint, layer.get('fillPaints').find(isOpaqueColor)?.color ?? BLUE)
    // Dividing by the scale keeps the caret 1.5 CSS pixels wide: at a scale of 0.5 it is 3 units.
    // Half of it is drawn on either side of the text position.
    const line = 1.5 / run.area.scale
    canvas.drawRect(kit.XYWHRect(caret.x - line / 2, caret.y, line, caret.height), paint)
  })
}

/** Draws a video's controls: the play button, the timeline and the mute button. */
function drawVideoControls(canvas: Canvas, run: PrototypeRun, pixelRatio: number, paint: Paint) {
  const shown = run.media.controlledVideo
  if (!shown) return
  const { layer, state, playing, duration } = shown
  const { kit } = run.it
  const { x, y } = run.canvasPositionOf(layer)
  const { scale } = run.area
  // The width is converted to CSS pixels, and the strip lies along the inside of the video's lower
  // edge.
  const [width, top] = [layer.laid.size.x * scale, y + layer.laid.size.y * scale - CONTROLS_HEIGHT]
  canvas.save()
  canvas.scale(pixelRatio, pixelRatio)
  canvas.translate(x, top)
  setPaintColor(paint, { r: 0, g: 0, b: 0, a: 0.5 })
  canvas.drawRect(kit.LTRBRect(0, 0, width, CONTROLS_HEIGHT), paint)
  setPaintColor(paint, WHITE)
  // A square as wide as the strip is high is kept free at each end for the buttons, and the
  // timeline gets what remains.
  const [left, right] = [CONTROLS_HEIGHT, width - CONTROLS_HEIGHT]
  const [first, last] = [10, 22]
  // Shows what a click would do: two upright bars for pausing during playback, otherwise a
  // triangle pointing right.
  if (playing) {
    canvas.drawRect(kit.LTRBRect(first + 1, first, first + 4, last), paint)
    canvas.drawRect(kit.LTRBRect(last - 4, first, last - 1, last), paint)
  } else drawPolygon(canvas, kit, paint, [first + 1, first, last, 16, first + 1, last])
  drawPolygon(canvas, kit, paint, [
    right + 9,
    13,
    right + 12,
    13,
    right + 17,
    9,
    right + 17,
    23,
    right + 12,
    19,
    right + 9,
    19,
  ])
  // The speaker is crossed out when muted; otherwise a short bar beside it stands for the sound.
  if (state.muted) canvas.drawLine(right + 8, 8, right + 24, 24, paint)
  else canvas.drawRect(kit.LTRBRect(right + 20, 12, right + 22, 20), paint)
  // A video too narrow for both buttons has no room between them, so its timeline is left out.
  if (right > left) {
    setPaintColor(paint, WHITE, 0.35)
    canvas.drawRect(kit.LTRBRect(left, 15, right, 17), paint)
    // With a duration of 0 the knob stays at the start instead of dividing by zero, and a time
    // past the end stops at the right edge. At 5 of 20 seconds it is a quarter of the way along.
    const at = left + (right - left) * (duration ? Math.min(1, state.time / duration) : 0)
    setPaintColor(paint, WHITE)
    canvas.drawRect(kit.LTRBRect(left, 15, at, 17), paint)
    canvas.drawCircle(at, 16, 5, paint)
  }
  canvas.restore()
}

/**
 * Can be declared below the function that uses it, because it is read only when that function is
 * called, after the module has loaded.
 */
const WHITE: Color = { r: 1, g: 1, b: 1, a: 1 }

/**
 * Takes x and y in turn in one flat list and closes the shape. The builder frees itself when it
 * hands over the path, but the path has to be deleted here.
 */
function drawPolygon(canvas: Canvas, kit: CanvasKit, paint: Paint, points: readonly number[]) {
  const builder = new kit.PathBuilder()
  builder.addPolygon([...points], true)
  const path = builder.detachAndDelete()
  canvas.drawPath(path, paint)
  path.delete()
}

function highlightClickableAreas(canvas: Canvas, run: PrototypeRun, pixelRatio: number, paint: Paint) {
  const { kit } = run.it
  const visit = (layer: Layer) => {
    if (hasTrigger(layer, CLICKABLE_TRIGGERS))
      drawInLayerSpace(canvas, run, layer, pixelRatio, () => {
        const { x, y } = layer.laid.size
        const box = kit.LTRBRect(0, 0, x, y)
        // Set again for each layer, because the outline of the previous one left the paint in
        // stroke style.
        paint.setStyle(kit.PaintStyle.Fill)
        setPaintColor(paint, BLUE, 0.2)
        canvas.drawRect(box, paint)
        paint.setStyle(kit.PaintStyle.Stroke)
        paint.setStrokeWidth(2 / run.area.scale)
        setPaintColor(paint, BLUE)
        canvas.drawRect(box, paint)
      })
    // A hidden child is skipped with everything inside it.
    for (const child of layer.children) if (child.get('visible')) visit(child)
  }
  for (const { node } of run.visibleScreens) visit(node)
}

function drawScrollbars(canvas: Canvas, run: PrototypeRun, pixelRatio: number, paint: Paint) {
  for (const { node } of run.visibleScreens)
    for (const layer of new Set([node, ...interactiveLayersOf(node).scrollers])) {
      if (!layer.get('prototypeScrollbar')) continue
      const known = scrollStateOf(run, layer)
      if (!known) continue
      const shown = run.visibleScreenOf(layer)!
      // A screen's bars follow its visible view, shifted by its outer offset; a nested scroller
      // uses its own size and origin.
      const view = layer === node ? shown.view : layer.laid.size
      const from = layer === node ? shown.outer : { x: 0, y: 0 }
      setPaintColor(paint, layer.get('prototypeScrollbarColor') ?? defaultScrollbarColor(layer))
      drawInLayerSpace(canvas, run, layer, pixelRatio, () => {
        canvas.translate(from.x, from.y)
        drawScrollbarsOf(canvas, run.it.kit, paint, view, known, layer.get('prototypeScrollbarWidth') ?? BAR)
      })
    }
}

function drawScrollbarsOf(
  canvas: Canvas,
  kit: CanvasKit,
  paint: Paint,
  viewSize: Vector,
  { most, at }: { most: Vector; at: Vector },
  thickness: number,
) {
  // The thumb's share of the track equals the visible share of the content. With a room of 400 and
  // 600 more to scroll, it is 400 × 400 / 1000 = 160 long, and scrolled by 300 it starts at 240 ×
  // 300 / 600 = 120. The minimum length never exceeds the track.
  const piece = (room: number, more: number, by: number) => {
    const length = Math.min(room, Math.max(LEAST_BAR, (room * room) / (room + more)))
    return { from: ((room - length) * by) / more, length }
  }
  // This check also keeps `piece` from dividing by zero when there is nothing to scroll.
  if (most.y > 0) {
    const { from, length } = piece(viewSize.y, most.y, at.y)
    // Leaves 2 units free at the edge and at both ends of the thumb; a very short thumb gets the
    // length 0 rather than a negative one.
    const bar = kit.XYWHRect(viewSize.x - thickness - 2, from + 2, thickness, Math.max(0, length - 4))
    canvas.drawRRect(kit.RRectXY(bar, thickness / 2, thickness / 2), paint)
  }
  if (most.x > 0) {
    const { from, length } = piece(viewSize.x, most.x, at.x)
    const bar = kit.XYWHRect(from + 2, viewSize.y - thickness - 2, Math.max(0, length - 4), thickness)
    canvas.drawRRect(kit.RRectXY(bar, thickness / 2, thickness / 2), paint)
  }
}

/** Returns the default scrollbar colour: translucent black on light backgrounds, translucent white on dark ones. */
function defaultScrollbarColor(layer: Layer): Color {
  // The nearest layer with an opaque fill decides, starting with the scroller itself, and its last
  // such fill counts.
  for (let up: Layer | null = layer; up; up = up.parent) {
    const color = up.get('fillPaints').findLast(isOpaqueColor)?.color
    // The weights follow how bright each colour appears: pure blue gives 0.1 and gets a light bar,
    // pure green gives 0.6 and gets a dark one.
    if (color) return color.r * 0.3 + color.g * 0.6 + color.b * 0.1 < 0.5 ? LIGHT! : DARK!
  }
  return DARK!
}
