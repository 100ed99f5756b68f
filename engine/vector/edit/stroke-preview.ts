import type { Image } from 'canvaskit-wasm'
import { type PathData, pathBounds, transformPath } from '../../../src/shared/look/path-data.ts'
import type { Color, NodeChange } from '../../../src/shared/schema/index.ts'
import type { ChromePen } from '../../core-interfaces.ts'
import { pathFromContours } from '../../geom/contour.ts'
import { fitCurves } from '../../geom/fit-curves.ts'
import type { Point } from '../../geom/smooth-curve.ts'
import { colorSpaceOf } from '../../look/blend.ts'
import { placeBrushAlong } from '../../look/brush.ts'
import { fillPath } from '../../look/draw-shapes.ts'
import { wigglePath } from '../../look/waves.ts'

/** Largest share of the time that may be spent on recomputing the brush stroke while the user draws. */
const SHARE = 1 / 4
/** Paths with more drawing commands than this are cached as an image between frames. */
const HEAVY = 5000

interface ComputedStroke {
  /** Number of the stroke's points that are included in this preview. */
  count: number
  /** The stroke's shape on the screen, in CSS pixels. */
  path: PathData
  /** Whether `path` is an area to fill. Otherwise it is a line to stroke. */
  area: boolean
  /** Cached image of a complex path. If present, it is drawn instead of `path`. */
  picture: { image: Image; x: number; y: number } | null
  /** Earliest time at which to recompute the preview, in ms (`performance.now()`). */
  due: number
}

/**
 * Preview of a freehand stroke with its brush or waves, while the user draws it. If computing a brush stroke takes
 * long, the newest part is drawn as a plain line for a moment, so that drawing never lags.
 */
export class StrokePreview {
  private ink: ComputedStroke | null = null

  draw(
    pen: ChromePen,
    points: readonly Point[],
    strokeFields: Partial<NodeChange>,
    fitTolerance: number,
  ): void {
    if (points.length < 2) return
    const { instance: it, kit, canvas } = pen
    const { zoom } = it.camera
    const paint = new kit.Paint()
    const { r, g, b } = strokeFields.strokePaints?.[0]?.color ?? ({ r: 0, g: 0, b: 0 } as Color)
    const space = it.shownPage ? colorSpaceOf(it.shownPage) : undefined
    paint.setAntiAlias(true)
    paint.setColorComponents(r, g, b, strokeFields.strokePaints?.[0]?.opacity ?? 1, space)
    const asLine = () => {
      paint.setStyle(kit.PaintStyle.Stroke)
      paint.setStrokeCap(kit.StrokeCap.Round)
      paint.setStrokeJoin(kit.StrokeJoin.Round)
      paint.setStrokeWidth((strokeFields.strokeWeight ?? 1) * zoom)
    }
    const now = performance.now()
    if (!this.ink || (this.ink.count < points.length && now >= this.ink.due)) {
      this.end()
      this.ink = this.computeStroke(pen, points, strokeFields, fitTolerance)
      const { ink } = this
      if (ink.path.verbs.length > HEAVY) ink.picture = renderVisiblePart(pen, ink.path, paint)
      const end = performance.now()
      ink.due = end + (end - now) / SHARE
    }
    const { picture, path, area, count } = this.ink
    if (picture) {
      canvas.save()
      canvas.translate(picture.x, picture.y)
      canvas.scale(1 / pen.ratio, 1 / pen.ratio)
      canvas.drawImage(picture.image, 0, 0)
      canvas.restore()
    } else {
      if (!area) asLine()
      fillPath(canvas, path, paint)
    }
    if (count < points.length) {
      asLine()
      fillPath(canvas, this.toScreenPath(pen, fitLine(points.slice(count - 1), fitTolerance)), paint)
      // Redraw even if the pointer rests, to replace the plain line with the brush stroke as soon as possible.
      it.redraw()
    }
    paint.delete()
  }

  private computeStroke(
    pen: ChromePen,
    points: readonly Point[],
    look: Partial<NodeChange>,
    error: number,
  ): ComputedStroke {
    const line = fitLine(points, error)
    const brush = look.strokeBrush && pen.instance.doc.node(look.strokeBrush)
    const area = brush ? placeBrushAlong(brush, line, look.strokeWeight ?? 1, (field) => look[field]) : null
    const waves = look.dynamicStrokeSettings
    const path = this.toScreenPath(pen, area ?? (waves ? wigglePath(line, waves) : line))
    return { count: points.length, path, area: area !== null, picture: null, due: 0 }
  }

  private toScreenPath({ instance }: ChromePen, path: PathData): PathData {
    const { x, y } = instance.toScreen(0, 0)
    const { zoom } = instance.camera
    return transformPath(path, { m00: zoom, m01: 0, m02: x, m10: 0, m11: zoom, m12: y })
  }

  end(): void {
    this.ink?.picture?.image.delete()
    this.ink = null
  }
}

const fitLine = (points: readonly Point[], error: number): PathData =>
  pathFromContours([{ curves: fitCurves(points, error), closed: false, x: points[0]![0], y: points[0]![1] }])

/** Renders the visible part of a path as an image. Returns null if nothing is visible or memory is short. */
function renderVisiblePart(
  { kit, ratio, instance }: ChromePen,
  path: PathData,
  paint: Parameters<typeof fillPath>[2],
): ComputedStroke['picture'] {
  const box = pathBounds(path)
  const view = instance.viewport
  if (!box) return null
  const [x, y] = [Math.max(0, Math.floor(box.x0)), Math.max(0, Math.floor(box.y0))]
  const [width, height] = [Math.min(view.width, box.x1) - x, Math.min(view.height, box.y1) - y]
  if (width <= 0 || height <= 0) return null
  const surface = kit.MakeSurface(Math.ceil(width * ratio) + 1, Math.ceil(height * ratio) + 1)
  if (!surface) return null
  const canvas = surface.getCanvas()
  canvas.scale(ratio, ratio)
  canvas.translate(-x, -y)
  fillPath(canvas, path, paint)
  const image = surface.makeImageSnapshot()
  // Unlike `delete`, `dispose` also frees the memory of the pixels.
  surface.dispose()
  return { image, x, y }
}
