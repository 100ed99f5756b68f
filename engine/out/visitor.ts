import type { PathData } from '../../src/shared/look/path.ts'
import { Pen, transformPath } from '../../src/shared/look/path.ts'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import { IDENTITY, multiply } from '../doc/matrix.ts'
import type { EnginePixels } from '../engine.ts'
import { type LineStyle, lineArea } from '../geom/ops.ts'
import type { Box, Instance, Layer, Matrix } from '../kernel.ts'
import { paintOrder } from '../layout/order.ts'
import { blends } from '../look/blend.ts'
import { clipsChildren, drawnBounds } from '../look/bounds.ts'
import { isBackdropEffect, isPostEffect, isShadow } from '../look/effects.ts'
import { kit } from '../look/kit.ts'
import { inParent, isGroup, outline } from '../look/outline.ts'
import { isOpaque, isShown } from '../look/paints.ts'
import { contentBox, repeatPlaces } from '../look/repeats.ts'
import { inkArea, sideWeights, strokePieces, strokeSplit } from '../look/stroke.ts'
import { lettersOf } from '../look/text.ts'
import { variant } from '../look/variant.ts'
import { groundUnder, partPixels } from './parts.ts'

/** A picture inside a vector file, where the format knows no better. */
export interface Raster {
  readonly layer: Layer
  readonly pixels: EnginePixels
  /** Where it lies, in the space of `matrix` */
  readonly box: Box
  readonly matrix: Matrix
  /** In root space */
  readonly clip: PathData | null
  /** The gradient it stands for */
  readonly paint: Paint | null
  /** What a background blur made of the ground; the radius */
  readonly blurred: number | null
}

export interface Area {
  readonly layer: Layer
  /** Layer space to root space */
  readonly matrix: Matrix
  /** In root space */
  readonly path: PathData
  readonly paint: Paint
  /** The same area as a plain box or ellipse of the layer */
  readonly simple: 'rect' | 'ellipse' | null
  /** Set for a line: its style in root units, `path` being the line */
  readonly line: LineStyle | null
}

export interface Group {
  readonly layer: Layer
  readonly matrix: Matrix
  readonly opacity: number
  readonly blendMode: string | undefined
  /** In root space */
  readonly clip: PathData | null
  readonly mask: { type: 'ALPHA' | 'LUMINANCE'; write(): void } | null
  /** Shadows and even blurs, for formats with filters */
  readonly effects: readonly Effect[]
}

/** A format that takes a design piece by piece, back to front. */
export interface Sink {
  /** It can throw shadows and blur by itself. */
  readonly filters: boolean
  open(group: Group): void
  close(): void
  area(area: Area): void
  raster(picture: Raster): void
  /** True when it wrote the text as text. */
  text(layer: Layer, matrix: Matrix): boolean
  /** Strokes beside an edge are lines twice as wide, cut off there, instead of areas of their own. */
  readonly cutsStrokes: boolean
  /** True when it can paint this. */
  paints(paint: Paint): boolean
}

/** Walks layers in painting order and hands their parts to a format. */
export class Visitor {
  constructor(
    private readonly instance: Instance,
    private readonly sink: Sink,
    private readonly roots: readonly { layer: Layer; matrix: Matrix }[],
    /** Pixels per root unit of the pictures it has to make */
    private readonly density: number,
  ) {}

  walk(): void {
    for (const { layer, matrix } of this.roots) this.layer(layer, matrix)
  }

  private layer(layer: Layer, m: Matrix): void {
    const opacity = Math.min(1, layer.get('opacity'))
    if (!(opacity > 0) || layer.get('type') === 'SLICE') return
    const effects = layer.get('effects').filter((e) => e.visible !== false)
    const { sink } = this
    for (const e of effects) if (isBackdropEffect(e)) this.backdrop(layer, m, e)
    const hard = effects.filter(isPostEffect).some((e) => !sink.filters || !isPlainBlur(e))
    const blendMode = layer.get('blendMode')
    if (hard) {
      const apart = opacity < 1 || blends(blendMode)
      if (apart) this.open(layer, m, { opacity, blendMode })
      const whole = variant(layer, {
        opacity: 1,
        blendMode: 'PASS_THROUGH',
        effects: effects.filter((e) => !isBackdropEffect(e)),
      })
      this.picture(whole, m, drawnBounds(whole))
      if (apart) sink.close()
      return
    }
    const drops = effects.filter((e) => isShadow(e, 'DROP_SHADOW'))
    const inner = effects.filter((e) => isShadow(e, 'INNER_SHADOW'))
    const filters = sink.filters ? [...drops, ...effects.filter(isPostEffect)] : []
    const apart = opacity < 1 || blends(blendMode) || filters.length > 0 || blendMode === 'NORMAL'
    if (apart) this.open(layer, m, { opacity, blendMode, effects: filters })
    if (!sink.filters && drops.length > 0) this.shadows(layer, m, drops)
    this.content(layer, m, inner)
    if (apart) sink.close()
  }

  private open(layer: Layer, matrix: Matrix, more: Partial<Group>): void {
    this.sink.open({
      layer,
      matrix,
      opacity: 1,
      blendMode: undefined,
      clip: null,
      mask: null,
      effects: [],
      ...more,
    })
  }

  private content(layer: Layer, m: Matrix, inner: readonly Effect[]): void {
    const under = strokesUnder(layer)
    if (under) this.strokes(layer, m, true)
    if (inner.length > 0 && this.sink.filters) this.open(layer, m, { effects: inner })
    this.fills(layer, m)
    if (inner.length > 0) {
      if (this.sink.filters) this.sink.close()
      else this.shadows(layer, m, inner)
    }
    this.children(layer, m)
    if (!under) this.strokes(layer, m, false)
  }

  private fills(layer: Layer, m: Matrix): void {
    if (isGroup(layer)) return
    const type = layer.get('type')
    if (type === 'TEXT' || type === 'TEXT_PATH') {
      if (this.sink.text(layer, m)) return
      for (const letters of lettersOf(layer)) this.areas(layer, m, letters.path, letters.paints, null)
      return
    }
    const shape = outline(layer)
    const simple = shape.oval
      ? 'ellipse'
      : shape.box && shape.box.every((r) => r === shape.box?.[0])
        ? 'rect'
        : null
    if (shape.regions) {
      for (const r of shape.regions) {
        this.areas(layer, m, r.path, r.style?.fillPaints ?? layer.get('fillPaints'), null)
      }
    } else if (shape.filled) this.areas(layer, m, shape.fill, layer.get('fillPaints'), simple)
  }

  private areas(
    layer: Layer,
    matrix: Matrix,
    path: PathData,
    paints: readonly Paint[],
    simple: Area['simple'],
    line: LineStyle | null = null,
  ): void {
    const placed = transformPath(path, matrix)
    const turned =
      Math.abs(matrix.m01) > 1e-6 || Math.abs(matrix.m10) > 1e-6 || matrix.m00 <= 0 || matrix.m11 <= 0
    for (const paint of paints) {
      if (!isShown(paint)) continue
      if (this.sink.paints(paint)) {
        // Pictures are cut out by an area: no format lays them along a line.
        const cut = line && (paint.type === 'IMAGE' || paint.type === 'VIDEO')
        const shape = cut ? { path: lineArea(kit(), placed, line, 10), line: null } : { path: placed, line }
        this.sink.area({ layer, matrix, paint, simple: turned ? null : simple, ...shape })
        continue
      }
      const area = line ? lineArea(kit(), placed, line, 10) : placed
      this.paintPicture(layer, matrix, paint, area)
    }
  }

  /** A paint no vector format has: its picture over the layer's box, cut out by the shape. */
  private paintPicture(layer: Layer, matrix: Matrix, paint: Paint, clip: PathData): void {
    const sheet = variant(
      layer,
      {
        type: 'ROUNDED_RECTANGLE',
        opacity: 1,
        blendMode: 'PASS_THROUGH',
        effects: [],
        strokePaints: [],
        fillPaints: [paint],
        cornerRadius: 0,
        rectangleCornerRadiiIndependent: false,
        invertedCornerMask: 0,
      },
      [],
    )
    const { x: w, y: h } = layer.laid.size
    const box = { x: 0, y: 0, width: Math.max(w, 1e-3), height: Math.max(h, 1e-3) }
    const pixels = partPixels(this.instance, sheet, box, this.densityOf(matrix))
    if (pixels) this.sink.raster({ layer, pixels, box, matrix, clip, paint, blurred: null })
  }

  private densityOf(m: Matrix): number {
    return this.density * (Math.sqrt(Math.abs(m.m00 * m.m11 - m.m01 * m.m10)) || 1)
  }

  private picture(part: Layer, matrix: Matrix, box: Box): void {
    const pixels = partPixels(this.instance, part, box, this.densityOf(matrix))
    if (pixels) this.sink.raster({ layer: part, pixels, box, matrix, clip: null, paint: null, blurred: null })
  }

  private shadows(layer: Layer, matrix: Matrix, effects: readonly Effect[]): void {
    const box = drawnBounds(layer)
    const pixels = partPixels(this.instance, layer, box, this.densityOf(matrix), effects)
    if (pixels) this.sink.raster({ layer, pixels, box, matrix, clip: null, paint: null, blurred: null })
  }

  private backdrop(layer: Layer, matrix: Matrix, effect: Effect): void {
    const clip = transformPath(outline(layer).fill, matrix)
    const under = groundUnder(this.instance, this.roots, layer, matrix, effect, this.density)
    if (!under) return
    this.sink.raster({
      layer,
      pixels: under.pixels,
      box: under.box,
      matrix: IDENTITY,
      clip,
      paint: null,
      blurred: effect.radius ?? 0,
    })
  }

  private strokes(layer: Layer, m: Matrix, under: boolean): void {
    const paints = layer.get('strokePaints')
    if (isGroup(layer) || !paints.some(isShown)) return
    const scale = evenScale(m)
    if (this.sink.cutsStrokes && !under && scale !== null && this.cutStroke(layer, m, scale)) return
    for (const piece of strokePieces(layer, under)) {
      if (!piece.line) this.areas(layer, m, piece.path, paints, null)
      else if (scale === null) this.areas(layer, m, lineArea(kit(), piece.path, piece.line, 10), paints, null)
      else {
        const line = {
          ...piece.line,
          width: piece.line.width * scale,
          ...(piece.line.dash ? { dash: piece.line.dash.map((d) => d * scale) } : {}),
        }
        this.areas(layer, m, piece.path, paints, null, line)
      }
    }
  }

  /** A plain stroke inside or outside, cut off along the outline; false for all others. */
  private cutStroke(layer: Layer, m: Matrix, scale: number): boolean {
    const type = layer.get('type')
    if (type === 'TEXT' || type === 'TEXT_PATH') return false
    const { inner, outer } = strokeSplit(layer)
    const shape = outline(layer)
    const pieces = strokePieces(layer)
    if (inner === outer || !shape.filled || sideWeights(layer) || pieces.length !== 1 || pieces[0].line)
      return false
    const edge = transformPath(shape.fill, m)
    const far = 1e5
    const around = new Pen().move(-far, -far).line(far, -far).line(far, far).line(-far, far).close()
    this.open(layer, m, { clip: inner ? edge : around.add(edge).path(true) })
    const line = {
      width: (layer.get('strokeWeight') ?? 1) * 2 * scale,
      join: layer.get('strokeJoin'),
      miterLimit: layer.get('miterLimit'),
    }
    this.areas(layer, m, shape.line, layer.get('strokePaints'), null, line)
    this.sink.close()
    return true
  }

  private children(layer: Layer, m: Matrix): void {
    const type = layer.get('type')
    if (type === 'BOOLEAN_OPERATION' || layer.children.length === 0) return
    const clips = clipsChildren(layer)
    if (clips) this.open(layer, m, { clip: transformPath(outline(layer).fill, m) })
    if (type === 'TRANSFORM') {
      for (const place of repeatPlaces(contentBox(layer), layer.get('transformModifiers'))) {
        this.siblings(paintOrder(layer, layer.children), multiply(m, place))
      }
    } else this.siblings(paintOrder(layer, layer.children), m)
    if (clips) this.sink.close()
  }

  private siblings(layers: readonly Layer[], m: Matrix): void {
    let i = 0
    while (i < layers.length) {
      const layer = layers[i++]
      if (!layer.get('visible')) continue
      const at = multiply(m, layer.laid.transform)
      if (!layer.get('mask')) {
        this.layer(layer, at)
        continue
      }
      const shown: Layer[] = []
      while (i < layers.length && !(layers[i].get('mask') && layers[i].get('visible')))
        shown.push(layers[i++])
      if (shown.length === 0) continue
      const type = layer.get('maskType') ?? 'ALPHA'
      if (type === 'OUTLINE')
        this.open(layer, at, { clip: transformPath(inParent(layer, inkArea(layer)), m) })
      else this.open(layer, at, { mask: { type, write: () => this.layer(layer, at) } })
      this.siblings(shown, m)
      this.sink.close()
    }
  }
}

const isPlainBlur = (e: Effect): boolean => e.type === 'FOREGROUND_BLUR' && e.blurOpType !== 'PROGRESSIVE'

/** The one factor by which a matrix sizes lines; null when it squashes them. */
export function evenScale(m: Matrix): number | null {
  const a = Math.hypot(m.m00, m.m10)
  const b = Math.hypot(m.m01, m.m11)
  const skew = m.m00 * m.m01 + m.m10 * m.m11
  return Math.abs(a - b) < 1e-4 * a && Math.abs(skew) < 1e-4 * a * b ? a : null
}

/** An outer stroke beside an opaque fill lies under it, twice as wide, so that no seam shows between them. */
function strokesUnder(layer: Layer): boolean {
  const type = layer.get('type')
  return (
    type !== 'TEXT' &&
    type !== 'TEXT_PATH' &&
    layer.get('strokePaints').some(isShown) &&
    layer.get('fillPaints').some(isOpaque) &&
    strokeSplit(layer).outer === 1 &&
    !outline(layer).regions &&
    (layer.children.length === 0 || clipsChildren(layer))
  )
}
