import { isText } from '../../src/shared/document/kinds.ts'
import { boundsOf, IDENTITY, invert, multiply, translation } from '../../src/shared/geometry/matrix.ts'
import type { PathData } from '../../src/shared/look/path.ts'
import { Pen, pathBounds, transformPath } from '../../src/shared/look/path.ts'
import type { Effect, Paint, Vector } from '../../src/shared/schema/index.ts'
import { clipsChildren, paintsChildren, paintsItself, placeWithin } from '../doc/layers.ts'
import { type LineStyle, leavesHole, lineArea } from '../geom/ops.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { paintOrder } from '../layout/order.ts'
import { blends } from '../look/blend.ts'
import { drawnBounds } from '../look/bounds.ts'
import { type ColorLetters, colorLetters } from '../look/color-letters.ts'
import { isBackdropEffect, isPostEffect, isShadow, shadowColor } from '../look/effects.ts'
import { kit } from '../look/kit.ts'
import { mixes } from '../look/mixes.ts'
import { inParent, outline } from '../look/outline.ts'
import { drawsOf } from '../look/painter.ts'
import { isOpaque, isShown } from '../look/paints.ts'
import { contentBox, repeatPlaces } from '../look/repeat-places.ts'
import { castOf, castsOutline, cutShadow, cutsShadows } from '../look/shadows.ts'
import { inkArea, liesOutside, sideWeights, strokePieces, strokeSplit } from '../look/stroke.ts'
import { lettersHideGround, lettersOf } from '../look/text.ts'
import { variant } from '../look/variant.ts'
import { meet, reachesOut } from './ink-box.ts'
import { motifsIn } from './motifs.ts'
import { type Drawing, groundUnder, letterPixels, paintPixels, partPixels } from './parts.ts'
import type { Ground } from './pixels.ts'
import { type Figure, movedCentreLine, type PlainShape, plainShape } from './plain-shapes.ts'
import type { Target } from './target.ts'
import { pageGround } from './thumbnails.ts'

/** A picture inside a vector file, where the format knows no better. */
export interface Raster {
  readonly layer: Layer
  readonly draw: Drawing
  /** Where it lies, in the space of `matrix` */
  readonly box: Box
  readonly matrix: Matrix
  /** In root space */
  readonly clip: PathData | null
  /** The painted area it stands for */
  readonly area: Area | null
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
  /** The same path as a box or an ellipse, in layer space */
  readonly plain: PlainShape | null
  /** Set for a line: its style in root units, `path` being the line */
  readonly line: LineStyle | null
}

export interface Group {
  readonly layer: Layer
  readonly matrix: Matrix
  /** It stands for the whole layer, not for one step of painting it. */
  readonly whole: boolean
  readonly opacity: number
  readonly blendMode: string | undefined
  /** In root space */
  readonly clip: PathData | null
  readonly mask: { type: 'ALPHA' | 'LUMINANCE'; write(): void } | null
  /** Shadows and even blurs, for formats with filters */
  readonly effects: readonly Effect[]
  /** It only shows what an effect makes of the layer, which comes back from a file without it. */
  readonly aside: boolean
}

/** A format that takes a design piece by piece, back to front. */
export interface Sink {
  /** It can throw shadows and blur by itself. */
  readonly filters: boolean
  /** Pixels per root unit of the pictures in it */
  readonly density: number
  open(group: Group): void
  close(): void
  area(area: Area): void
  raster(picture: Raster): void
  /** True when it wrote the letters as text; lines under them follow as shapes. */
  text(layer: Layer, matrix: Matrix): boolean
  /** Letters written as text keep colours of their own. */
  readonly writesColors: boolean
  /** A text that is part of a picture, for formats in which it can still be found. */
  unseenText?(layer: Layer, matrix: Matrix): void
  /** Every layer that holds others is a group, not only those that change the picture. */
  readonly keepsGroups: boolean
  /** Strokes beside an edge are lines twice as wide, cut off there, instead of areas of their own. */
  readonly cutsStrokes: boolean
  /** True when it can paint this. */
  paints(paint: Paint): boolean
  /** Shows what is written inside a box in further places, for formats that keep such things as shapes. */
  repeat?(moves: readonly Vector[], box: Box, write: () => void): void
  /** Patterns with more motifs than this become an image. Without it there is no limit. */
  readonly mostRepeats?: number
}

/** Walks layers in painting order and hands their parts to a format. Root space starts at the export's corner. */
export class Visitor {
  private readonly place: Matrix
  private readonly roots: Target['layers']
  /** The colour under a whole page */
  private readonly ground: Ground | null
  /** The innermost layer around that is painted apart: what lies in it sees no other ground. */
  private apart: Target['layers'][number] | null = null

  constructor(
    private readonly instance: EngineInstance,
    private readonly sink: Sink,
    private readonly target: Target,
  ) {
    const { box, scale, layers, page } = target
    const ground = page && pageGround(page)
    this.ground = ground && ground.a > 0 ? ground : null
    this.place = multiply({ ...IDENTITY, m00: scale, m11: scale }, translation(-box.x, -box.y))
    this.roots = layers.map(({ layer, matrix }) => ({ layer, matrix: multiply(this.place, matrix) }))
  }

  walk(): void {
    // Masks that lie on a page hide their neighbours there; a layer exported by itself shows.
    const { page, box } = this.target
    if (page) {
      if (this.ground) this.pageColor(page, box, this.ground)
      this.siblings(page.children, this.place)
    } else for (const { layer, matrix } of this.roots) this.layer(layer, matrix)
  }

  private pageColor(layer: Layer, box: Box, color: Ground): void {
    const { x, y } = box
    // files are whole pixels wide
    const { scale } = this.target
    const [width, height] = [box.width, box.height].map((side) => Math.ceil(side * scale) / scale)
    const path = transformPath(
      new Pen()
        .move(x, y)
        .line(x + width, y)
        .line(x + width, y + height)
        .line(x, y + height)
        .close()
        .path(),
      this.place,
    )
    const plain = { x, y, width, height, oval: false, radius: 0 }
    this.sink.area({ layer, matrix: this.place, path, paint: { type: 'SOLID', color }, plain, line: null })
  }

  private layer(layer: Layer, m: Matrix): void {
    const opacity = Math.min(1, layer.get('opacity'))
    if (!(opacity > 0) || layer.get('type') === 'SLICE') return
    const effects = layer.get('effects').filter((e) => e.visible !== false)
    const { sink } = this
    for (const e of effects) if (isBackdropEffect(e)) this.backdrop(layer, m, e, opacity)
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
      this.unseenTexts(layer, m)
      if (apart) sink.close()
      return
    }
    const carrier =
      opacity < 1 && !effects.some((e) => !isBackdropEffect(e)) && carriesOpacity(layer, opacity)
    if (carrier) return this.content(carrier, m, [])
    const drops = effects.filter((e) => isShadow(e, 'DROP_SHADOW'))
    const inner = effects.filter((e) => isShadow(e, 'INNER_SHADOW'))
    const drawn = !sink.filters || mixesShadows(layer, drops)
    const cut = drops.length > 0 && !drawn && cutsShadows(castOf(layer))
    // those that a layer's picture throws lie over all of it, those of an outline over its fill alone
    const above = castsOutline(layer) ? [] : inner
    const filters = sink.filters
      ? [...(drawn || cut ? [] : drops), ...above, ...effects.filter(isPostEffect)]
      : []
    const apart =
      opacity < 1 ||
      blends(blendMode) ||
      filters.length > 0 ||
      blendMode === 'NORMAL' ||
      (sink.keepsGroups && paintsChildren(layer))
    if (apart) this.open(layer, m, { whole: true, opacity, blendMode, effects: filters })
    if (cut) for (const e of drops) this.cutShadow(layer, m, e)
    else if (drawn && drops.length > 0) this.shadows(layer, m, drops)
    const around = this.apart
    if (opacity < 1 || blends(blendMode) || effects.some((e) => !isBackdropEffect(e))) {
      const plain = variant(layer, { opacity: 1, blendMode: 'PASS_THROUGH', effects: [] })
      this.apart = { layer: plain, matrix: m }
    }
    this.content(layer, m, above.length > 0 ? [] : inner)
    this.apart = around
    if (!sink.filters && above.length > 0) this.shadows(layer, m, above)
    if (apart) sink.close()
  }

  /** The words that a picture shows, for those who look for them. */
  private unseenTexts(layer: Layer, m: Matrix): void {
    if (!this.sink.unseenText || !(layer.get('opacity') > 0)) return
    if (isText(layer.get('type'))) this.sink.unseenText(layer, m)
    const shown = paintOrder(layer, layer.children).filter((child) => child.get('visible'))
    for (const [i, child] of shown.entries()) {
      const next = shown[i + 1]
      const isEmptyMask = child.get('mask') && (!next || next.get('mask'))
      if (!isEmptyMask) this.unseenTexts(child, multiply(m, placeWithin(child)))
    }
  }

  private open(layer: Layer, matrix: Matrix, more: Partial<Group>): void {
    this.sink.open({
      layer,
      matrix,
      whole: false,
      opacity: 1,
      blendMode: undefined,
      clip: null,
      mask: null,
      effects: [],
      aside: false,
      ...more,
    })
  }

  private content(layer: Layer, m: Matrix, inner: readonly Effect[]): void {
    const strokes = !paintsItself(layer) ? [] : layer.get('strokePaints').filter(isShown)
    const scale = evenScale(m)
    const movable =
      strokes.length > 0 && scale !== null && !this.sink.cutsStrokes && !isText(layer.get('type'))
    const centre = movable ? movedCentreLine(layer) : null
    // Under an opaque stroke the fill ends at its middle: no seam shows, and both are one shape.
    const joined = centre && inner.length === 0 && strokes.some(isOpaque) ? centre : null
    const under = !joined && strokesUnder(layer)
    if (under) this.strokes(layer, m, true)
    const clips = paintsChildren(layer) && clipsChildren(layer) && (mixes(layer) || reachesOut(layer))
    const clip = clips ? transformPath(outline(layer).fill, m) : null
    // What blends in an opaque frame looks no further than its fill: both can be set apart under one clip.
    const grounded = clip !== null && mixes(layer) && layer.get('fillPaints').some(isOpaque)
    if (grounded) this.open(layer, m, { clip, blendMode: 'NORMAL' })
    const written = inner.length > 0 && this.sink.filters && !mixesShadows(layer, inner)
    const cut = written && cutsShadows(castOf(layer))
    const filters = written && !cut
    if (filters) this.open(layer, m, { effects: inner })
    if (joined) this.areas(layer, m, joined, layer.get('fillPaints'))
    else this.fills(layer, m)
    if (filters) this.sink.close()
    else if (cut) for (const e of inner) this.cutShadow(layer, m, e)
    else if (inner.length > 0) this.shadows(layer, m, inner)
    if (clip && !grounded) this.open(layer, m, { clip })
    this.children(layer, m)
    if (clip) this.sink.close()
    if (under) return
    if (centre) this.areas(layer, m, centre, strokes, scaledLine(centre.line, scale ?? 1))
    else this.strokes(layer, m, false)
  }

  private fills(layer: Layer, m: Matrix): void {
    if (!paintsItself(layer)) return
    if (isText(layer.get('type'))) {
      const written = this.sink.text(layer, m)
      const colored = colorLetters(layer)
      for (const { path, paints, decoration } of lettersOf(layer, colored))
        if (decoration || !written) this.areas(layer, m, free(path), paints)
      if (!written || !this.sink.writesColors) for (const each of colored) this.letterPicture(layer, m, each)
      return
    }
    const shape = outline(layer)
    const paints = layer.get('fillPaints')
    if (shape.regions)
      for (const r of shape.regions) this.areas(layer, m, free(r.path), r.style?.fillPaints ?? paints)
    else if (shape.filled) this.areas(layer, m, { path: shape.fill, plain: plainShape(layer) }, paints)
  }

  private areas(
    layer: Layer,
    matrix: Matrix,
    figure: Figure,
    paints: readonly Paint[],
    line: LineStyle | null = null,
  ): void {
    const path = transformPath(figure.path, matrix)
    const covered = () => (line ? lineArea(kit(), path, line, 10) : path)
    for (const paint of paints.filter(isShown)) {
      const area = { layer, matrix, paint, path, line, plain: figure.plain }
      if (this.pattern(area, covered)) continue
      if (!this.sink.paints(paint) || hangsOut(area, covered)) this.paintPicture(area, covered())
      // Pictures are cut out by an area: no format lays them along a line.
      else if (line && (paint.type === 'IMAGE' || paint.type === 'VIDEO'))
        this.sink.area({ ...area, ...free(covered()), line: null })
      else this.sink.area(area)
    }
  }

  /** A pattern's motifs as shapes, cut out by the area; false where the format or the pattern needs a picture. */
  private pattern({ layer, matrix, paint }: Area, covered: () => PathData): boolean {
    const { sink } = this
    if (!sink.repeat || paint.type !== 'PATTERN') return false
    const clip = covered()
    const b = pathBounds(transformPath(clip, invert(matrix)))
    const motifs = b && motifsIn(paint, layer, { x: b.x0, y: b.y0, width: b.x1 - b.x0, height: b.y1 - b.y0 })
    if (!motifs || motifs.places.length > (sink.mostRepeats ?? Infinity)) return false
    const { source, ground } = motifs
    if (source.node.page) this.instance.open(source.node.page)
    const [first, ...others] = motifs.places.map((place) => multiply(matrix, place))
    if (!first) return true
    const { x, y, width, height } = drawnBounds(source)
    const blendMode = blends(paint.blendMode) ? paint.blendMode : 'NORMAL'
    this.open(layer, matrix, { clip, opacity: paint.opacity ?? 1, blendMode })
    if (ground) sink.area({ layer, matrix, paint: ground, path: clip, line: null, plain: null })
    const moves = [first, ...others].map(({ m02, m12 }) => ({ x: m02 - first.m02, y: m12 - first.m12 }))
    sink.repeat(moves, boundsOf(first, x, y, width, height), () => this.layer(source, first))
    sink.close()
    return true
  }

  /** A paint no vector format has: its picture, cut out by the shape. Strokes take it beyond the layer's box. */
  private paintPicture(area: Area, clip: PathData): void {
    const { layer, matrix, paint } = area
    const b = pathBounds(transformPath(clip, invert(matrix)))
    if (!b) return
    const [x, y] = [Math.floor(b.x0 + 1e-3), Math.floor(b.y0 + 1e-3)]
    const box = { x, y, width: Math.ceil(b.x1 - 1e-3) - x, height: Math.ceil(b.y1 - 1e-3) - y }
    const draw = paintPixels(this.instance, layer, paint, box, this.densityOf(matrix))
    if (draw) this.sink.raster({ layer, draw, box, matrix, clip, area, blurred: null })
  }

  private densityOf(m: Matrix): number {
    return this.sink.density * (Math.sqrt(Math.abs(m.m00 * m.m11 - m.m01 * m.m10)) || 1)
  }

  private picture(part: Layer, matrix: Matrix, box: Box): void {
    const draw = partPixels(this.instance, part, box, this.densityOf(matrix))
    if (draw) this.sink.raster({ layer: part, draw, box, matrix, clip: null, area: null, blurred: null })
  }

  private letterPicture(layer: Layer, matrix: Matrix, letters: ColorLetters): void {
    const draw = letterPixels(this.instance, layer, letters, this.densityOf(matrix))
    const { box } = letters
    if (draw) this.sink.raster({ layer, draw, box, matrix, clip: null, area: null, blurred: null })
  }

  private shadows(layer: Layer, matrix: Matrix, effects: readonly Effect[]): void {
    const box = drawnBounds(layer)
    // one that blends is a picture of its own: it has to see what lies under it
    const mixes = mixesShadows(layer, effects)
    for (const part of mixes ? effects.map((e) => [e]) : [effects]) {
      const blendMode = mixes ? part[0].blendMode : undefined
      const draw = partPixels(this.instance, layer, box, this.densityOf(matrix), part.map(unblended))
      if (!draw) continue
      if (blends(blendMode)) this.open(layer, matrix, { blendMode })
      this.sink.raster({ layer, draw, box, matrix, clip: null, area: null, blurred: null })
      if (blends(blendMode)) this.sink.close()
    }
  }

  /**
   * A shadow as a shape of its own, cut off along the layer's edge. No filter can do it: in the picture of a
   * see-through layer its edge looks like its middle.
   */
  private cutShadow(layer: Layer, m: Matrix, effect: Effect): void {
    const { path, clip } = cutShadow(effect, layer)
    if (path.verbs.length === 0) return
    const { radius = 0, color } = effect
    const inner = isShadow(effect, 'INNER_SHADOW')
    const blur: Effect = { type: 'FOREGROUND_BLUR', radius }
    // the blur needs the room that the shadow takes
    const cast = variant(layer, { name: 'Shadow', effects: [inner ? blur : effect] })
    this.open(cast, m, { clip: clip && transformPath(clip, m), aside: true })
    if (radius > 0) this.open(cast, m, { effects: [blur] })
    const [r, g, b, a] = shadowColor(color)
    const paint: Paint = { type: 'SOLID', color: { r, g, b, a } }
    this.areas(cast, m, free(path), [paint])
    if (radius > 0) this.sink.close()
    this.sink.close()
  }

  private backdrop(layer: Layer, matrix: Matrix, effect: Effect, opacity: number): void {
    const clip = transformPath(outline(layer).fill, matrix)
    // The effect takes in what lies beside the layer too, as far as the export goes.
    const by = (effect.radius ?? 0) * 1.5 + (effect.refractionRadius ?? 0)
    const { x: w, y: h } = layer.laid.size
    const { x, y, width, height } = this.target.box
    const box = meet(
      boundsOf(matrix, -by, -by, w + by * 2, h + by * 2),
      boundsOf(this.place, x, y, width, height),
    )
    const { instance, sink, apart } = this
    const [roots, ground] = apart ? [[apart], null] : [this.roots, this.ground]
    const draw = box && groundUnder(instance, roots, layer, box, effect, sink.density, ground)
    if (!draw) return
    if (opacity < 1) this.open(layer, matrix, { opacity })
    this.sink.raster({
      layer,
      draw,
      box,
      matrix: IDENTITY,
      clip,
      area: null,
      blurred: effect.radius ?? 0,
    })
    if (opacity < 1) this.sink.close()
  }

  private strokes(layer: Layer, m: Matrix, under: boolean): void {
    const paints = layer.get('strokePaints')
    if (!paintsItself(layer) || !paints.some(isShown)) return
    const scale = evenScale(m)
    if (this.sink.cutsStrokes && !under && scale !== null && this.cutStroke(layer, m, scale)) return
    for (const { path, line } of strokePieces(layer, under)) {
      if (!line) this.areas(layer, m, free(path), paints)
      // whoever draws the file would leave the same hole as the drawing library
      else if (scale === null || leavesHole(kit(), path, line))
        this.areas(layer, m, free(lineArea(kit(), path, line, 10)), paints)
      else {
        const plain = path === outline(layer).line ? plainShape(layer) : null
        // The dashes of a format's own round box would begin at another place.
        this.areas(
          layer,
          m,
          line.dash && plain?.radius ? free(path) : { path, plain },
          paints,
          scaledLine(line, scale),
        )
      }
    }
  }

  /** A plain stroke inside or outside, cut off along the outline; false for all others. */
  private cutStroke(layer: Layer, m: Matrix, scale: number): boolean {
    if (isText(layer.get('type'))) return false
    const { inner, outer } = strokeSplit(layer)
    const shape = outline(layer)
    const pieces = strokePieces(layer)
    if (inner === outer || !shape.filled || sideWeights(layer) || pieces.length !== 1 || pieces[0].line)
      return false
    // The room between two long ellipses isn't equally wide all round, as a line is.
    if (shape.oval && !movedCentreLine(layer)) return false
    const line = pieces[0].kept?.style ?? { width: layer.get('strokeWeight') * 2 }
    if (leavesHole(kit(), shape.line, line)) return false
    const edge = transformPath(shape.fill, m)
    const drawn = drawnBounds(layer)
    const { x, y, width, height } = boundsOf(m, drawn.x - 1, drawn.y - 1, drawn.width + 2, drawn.height + 2)
    const around = new Pen()
      .move(x, y)
      .line(x + width, y)
      .line(x + width, y + height)
      .line(x, y + height)
      .close()
    this.open(layer, m, { clip: inner ? edge : around.add(edge).path(true) })
    this.areas(
      layer,
      m,
      { path: shape.line, plain: plainShape(layer) },
      layer.get('strokePaints'),
      scaledLine(line, scale),
    )
    this.sink.close()
    return true
  }

  private children(layer: Layer, m: Matrix): void {
    const type = layer.get('type')
    if (!paintsChildren(layer)) return
    if (type === 'TRANSFORM') {
      for (const place of repeatPlaces(contentBox(layer), layer.get('transformModifiers'))) {
        this.siblings(paintOrder(layer, layer.children), multiply(m, place))
      }
    } else this.siblings(paintOrder(layer, layer.children), m)
  }

  private siblings(layers: readonly Layer[], m: Matrix): void {
    let i = 0
    while (i < layers.length) {
      const layer = layers[i++]
      if (!layer.get('visible')) continue
      const at = multiply(m, placeWithin(layer))
      if (!layer.get('mask')) {
        this.layer(layer, at)
        continue
      }
      const shown: Layer[] = []
      while (i < layers.length && !(layers[i].get('mask') && layers[i].get('visible')))
        shown.push(layers[i++])
      if (shown.length === 0) continue
      const type = layer.get('maskType') ?? 'ALPHA'
      if (type === 'OUTLINE' || (type === 'ALPHA' && isOpaqueMask(layer)))
        this.open(layer, at, {
          clip: transformPath(inParent(layer, inkArea(layer)), m),
          // an alpha mask keeps what it shows from mixing with what lies under it
          blendMode: type === 'ALPHA' && shown.some(mixesWithGround) ? 'NORMAL' : undefined,
        })
      else this.open(layer, at, { mask: { type, write: () => this.layer(layer, at) } })
      this.siblings(shown, m)
      this.sink.close()
      // what lies behind a word shows it
      this.unseenTexts(layer, at)
    }
  }
}

/**
 * A layer of one paint that mixes with what lies under it, at its opacity: in a group of its own it would find nothing
 * there. Null for all others.
 */
function carriesOpacity(layer: Layer, opacity: number): Layer | null {
  const mode = layer.get('blendMode')
  if (blends(mode) || mode === 'NORMAL' || !mixes(layer) || !paintsItself(layer)) return null
  const styles = [layer.get('textData'), layer.get('vectorData')].flatMap((d) => d?.styleOverrideTable ?? [])
  if (styles.some(({ fillPaints }) => fillPaints)) return null
  const [fills, strokes] = [layer.get('fillPaints'), layer.get('strokePaints')]
  if (drawsOf(layer, fills.filter(isShown), strokes.filter(isShown)) > 1) return null
  const faint = (paints: readonly Paint[]) =>
    paints.map((paint) => ({ ...paint, opacity: (paint.opacity ?? 1) * opacity }))
  return variant(layer, { opacity: 1, fillPaints: faint(fills), strokePaints: faint(strokes) })
}

/** Whether an alpha mask shows all inside its outline, as a clip does. Unlike masks, clips come back from SVG files. */
function isOpaqueMask(layer: Layer): boolean {
  const strokes = layer.get('strokePaints').filter(isShown)
  if (layer.get('opacity') < 1 || layer.get('effects').some((effect) => effect.visible !== false))
    return false
  if (strokes.length > 0 && !strokes.some(isOpaque)) return false
  if (isText(layer.get('type'))) return lettersHideGround(layer) && colorLetters(layer).length === 0
  const { filled, regions } = outline(layer)
  const isShape = paintsItself(layer) && (!paintsChildren(layer) || clipsChildren(layer))
  return isShape && filled && !regions && layer.get('fillPaints').some(isOpaque)
}

const mixesWithGround = (layer: Layer): boolean => blends(layer.get('blendMode')) || mixes(layer)

/** Shadows of outlines blend with what lies under them, those of pictures with nothing. */
const mixesShadows = (layer: Layer, shadows: readonly Effect[]): boolean =>
  shadows.some(({ blendMode }) => blends(blendMode)) && castsOutline(layer)

/** Pictures end with the layer's box in files, while lines and letters that reach beyond it go on in their colours. */
function hangsOut({ layer, matrix, paint }: Area, covered: () => PathData): boolean {
  const isPicture = paint.type === 'IMAGE' || paint.type === 'VIDEO'
  if (!isPicture || paint.imageScaleMode === 'TILE') return false
  const b = pathBounds(transformPath(covered(), invert(matrix)))
  const { x: w, y: h } = layer.laid.size
  return b !== null && (b.x0 < -0.5 || b.y0 < -0.5 || b.x1 > w + 0.5 || b.y1 > h + 0.5)
}

const unblended = (effect: Effect): Effect => ({ ...effect, blendMode: 'NORMAL' })

const free = (path: PathData): Figure => ({ path, plain: null })

const scaledLine = (line: LineStyle, scale: number): LineStyle => ({
  ...line,
  width: line.width * scale,
  ...(line.dash && { dash: line.dash.map((length) => length * scale) }),
})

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
  return (
    layer.get('strokePaints').some(isShown) &&
    (isText(layer.get('type')) ? lettersHideGround(layer) : layer.get('fillPaints').some(isOpaque)) &&
    liesOutside(layer) &&
    !outline(layer).regions &&
    (layer.children.length === 0 || clipsChildren(layer))
  )
}
