import { isText } from '../../src/shared/document/layer-kinds.ts'
import {
  IDENTITY_MATRIX,
  invert,
  multiply,
  transformedBounds,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import type { PathData } from '../../src/shared/look/path-data.ts'
import { PathBuilder, pathBounds, transformPath } from '../../src/shared/look/path-data.ts'
import type { Effect, Paint, Vector } from '../../src/shared/schema/index.ts'
import { clipsChildren, hasOwnPaints, paintsChildren, visibleTransformInParent } from '../doc/layer-tree.ts'
import { hasStrokeHole, type LineStyle, outlineOfStroke } from '../geom/path-operations.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { dependsOnBackground } from '../look/background-dependence.ts'
import { mixesWithBackground } from '../look/blend.ts'
import { type ColorGlyphs, colorGlyphsOf } from '../look/color-glyphs.ts'
import { isBackdropEffect, isPostEffect, isShadow, shadowColor } from '../look/effects.ts'
import { kit } from '../look/kit.ts'
import { layerWithFields } from '../look/layer-variant.ts'
import { outlineOf, toParentCoordinates } from '../look/outline.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { countDrawingOperations } from '../look/painter.ts'
import { isOpaqueColor, isVisiblePaint } from '../look/paints.ts'
import { childrenBoxOf, computeCopyTransforms } from '../look/repeat-transforms.ts'
import { castsOutlineShadow, mustClipShadows, shadowPathAndClip, shadowTraitsOf } from '../look/shadows.ts'
import {
  fillAndStrokeArea,
  isStrokeOutside,
  strokePartsOf,
  strokeSharesOf,
  strokeWeightsOfSides,
} from '../look/stroke.ts'
import { isTextOpaque, textOutlinesByStyle } from '../look/text.ts'
import {
  type DeferredImage,
  deferBackdropImage,
  deferColorGlyphImage,
  deferLayerImage,
  deferPaintImage,
} from './embedded-images.ts'
import { clipCutsContent, intersectionOfBoxes } from './painted-bounds.ts'
import { patternRepetitionsIn } from './pattern-repetitions.ts'
import type { BackgroundColor } from './pixels.ts'
import { asPlainShape, centreLineOfStroke, type PlainShape, type ShapePath } from './plain-shapes.ts'
import type { ExportTarget } from './target.ts'
import { pageBackgroundOf } from './thumbnails.ts'

/** An image inside a vector file, for content that the format can't describe. */
export interface RasterImage {
  readonly layer: Layer
  readonly draw: DeferredImage
  /** The image's box, in the coordinates before `matrix` is applied. */
  readonly box: Box
  readonly matrix: Matrix
  /** The outline that cuts out the image, in the export's coordinates. */
  readonly clip: PathData | null
  /** The painted area that the image replaces, if it shows a single paint. */
  readonly area: PaintedArea | null
  /** The blur radius, if the image shows the blurred background of a layer. */
  readonly blurred: number | null
}

export interface PaintedArea {
  readonly layer: Layer
  /** Matrix from the layer's coordinates to those of the export. */
  readonly matrix: Matrix
  /** The area's outline, or the line itself if `line` is set. In the export's coordinates. */
  readonly path: PathData
  readonly paint: Paint
  /** Set if the path is a rectangle or an ellipse. In the layer's coordinates. */
  readonly plain: PlainShape | null
  /** Style of the stroke along the path, in the export's units. Null for a filled area. */
  readonly line: LineStyle | null
}

export interface Group {
  readonly layer: Layer
  readonly matrix: Matrix
  /** Whether the group contains the whole layer. Otherwise it contains only one of its parts, such as the fill. */
  readonly whole: boolean
  readonly opacity: number
  readonly blendMode: string | undefined
  /** The outline that cuts off the group's content, in the export's coordinates. */
  readonly clip: PathData | null
  readonly mask: { type: 'ALPHA' | 'LUMINANCE'; write(): void } | null
  /** Shadows and uniform blurs, if the format supports filters. */
  readonly effects: readonly Effect[]
  /** Whether the group only contains the shape of a shadow. Importing the file must not create a layer from it. */
  readonly isShadowShape: boolean
}

/**
 * Writes a vector format such as SVG or PDF. It receives the parts of the exported layers one after the other, from
 * back to front.
 */
export interface VectorWriter {
  /** Whether the format itself supports shadows and blurs. */
  readonly supportsFilters: boolean
  /** Resolution of embedded images, in pixels per unit of the export. */
  readonly density: number
  openGroup(group: Group): void
  closeGroup(): void
  writeArea(area: PaintedArea): void
  writeImage(picture: RasterImage): void
  /**
   * Writes a layer's characters as text. Returns false if the caller must draw them as shapes. Underlines are always
   * drawn as shapes.
   */
  writeText(layer: Layer, matrix: Matrix): boolean
  /** Whether written text can contain characters of colour fonts, such as emoji. If not, they are added as images. */
  readonly writesColorGlyphs: boolean
  /** Adds invisible text over an image that shows the layer, for formats in which text can be searched. */
  writeInvisibleText?(layer: Layer, matrix: Matrix): void
  /**
   * Whether every layer with children becomes a group. If not, groups are only written where they affect the
   * appearance, for example because of their opacity.
   */
  readonly keepsGroups: boolean
  /**
   * Whether an inner or outer stroke is exported as a centred one of double width, with one half cut off. Otherwise its
   * area is exported.
   */
  readonly cutsStrokes: boolean
  /** Whether the format can describe this paint. If not, it is exported as an image. */
  supportsPaint(paint: Paint): boolean
  /**
   * Shows the content that `write` creates within a box, and repeats it at other positions. Missing in formats that
   * can't repeat shapes.
   */
  repeat?(moves: readonly Vector[], box: Box, write: () => void): void
  /**
   * Maximum number of repetitions of a pattern. A pattern with more is exported as an image. Undefined if there is no
   * limit.
   */
  readonly maxRepeats?: number
}

/**
 * Goes through the exported layers in painting order and passes their parts to the writer of a vector format. The
 * export's coordinates start at its top left corner.
 */
export class ExportVisitor {
  private readonly pageToExport: Matrix
  private readonly roots: ExportTarget['layers']
  /** The page's background colour, if a whole page is exported. */
  private readonly pageBackground: BackgroundColor | null
  /**
   * The innermost ancestor that is painted as a separate group. Background blurs inside this group can only show the
   * group's content.
   */
  private isolatedAncestor: ExportTarget['layers'][number] | null = null

  constructor(
    private readonly instance: EngineInstance,
    private readonly writer: VectorWriter,
    private readonly target: ExportTarget,
  ) {
    const { box, scale, layers, page } = target
    const ground = page && pageBackgroundOf(page)
    this.pageBackground = ground && ground.a > 0 ? ground : null
    this.pageToExport = multiply({ ...IDENTITY_MATRIX, m00: scale, m11: scale }, translation(-box.x, -box.y))
    this.roots = layers.map(({ layer, matrix }) => ({ layer, matrix: multiply(this.pageToExport, matrix) }))
  }

  exportAll(): void {
    // On a page, a mask hides parts of its siblings. When a mask layer itself is exported, it is drawn like any other
    // layer.
    const { page, box } = this.target
    if (page) {
      if (this.pageBackground) this.exportPageColor(page, box, this.pageBackground)
      this.exportSiblings(page.children, this.pageToExport)
    } else for (const { layer, matrix } of this.roots) this.exportLayer(layer, matrix)
  }

  private exportPageColor(layer: Layer, box: Box, color: BackgroundColor): void {
    const { x, y } = box
    // The file's size is rounded up to whole pixels, and the background must cover all of it.
    const { scale } = this.target
    const [width, height] = [box.width, box.height].map((side) => Math.ceil(side * scale) / scale)
    const path = transformPath(
      new PathBuilder()
        .moveTo(x, y)
        .lineTo(x + width, y)
        .lineTo(x + width, y + height)
        .lineTo(x, y + height)
        .close()
        .path(),
      this.pageToExport,
    )
    const plain = { x, y, width, height, oval: false, radius: 0 }
    this.writer.writeArea({
      layer,
      matrix: this.pageToExport,
      path,
      paint: { type: 'SOLID', color },
      plain,
      line: null,
    })
  }

  private exportLayer(layer: Layer, m: Matrix): void {
    const opacity = Math.min(1, layer.get('opacity'))
    if (!(opacity > 0) || layer.get('type') === 'SLICE') return
    const effects = layer.get('effects').filter((e) => e.visible !== false)
    const { writer } = this
    for (const e of effects) if (isBackdropEffect(e)) this.exportBackdrop(layer, m, e, opacity)
    const mustBeImage = effects.filter(isPostEffect).some((e) => !writer.supportsFilters || !isPlainBlur(e))
    const blendMode = layer.get('blendMode')
    if (mustBeImage) {
      const needsGroup = opacity < 1 || mixesWithBackground(blendMode)
      if (needsGroup) this.openGroup(layer, m, { opacity, blendMode })
      const withoutOpacity = layerWithFields(layer, {
        opacity: 1,
        blendMode: 'PASS_THROUGH',
        effects: effects.filter((e) => !isBackdropEffect(e)),
      })
      this.exportLayerAsImage(withoutOpacity, m, paintedBoundsOf(withoutOpacity))
      this.addInvisibleTexts(layer, m)
      if (needsGroup) writer.closeGroup()
      return
    }
    const withOpacityInFill =
      opacity < 1 && !effects.some((e) => !isBackdropEffect(e)) && withOpacityInPaint(layer, opacity)
    if (withOpacityInFill) return this.exportContent(withOpacityInFill, m, [])
    const dropShadows = effects.filter((e) => isShadow(e, 'DROP_SHADOW'))
    const innerShadows = effects.filter((e) => isShadow(e, 'INNER_SHADOW'))
    const exportsAsImages = !writer.supportsFilters || hasBlendingShadows(layer, dropShadows)
    const exportsAsShapes =
      dropShadows.length > 0 && !exportsAsImages && mustClipShadows(shadowTraitsOf(layer))
    // If the shadows follow the layer's outline, its inner shadows are painted over the fill only. Otherwise they are
    // painted over the layer's whole content, so the filter must apply to the whole group.
    const shadowsAboveContent = castsOutlineShadow(layer) ? [] : innerShadows
    const filters = writer.supportsFilters
      ? [
          ...(exportsAsImages || exportsAsShapes ? [] : dropShadows),
          ...shadowsAboveContent,
          ...effects.filter(isPostEffect),
        ]
      : []
    // A shadow that follows the layer's whole content keeps this content from blending with the background. A filter
    // does this by itself.
    const isIsolatedByShadow =
      filters.length === 0 &&
      dropShadows.length + innerShadows.length > 0 &&
      !castsOutlineShadow(layer) &&
      dependsOnBackground(layer)
    const groupMode = isIsolatedByShadow && !mixesWithBackground(blendMode) ? 'NORMAL' : blendMode
    const needsGroup =
      opacity < 1 ||
      mixesWithBackground(blendMode) ||
      filters.length > 0 ||
      groupMode === 'NORMAL' ||
      (writer.keepsGroups && paintsChildren(layer))
    if (needsGroup) this.openGroup(layer, m, { whole: true, opacity, blendMode: groupMode, effects: filters })
    if (exportsAsShapes) for (const e of dropShadows) this.exportCutShadow(layer, m, e)
    else if (exportsAsImages && dropShadows.length > 0) this.exportShadowsAsImages(layer, m, dropShadows)
    const outerAncestor = this.isolatedAncestor
    if (opacity < 1 || mixesWithBackground(blendMode) || effects.some((e) => !isBackdropEffect(e))) {
      const plain = layerWithFields(layer, { opacity: 1, blendMode: 'PASS_THROUGH', effects: [] })
      this.isolatedAncestor = { layer: plain, matrix: m }
    }
    this.exportContent(layer, m, shadowsAboveContent.length > 0 ? [] : innerShadows)
    this.isolatedAncestor = outerAncestor
    if (!writer.supportsFilters && shadowsAboveContent.length > 0)
      this.exportShadowsAsImages(layer, m, shadowsAboveContent)
    if (needsGroup) writer.closeGroup()
  }

  /** Adds the texts of a layer that is exported as an image, so that they can be searched. */
  private addInvisibleTexts(layer: Layer, m: Matrix): void {
    if (!this.writer.writeInvisibleText || !(layer.get('opacity') > 0)) return
    if (isText(layer.get('type'))) this.writer.writeInvisibleText(layer, m)
    const shown = childrenInPaintOrder(layer, layer.children).filter((child) => child.get('visible'))
    for (const [i, child] of shown.entries()) {
      const next = shown[i + 1]
      const isEmptyMask = child.get('mask') && (!next || next.get('mask'))
      if (!isEmptyMask) this.addInvisibleTexts(child, multiply(m, visibleTransformInParent(child)))
    }
  }

  private openGroup(layer: Layer, matrix: Matrix, more: Partial<Group>): void {
    this.writer.openGroup({
      layer,
      matrix,
      whole: false,
      opacity: 1,
      blendMode: undefined,
      clip: null,
      mask: null,
      effects: [],
      isShadowShape: false,
      ...more,
    })
  }

  private exportContent(layer: Layer, m: Matrix, innerShadows: readonly Effect[]): void {
    const strokes = !hasOwnPaints(layer) ? [] : layer.get('strokePaints').filter(isVisiblePaint)
    const scale = uniformScaleOf(m)
    const canMoveStroke =
      strokes.length > 0 && scale !== null && !this.writer.cutsStrokes && !isText(layer.get('type'))
    const centre = canMoveStroke ? centreLineOfStroke(layer) : null
    // If the stroke is opaque, the fill is reduced to the stroke's centre line. No seam is visible then, and the file
    // can contain fill and stroke as one shape.
    const fillAndStrokeShape =
      centre && innerShadows.length === 0 && strokes.some(isOpaqueColor) ? centre : null
    const strokesFirst = !fillAndStrokeShape && canPaintStrokeUnderFill(layer)
    if (strokesFirst) this.exportStrokes(layer, m, true)
    const clips =
      paintsChildren(layer) && clipsChildren(layer) && (dependsOnBackground(layer) || clipCutsContent(layer))
    const clip = clips ? transformPath(outlineOf(layer).fill, m) : null
    // In a frame with an opaque fill, children with a blend mode only blend with that fill. So the fill and the
    // children are exported as one separate group, which the frame clips.
    const clipsFillAndChildren =
      clip !== null && dependsOnBackground(layer) && layer.get('fillPaints').some(isOpaqueColor)
    if (clipsFillAndChildren) this.openGroup(layer, m, { clip, blendMode: 'NORMAL' })
    const canUseFilter =
      innerShadows.length > 0 && this.writer.supportsFilters && !hasBlendingShadows(layer, innerShadows)
    const exportsAsShapes = canUseFilter && mustClipShadows(shadowTraitsOf(layer))
    const usesFilter = canUseFilter && !exportsAsShapes
    if (usesFilter) this.openGroup(layer, m, { effects: innerShadows })
    if (fillAndStrokeShape) this.exportAreas(layer, m, fillAndStrokeShape, layer.get('fillPaints'))
    else this.exportFills(layer, m)
    if (usesFilter) this.writer.closeGroup()
    else if (exportsAsShapes) for (const e of innerShadows) this.exportCutShadow(layer, m, e)
    else if (innerShadows.length > 0) this.exportShadowsAsImages(layer, m, innerShadows)
    if (clip && !clipsFillAndChildren) this.openGroup(layer, m, { clip })
    this.exportChildren(layer, m)
    if (clip) this.writer.closeGroup()
    if (strokesFirst) return
    if (centre) this.exportAreas(layer, m, centre, strokes, scaledLine(centre.line, scale ?? 1))
    else this.exportStrokes(layer, m, false)
  }

  private exportFills(layer: Layer, m: Matrix): void {
    if (!hasOwnPaints(layer)) return
    if (isText(layer.get('type'))) {
      const written = this.writer.writeText(layer, m)
      const colored = colorGlyphsOf(layer)
      for (const { path, paints, decoration } of textOutlinesByStyle(layer, colored))
        if (decoration || !written) this.exportAreas(layer, m, plainPath(path), paints)
      if (!written || !this.writer.writesColorGlyphs)
        for (const each of colored) this.exportCharactersAsImage(layer, m, each)
      return
    }
    const shape = outlineOf(layer)
    const paints = layer.get('fillPaints')
    if (shape.regions)
      for (const r of shape.regions)
        this.exportAreas(layer, m, plainPath(r.path), r.style?.fillPaints ?? paints)
    else if (shape.filled)
      this.exportAreas(layer, m, { path: shape.fill, plain: asPlainShape(layer) }, paints)
  }

  private exportAreas(
    layer: Layer,
    matrix: Matrix,
    figure: ShapePath,
    paints: readonly Paint[],
    line: LineStyle | null = null,
  ): void {
    const path = transformPath(figure.path, matrix)
    const covered = () => (line ? outlineOfStroke(kit(), path, line, 10) : path)
    for (const paint of paints.filter(isVisiblePaint)) {
      const area = { layer, matrix, paint, path, line, plain: figure.plain }
      if (this.exportPattern(area, covered)) continue
      if (!this.writer.supportsPaint(paint) || imageExtendsBeyondLayer(area, covered))
        this.exportPaintAsImage(area, covered())
      // No format can draw an image along a stroke. So the image is drawn over the stroke's whole area and cut out by
      // it.
      else if (line && (paint.type === 'IMAGE' || paint.type === 'VIDEO'))
        this.writer.writeArea({ ...area, ...plainPath(covered()), line: null })
      else this.writer.writeArea(area)
    }
  }

  /** Exports a pattern as repeated shapes, cut out by the area. Returns false if it must be exported as an image. */
  private exportPattern({ layer, matrix, paint }: PaintedArea, covered: () => PathData): boolean {
    const { writer } = this
    if (!writer.repeat || paint.type !== 'PATTERN') return false
    const clip = covered()
    const b = pathBounds(transformPath(clip, invert(matrix)))
    const motifs =
      b && patternRepetitionsIn(paint, layer, { x: b.x0, y: b.y0, width: b.x1 - b.x0, height: b.y1 - b.y0 })
    if (!motifs || motifs.places.length > (writer.maxRepeats ?? Infinity)) return false
    const { source, ground } = motifs
    if (source.node.page) this.instance.preparePageLayout(source.node.page)
    const [first, ...others] = motifs.places.map((place) => multiply(matrix, place))
    if (!first) return true
    const { x, y, width, height } = paintedBoundsOf(source)
    const blendMode = mixesWithBackground(paint.blendMode) ? paint.blendMode : 'NORMAL'
    this.openGroup(layer, matrix, { clip, opacity: paint.opacity ?? 1, blendMode })
    if (ground) writer.writeArea({ layer, matrix, paint: ground, path: clip, line: null, plain: null })
    const moves = [first, ...others].map(({ m02, m12 }) => ({ x: m02 - first.m02, y: m12 - first.m12 }))
    writer.repeat(moves, transformedBounds(first, x, y, width, height), () => this.exportLayer(source, first))
    writer.closeGroup()
    return true
  }

  /**
   * Exports a paint that the vector format can't describe: as an image, cut out by the area's outline. The image may
   * extend beyond the layer's box if the paint is that of a stroke.
   */
  private exportPaintAsImage(area: PaintedArea, clip: PathData): void {
    const { layer, matrix, paint } = area
    const b = pathBounds(transformPath(clip, invert(matrix)))
    if (!b) return
    const [x, y] = [Math.floor(b.x0 + 1e-3), Math.floor(b.y0 + 1e-3)]
    const box = { x, y, width: Math.ceil(b.x1 - 1e-3) - x, height: Math.ceil(b.y1 - 1e-3) - y }
    const draw = deferPaintImage(this.instance, layer, paint, box, this.densityOf(matrix))
    if (draw) this.writer.writeImage({ layer, draw, box, matrix, clip, area, blurred: null })
  }

  private densityOf(m: Matrix): number {
    return this.writer.density * (Math.sqrt(Math.abs(m.m00 * m.m11 - m.m01 * m.m10)) || 1)
  }

  private exportLayerAsImage(part: Layer, matrix: Matrix, box: Box): void {
    const draw = deferLayerImage(this.instance, part, box, this.densityOf(matrix))
    if (draw)
      this.writer.writeImage({ layer: part, draw, box, matrix, clip: null, area: null, blurred: null })
  }

  private exportCharactersAsImage(layer: Layer, matrix: Matrix, letters: ColorGlyphs): void {
    const draw = deferColorGlyphImage(this.instance, layer, letters, this.densityOf(matrix))
    const { box } = letters
    if (draw) this.writer.writeImage({ layer, draw, box, matrix, clip: null, area: null, blurred: null })
  }

  private exportShadowsAsImages(layer: Layer, matrix: Matrix, effects: readonly Effect[]): void {
    const box = paintedBoundsOf(layer)
    // Each shadow with a blend mode needs a separate image, because it blends with the content behind it.
    const mixes = hasBlendingShadows(layer, effects)
    for (const part of mixes ? effects.map((e) => [e]) : [effects]) {
      const blendMode = mixes ? part[0].blendMode : undefined
      const draw = deferLayerImage(
        this.instance,
        layer,
        box,
        this.densityOf(matrix),
        part.map(withoutBlendMode),
      )
      if (!draw) continue
      if (mixesWithBackground(blendMode)) this.openGroup(layer, matrix, { blendMode })
      this.writer.writeImage({ layer, draw, box, matrix, clip: null, area: null, blurred: null })
      if (mixesWithBackground(blendMode)) this.writer.closeGroup()
    }
  }

  /**
   * Exports a shadow as a separate shape, cut off at the layer's edge. A filter can't do this: it can't distinguish the
   * edge of a semi-transparent layer from its inside.
   */
  private exportCutShadow(layer: Layer, m: Matrix, effect: Effect): void {
    const { path, clip } = shadowPathAndClip(effect, layer)
    if (path.verbs.length === 0) return
    const { radius = 0, color } = effect
    const inner = isShadow(effect, 'INNER_SHADOW')
    const blur: Effect = { type: 'FOREGROUND_BLUR', radius }
    // The filter's size is computed from the layer's effects, so the copy keeps an effect that needs enough space for
    // the whole shadow.
    const cast = layerWithFields(layer, { name: 'Shadow', effects: [inner ? blur : effect] })
    this.openGroup(cast, m, { clip: clip && transformPath(clip, m), isShadowShape: true })
    if (radius > 0) this.openGroup(cast, m, { effects: [blur] })
    const [r, g, b, a] = shadowColor(color)
    const paint: Paint = { type: 'SOLID', color: { r, g, b, a } }
    this.exportAreas(cast, m, plainPath(path), [paint])
    if (radius > 0) this.writer.closeGroup()
    this.writer.closeGroup()
  }

  private exportBackdrop(layer: Layer, matrix: Matrix, effect: Effect, opacity: number): void {
    const clip = transformPath(outlineOf(layer).fill, matrix)
    // The blur or glass also shows content next to the layer, as far as this content is inside the exported box.
    const by = (effect.radius ?? 0) * 1.5 + (effect.refractionRadius ?? 0)
    const { x: w, y: h } = layer.laid.size
    const { x, y, width, height } = this.target.box
    const box = intersectionOfBoxes(
      transformedBounds(matrix, -by, -by, w + by * 2, h + by * 2),
      transformedBounds(this.pageToExport, x, y, width, height),
    )
    const { instance, writer, isolatedAncestor } = this
    const [roots, ground] = isolatedAncestor ? [[isolatedAncestor], null] : [this.roots, this.pageBackground]
    const draw = box && deferBackdropImage(instance, roots, layer, box, effect, writer.density, ground)
    if (!draw) return
    if (opacity < 1) this.openGroup(layer, matrix, { opacity })
    this.writer.writeImage({
      layer,
      draw,
      box,
      matrix: IDENTITY_MATRIX,
      clip,
      area: null,
      blurred: effect.radius ?? 0,
    })
    if (opacity < 1) this.writer.closeGroup()
  }

  private exportStrokes(layer: Layer, m: Matrix, under: boolean): void {
    const paints = layer.get('strokePaints')
    if (!hasOwnPaints(layer) || !paints.some(isVisiblePaint)) return
    const scale = uniformScaleOf(m)
    if (this.writer.cutsStrokes && !under && scale !== null && this.exportCutStroke(layer, m, scale)) return
    for (const { path, line } of strokePartsOf(layer, under)) {
      if (!line) this.exportAreas(layer, m, plainPath(path), paints)
      // At sharp bends, our drawing library leaves holes in some lines, and so do the programs that display the file.
      // Such a line is exported as an area.
      else if (scale === null || hasStrokeHole(kit(), path, line))
        this.exportAreas(layer, m, plainPath(outlineOfStroke(kit(), path, line, 10)), paints)
      else {
        const plain = path === outlineOf(layer).line ? asPlainShape(layer) : null
        // A rectangle with rounded corners and dashes is exported as a path. In the format's own rectangle, the dashes
        // would start at another point.
        this.exportAreas(
          layer,
          m,
          line.dash && plain?.radius ? plainPath(path) : { path, plain },
          paints,
          scaledLine(line, scale),
        )
      }
    }
  }

  /**
   * Exports an inner or outer stroke as one of double width, cut off at the outline. Returns false if the stroke needs
   * another method.
   */
  private exportCutStroke(layer: Layer, m: Matrix, scale: number): boolean {
    if (isText(layer.get('type'))) return false
    const { inner, outer } = strokeSharesOf(layer)
    const shape = outlineOf(layer)
    const pieces = strokePartsOf(layer)
    if (
      inner === outer ||
      !shape.filled ||
      strokeWeightsOfSides(layer) ||
      pieces.length !== 1 ||
      pieces[0].line
    )
      return false
    // Around a long ellipse, the width of an inner or outer stroke varies. An exported line has the same width
    // everywhere, so it can't be used.
    if (shape.oval && !centreLineOfStroke(layer)) return false
    const line = pieces[0].clippedLine?.style ?? { width: layer.get('strokeWeight') * 2 }
    if (hasStrokeHole(kit(), shape.line, line)) return false
    const edge = transformPath(shape.fill, m)
    const drawn = paintedBoundsOf(layer)
    const { x, y, width, height } = transformedBounds(
      m,
      drawn.x - 1,
      drawn.y - 1,
      drawn.width + 2,
      drawn.height + 2,
    )
    const around = new PathBuilder()
      .moveTo(x, y)
      .lineTo(x + width, y)
      .lineTo(x + width, y + height)
      .lineTo(x, y + height)
      .close()
    this.openGroup(layer, m, { clip: inner ? edge : around.addPath(edge).path(true) })
    this.exportAreas(
      layer,
      m,
      { path: shape.line, plain: asPlainShape(layer) },
      layer.get('strokePaints'),
      scaledLine(line, scale),
    )
    this.writer.closeGroup()
    return true
  }

  private exportChildren(layer: Layer, m: Matrix): void {
    const type = layer.get('type')
    if (!paintsChildren(layer)) return
    if (type === 'TRANSFORM') {
      for (const place of computeCopyTransforms(childrenBoxOf(layer), layer.get('transformModifiers'))) {
        this.exportSiblings(childrenInPaintOrder(layer, layer.children), multiply(m, place))
      }
    } else this.exportSiblings(childrenInPaintOrder(layer, layer.children), m)
  }

  private exportSiblings(layers: readonly Layer[], m: Matrix): void {
    let i = 0
    while (i < layers.length) {
      const layer = layers[i++]
      if (!layer.get('visible')) continue
      const at = multiply(m, visibleTransformInParent(layer))
      if (!layer.get('mask')) {
        this.exportLayer(layer, at)
        continue
      }
      const shown: Layer[] = []
      while (i < layers.length && !(layers[i].get('mask') && layers[i].get('visible')))
        shown.push(layers[i++])
      if (shown.length === 0) continue
      const type = layer.get('maskType') ?? 'ALPHA'
      if (type === 'OUTLINE' || (type === 'ALPHA' && isOpaqueMask(layer)))
        this.openGroup(layer, at, {
          clip: transformPath(toParentCoordinates(layer, fillAndStrokeArea(layer)), m),
          // Layers that are shown through an alpha mask can't blend with anything behind the mask.
          blendMode: type === 'ALPHA' && shown.some(blendsWithBackground) ? 'NORMAL' : undefined,
        })
      else this.openGroup(layer, at, { mask: { type, write: () => this.exportLayer(layer, at) } })
      this.exportSiblings(shown, m)
      this.writer.closeGroup()
      // The characters of a text mask are visible as the shape of the masked layers. So the text is added invisibly,
      // and can be searched.
      this.addInvisibleTexts(layer, at)
    }
  }
}

/**
 * Returns the layer with its opacity applied to its only paint. This is needed if the paint blends with the content
 * behind the layer, because it couldn't do so inside a semi-transparent group. Returns null for all other layers.
 */
function withOpacityInPaint(layer: Layer, opacity: number): Layer | null {
  const mode = layer.get('blendMode')
  if (mixesWithBackground(mode) || mode === 'NORMAL' || !dependsOnBackground(layer) || !hasOwnPaints(layer))
    return null
  const styles = [layer.get('textData'), layer.get('vectorData')].flatMap((d) => d?.styleOverrideTable ?? [])
  if (styles.some(({ fillPaints }) => fillPaints)) return null
  const [fills, strokes] = [layer.get('fillPaints'), layer.get('strokePaints')]
  if (countDrawingOperations(layer, fills.filter(isVisiblePaint), strokes.filter(isVisiblePaint)) > 1)
    return null
  const faint = (paints: readonly Paint[]) =>
    paints.map((paint) => ({ ...paint, opacity: (paint.opacity ?? 1) * opacity }))
  return layerWithFields(layer, { opacity: 1, fillPaints: faint(fills), strokePaints: faint(strokes) })
}

/**
 * Whether an alpha mask is fully opaque inside its outline, so that a clip has the same effect. Unlike masks, clips are
 * kept when an SVG file is imported again.
 */
function isOpaqueMask(layer: Layer): boolean {
  const strokes = layer.get('strokePaints').filter(isVisiblePaint)
  if (layer.get('opacity') < 1 || layer.get('effects').some((effect) => effect.visible !== false))
    return false
  if (strokes.length > 0 && !strokes.some(isOpaqueColor)) return false
  if (isText(layer.get('type'))) return isTextOpaque(layer) && colorGlyphsOf(layer).length === 0
  const { filled, regions } = outlineOf(layer)
  const isShape = hasOwnPaints(layer) && (!paintsChildren(layer) || clipsChildren(layer))
  return isShape && filled && !regions && layer.get('fillPaints').some(isOpaqueColor)
}

const blendsWithBackground = (layer: Layer): boolean =>
  mixesWithBackground(layer.get('blendMode')) || dependsOnBackground(layer)

/**
 * Whether any of these shadows blends with the content behind it. Only shadows that follow the layer's outline can do
 * so.
 */
const hasBlendingShadows = (layer: Layer, shadows: readonly Effect[]): boolean =>
  shadows.some(({ blendMode }) => mixesWithBackground(blendMode)) && castsOutlineShadow(layer)

/**
 * Whether an image paint is visible outside the layer's box, in a stroke or in characters. On the canvas, the colours
 * at the image's edge continue there, but in files the image ends at the box.
 */
function imageExtendsBeyondLayer(
  { layer, matrix, paint }: PaintedArea,
  getCoveredArea: () => PathData,
): boolean {
  const isPicture = paint.type === 'IMAGE' || paint.type === 'VIDEO'
  if (!isPicture || paint.imageScaleMode === 'TILE') return false
  const b = pathBounds(transformPath(getCoveredArea(), invert(matrix)))
  const { x: w, y: h } = layer.laid.size
  return b !== null && (b.x0 < -0.5 || b.y0 < -0.5 || b.x1 > w + 0.5 || b.y1 > h + 0.5)
}

const withoutBlendMode = (effect: Effect): Effect => ({ ...effect, blendMode: 'NORMAL' })

const plainPath = (path: PathData): ShapePath => ({ path, plain: null })

const scaledLine = (line: LineStyle, scale: number): LineStyle => ({
  ...line,
  width: line.width * scale,
  ...(line.dash && { dash: line.dash.map((length) => length * scale) }),
})

const isPlainBlur = (e: Effect): boolean => e.type === 'FOREGROUND_BLUR' && e.blurOpType !== 'PROGRESSIVE'

/** Returns the factor by which a matrix scales line widths. Null if the matrix distorts them. */
export function uniformScaleOf(m: Matrix): number | null {
  const a = Math.hypot(m.m00, m.m10)
  const b = Math.hypot(m.m01, m.m11)
  const skew = m.m00 * m.m01 + m.m10 * m.m11
  return Math.abs(a - b) < 1e-4 * a && Math.abs(skew) < 1e-4 * a * b ? a : null
}

/**
 * Whether an outer stroke is painted before the fill, with double width. The opaque fill then covers the stroke's inner
 * half, and no seam is visible between the two.
 */
function canPaintStrokeUnderFill(layer: Layer): boolean {
  return (
    layer.get('strokePaints').some(isVisiblePaint) &&
    (isText(layer.get('type')) ? isTextOpaque(layer) : layer.get('fillPaints').some(isOpaqueColor)) &&
    isStrokeOutside(layer) &&
    !outlineOf(layer).regions &&
    (layer.children.length === 0 || clipsChildren(layer))
  )
}
