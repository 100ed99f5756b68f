/*
 * Draws and clips layer outlines and strokes on the canvas. Fills and clips choose the simplest
 * native call that fits the outline and otherwise build a temporary native path, which is deleted
 * after use. Strokes arrive as a ring, an area or a styled line. They share one caller-supplied
 * paint, which must arrive in fill style because rings and areas are drawn without setting it.
 */
import type { Canvas, Paint as NativePaint, Path } from 'canvaskit-wasm'
import type { PathData } from '../../src/shared/look/path.ts'
import { movedBox, rrectOf, type Sides } from '../geom/box.ts'
import { nativePath, strokeCap, strokeJoin } from '../geom/ops.ts'
import type { Layer } from '../layer.ts'
import { kit } from './kit.ts'
import type { Outline } from './outline.ts'
import type { StrokePiece } from './stroke.ts'

const isSquare = (shape: Outline): boolean => !!shape.box && shape.box.every((r) => r === 0)

/** Fills an outline; boxes and ellipses by their own calls, which the graphics card draws without a path. */
export function fillOutline(
  canvas: Canvas,
  shape: Outline,
  layer: Layer,
  paint: NativePaint,
  inset: Sides | null = null,
): void {
  const { x: w, y: h } = layer.laid.size
  // Sides run top, right, bottom, left: a 100 by 50 box with inset [1, 2, 3, 4] fills from (4, 1)
  // to (98, 47). The path branch ignores the inset.
  const [t, r, b, l] = inset ?? [0, 0, 0, 0]
  if (isSquare(shape)) canvas.drawRect4f(l, t, w - r, h - b, paint)
  else if (shape.box) canvas.drawRRect(rrectOf(movedBox(w, h, shape.box, [t, r, b, l])), paint)
  else if (shape.oval) canvas.drawOval([l, t, w - r, h - b], paint)
  else fillPath(canvas, shape.fill, paint)
}

export function fillPath(canvas: Canvas, path: PathData, paint: NativePaint): void {
  if (path.verbs.length === 0) return
  const native = nativePath(kit(), path)
  canvas.drawPath(native, paint)
  native.delete()
}

/**
 * With `away`, drawing stays possible only outside the outline. Ellipses are clipped by their
 * path. The clip lasts until the caller restores the canvas.
 */
export function clipOutline(canvas: Canvas, shape: Outline, layer: Layer, away = false): void {
  const module = kit()
  const op = away ? module.ClipOp.Difference : module.ClipOp.Intersect
  const { x: w, y: h } = layer.laid.size
  if (isSquare(shape)) canvas.clipRect([0, 0, w, h], op, true)
  else if (shape.box) canvas.clipRRect(rrectOf(movedBox(w, h, shape.box, [0, 0, 0, 0])), op, true)
  else clipPath(canvas, shape.fill, away)
}

export function clipPath(canvas: Canvas, path: PathData, away = false): void {
  const module = kit()
  const native: Path = nativePath(module, path)
  canvas.clipPath(native, away ? module.ClipOp.Difference : module.ClipOp.Intersect, true)
  // Native objects live in WebAssembly memory, which JavaScript's garbage collector doesn't free.
  native.delete()
}

/** Paints a stroke; leaves the paint set to filling. */
export function drawStroke(canvas: Canvas, piece: StrokePiece, paint: NativePaint): void {
  const module = kit()
  if (piece.ring) {
    const { outer, inner } = piece.ring
    if (inner.x1 > inner.x0 && inner.y1 > inner.y0) canvas.drawDRRect(rrectOf(outer), rrectOf(inner), paint)
    else canvas.drawRRect(rrectOf(outer), paint)
    return
  }
  if (!piece.line) return fillPath(canvas, piece.path, paint)
  const { width, cap, join, miterLimit, dash } = piece.line
  paint.setStyle(module.PaintStyle.Stroke)
  paint.setStrokeWidth(width)
  paint.setStrokeCap(strokeCap(module, cap))
  paint.setStrokeJoin(strokeJoin(module, join))
  paint.setStrokeMiter(miterLimit ?? 4)
  const dashes = dash ? module.PathEffect.MakeDash([...dash], 0) : null
  if (dashes) paint.setPathEffect(dashes)
  // Despite its name, this call strokes here, because the paint's style is now Stroke.
  fillPath(canvas, piece.path, paint)
  // A dash left on the paint would also affect whatever is drawn with it next.
  if (dashes) {
    paint.setPathEffect(null)
    dashes.delete()
  }
  paint.setStyle(module.PaintStyle.Fill)
}
