import type { Canvas, Paint as NativePaint, Path } from 'canvaskit-wasm'
import type { PathData } from '../../src/shared/look/path-data.ts'
import { isAnyCurve } from '../geom/narrow-bends.ts'
import { dashedPath } from '../geom/path-length.ts'
import {
  type LineStyle,
  lineAreaWithoutHoles,
  nativeStrokeCap,
  nativeStrokeJoin,
  toNativePath,
  toNativePathForStroking,
} from '../geom/path-operations.ts'
import { insetRoundedBox, nativeRoundedBox, type Sides } from '../geom/rounded-box.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { REUSE_MAGNIFICATION } from './image-requests.ts'
import { kit } from './kit.ts'
import type { Outline } from './outline.ts'
import { RecentResults } from './recent-results.ts'
import type { StrokePiece } from './stroke.ts'

/** Lines thinner than this, in device pixels, blend with the colours around them, so their details are invisible. */
export const MIN_DISTINCT_WIDTH = 0.75
const FLUSH: Sides = [0, 0, 0, 0]
const isBoxWithSquareCorners = (shape: Outline): boolean => shape.box !== null && shape.round === null

/** Fills an outline. Boxes and ellipses have drawing functions of their own, which are faster than a path. */
export function fillOutline(
  canvas: Canvas,
  shape: Outline,
  layer: Layer,
  paint: NativePaint,
  inset: Sides | null = null,
): void {
  const { x: w, y: h } = layer.laid.size
  if (shape.round && !inset) return canvas.drawRRect(shape.round, paint)
  const [t, r, b, l] = inset ?? FLUSH
  if (isBoxWithSquareCorners(shape)) canvas.drawRect4f(l, t, w - r, h - b, paint)
  else if (shape.box)
    canvas.drawRRect(nativeRoundedBox(insetRoundedBox(w, h, shape.box, [t, r, b, l])), paint)
  else if (shape.oval) canvas.drawOval([l, t, w - r, h - b], paint)
  else fillPath(canvas, shape.fill, paint)
}

export function fillPath(canvas: Canvas, path: PathData, paint: NativePaint): void {
  if (path.verbs.length === 0) return
  const native = toNativePath(kit(), path)
  canvas.drawPath(native, paint)
  native.delete()
}

export function clipToOutline(canvas: Canvas, shape: Outline, layer: Layer, isInverted = false): void {
  const module = kit()
  const op = isInverted ? module.ClipOp.Difference : module.ClipOp.Intersect
  const { x: w, y: h } = layer.laid.size
  if (isBoxWithSquareCorners(shape)) canvas.clipRect([0, 0, w, h], op, true)
  else if (shape.round) canvas.clipRRect(shape.round, op, true)
  else clipPath(canvas, shape.fill, isInverted)
}

export function clipPath(canvas: Canvas, path: PathData, isInverted = false): void {
  const module = kit()
  const native: Path = toNativePath(module, path)
  canvas.clipPath(native, isInverted ? module.ClipOp.Difference : module.ClipOp.Intersect, true)
  native.delete()
}

type StrokeLook = Pick<PaintSettings, 'scale' | 'isFar'>

/** Paints a part of a stroke. Afterwards, `paint` is set to fill shapes again. */
export function drawStrokePiece(
  canvas: Canvas,
  piece: StrokePiece,
  paint: NativePaint,
  look: StrokeLook,
): void {
  if (piece.ring) {
    const { outer, inner } = piece.ring
    if (inner) canvas.drawDRRect(outer, inner, paint)
    else canvas.drawRRect(outer, paint)
    return
  }
  if (piece.clippedLine) {
    const { line, style, shape, inside } = piece.clippedLine
    canvas.save()
    clipPath(canvas, shape, !inside)
    drawLine(canvas, line, style, paint, isThinnerThanPixel(style.width / 2, look))
    canvas.restore()
    return
  }
  const { line } = piece
  if (line) drawLine(canvas, piece.path, line, paint, isThinnerThanPixel(line.width, look))
  else fillPath(canvas, piece.path, paint)
}

/**
 * Whether a line of this width is thinner than a pixel on a zoomed-out page. It must remain so when the user zooms in
 * and the recorded drawing is reused.
 */
const isThinnerThanPixel = (width: number, look: StrokeLook): boolean =>
  !!look.isFar && width * look.scale * REUSE_MAGNIFICATION < MIN_DISTINCT_WIDTH

/**
 * How a line is drawn: as an area if it has narrow bends, otherwise as a path. `dash` is set if the drawing library has
 * to create the dashes.
 */
interface DrawnLine {
  path: PathData
  isArea: boolean
  dash?: readonly number[]
}

/** Caches the prepared lines of each path, as most paths are drawn many times. */
const drawnLines = new RecentResults<PathData, DrawnLine>()

/**
 * Returns a line in the form in which it is drawn. The drawing library leaves holes in narrow bends, unless the line is
 * drawn as an area. Computing this area takes long, and holes in lines thinner than a pixel are invisible, so thin
 * lines are drawn without it.
 */
function getPreparedLine(path: PathData, style: LineStyle, isThin: boolean): DrawnLine {
  const { width, cap, join, miterLimit, dash } = style
  if (isThin && !dash) return { path, isArea: false }
  const from = [width, cap, join, miterLimit, String(dash)]
  return drawnLines.get(path, from, () => prepareLine(path, style))
}

function prepareLine(path: PathData, style: LineStyle): DrawnLine {
  const area = lineAreaWithoutHoles(kit(), path, style)
  const { dash, join } = style
  // The library measures curves in screen pixels, so their dashes would move with each zoom. And if a dash continues
  // around the first corner of a box, the library ignores the corner's join. In both cases the dashes are created here
  const ignoresFirstJoin = join === 'ROUND' || join === 'BEVEL'
  const createsDashes = !area && !!dash && (ignoresFirstJoin || isAnyCurve(path, () => true))
  return {
    path: area ?? (createsDashes ? dashedPath(path, dash) : path),
    isArea: !!area,
    ...(!createsDashes && { dash }),
  }
}

function drawLine(
  canvas: Canvas,
  line: PathData,
  style: LineStyle,
  paint: NativePaint,
  isThin: boolean,
): void {
  const { path, isArea, dash } = getPreparedLine(line, style, isThin)
  if (isArea) return fillPath(canvas, path, paint)
  const module = kit()
  const { width, cap, join, miterLimit } = style
  paint.setStyle(module.PaintStyle.Stroke)
  paint.setStrokeWidth(width)
  paint.setStrokeCap(nativeStrokeCap(module, cap))
  paint.setStrokeJoin(nativeStrokeJoin(module, join))
  paint.setStrokeMiter(miterLimit ?? 4)
  const dashes = dash ? module.PathEffect.MakeDash([...dash], 0) : null
  if (dashes) paint.setPathEffect(dashes)
  if (path.verbs.length > 0) {
    const native = toNativePathForStroking(module, path)
    canvas.drawPath(native, paint)
    native.delete()
  }
  if (dashes) {
    paint.setPathEffect(null)
    dashes.delete()
  }
  paint.setStyle(module.PaintStyle.Fill)
}
