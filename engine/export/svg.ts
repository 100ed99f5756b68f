import { joinBytes } from '../../src/shared/bytes.ts'
import { p3ToWideColor } from '../../src/shared/design/wide-colors.ts'
import { invert, multiply, transformedBounds, unitSquareToBox } from '../../src/shared/geometry/matrix.ts'
import {
  bakeColorSpaceIntoStops,
  gradientBounds,
  isGradient,
  layerToGradientTransform,
} from '../../src/shared/look/gradient.ts'
import { calculateImagePlacement } from '../../src/shared/look/image-placement.ts'
import { formatSvgPath, type PathData, pathBounds } from '../../src/shared/look/path-data.ts'
import { createSvgFilterElements, type SvgTint } from '../../src/shared/look/svg-filter.ts'
import { bytesToBase64Ascii } from '../../src/shared/schema/base64.ts'
import type { Color, ExportSettings, Paint, Vector } from '../../src/shared/schema/index.ts'
import { paintsChildren } from '../doc/layer-tree.ts'
import type { EnginePixels } from '../engine.ts'
import { normalizeDashPattern } from '../geom/path-length.ts'
import type { LineStyle } from '../geom/path-operations.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { mixesWithBackground, usesDisplayP3 } from '../look/blend.ts'
import { imageHashToHex } from '../look/images.ts'
import { effectMargins, paintedBoundsOf } from '../look/painted-bounds.ts'
import { gradientBoxOf } from '../look/paints.ts'
import { shadowTraitsOf } from '../look/shadows.ts'
import { detectImageMimeType, imageFileToEmbed, pngOf } from './images.ts'
import { SvgLines } from './svg-lines.ts'
import {
  type Attributes,
  escapeXml,
  formatNumber,
  formatTag,
  formatTransform,
  svgElementOf,
} from './svg-markup.ts'
import { p3StopsForSvg } from './svg-stops.ts'
import { type SvgColor, toSvgTextLines } from './svg-text.ts'
import { type ExportTarget, endsAtFrameEdge } from './target.ts'
import {
  ExportVisitor,
  type Group,
  type PaintedArea,
  type RasterImage,
  type VectorWriter,
} from './visitor.ts'

/** Returns the size of an SVG file in whole pixels. It is rounded up, because everything outside would be cut off. */
export function svgSizeOf({ box, scale }: ExportTarget): { width: number; height: number } {
  const whole = (side: number) => Math.max(1, Math.ceil(side * scale - 1e-3))
  return { width: whole(box.width), height: whole(box.height) }
}

/**
 * Marks where an image is inserted when the file is finished: the image's index is written between two of these
 * characters. They never occur in the file's text.
 */
const IMAGE_PLACEHOLDER = '\0'

/** Exports layers as an SVG file with shapes, gradients and text. Only what SVG can't describe becomes an image. */
export function createSvg(
  instance: EngineInstance,
  target: ExportTarget,
  settings: Partial<ExportSettings>,
): Uint8Array {
  const { box, scale } = target
  // A frame's exact size is kept. If it were rounded up, an empty strip would be visible as a seam where the image is
  // repeated.
  const { width, height } = endsAtFrameEdge(target)
    ? { width: Number(formatNumber(box.width * scale)), height: Number(formatNumber(box.height * scale)) }
    : svgSizeOf(target)
  const writer = new SvgWriter(instance, settings, { x: 0, y: 0, width, height })
  new ExportVisitor(instance, writer, target).exportAll()
  // The `xlink` namespace is only needed for references, for example to images. Most files have none.
  const pictures = writer.refers ? ' xmlns:xlink="http://www.w3.org/1999/xlink"' : ''
  const lines = [
    `<svg width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" fill="none" xmlns="http://www.w3.org/2000/svg"${pictures}>`,
    ...writer.body.lines,
    ...(writer.defs.length ? ['<defs>', ...writer.defs, '</defs>'] : []),
    '</svg>',
    '',
  ]
  const encoder = new TextEncoder()
  const parts = lines.join('\n').split(IMAGE_PLACEHOLDER)
  return joinBytes(parts.map((part, i) => (i % 2 ? writer.pictures[Number(part)] : encoder.encode(part))))
}

/**
 * A transparent colour in place of a paint that SVG can't describe. Our own importer reads the paint from a
 * `data-vuzir-*` attribute of the same element.
 */
const INVISIBLE_COLOR: SvgColor = { value: '#0000', alpha: 1 }

/** An element in the file that may still change, when the next part of the same layer is written. */
interface WrittenElement {
  layer: Layer
  out: SvgLines
  at: number
}

/**
 * Maximum number of repetitions that one pattern, and all patterns in a file, may have as shapes. Browsers take seconds
 * to display more.
 */
const MOST_REPEATS = { pattern: 5000, file: 15_000 }

class SvgWriter implements VectorWriter {
  readonly supportsFilters = true
  readonly density = 2
  readonly cutsStrokes: boolean
  readonly writesColorGlyphs = true
  readonly keepsGroups: boolean
  private readonly outlinesText: boolean
  readonly body = new SvgLines()
  readonly defs: string[] = []
  /** The data of the embedded images, encoded in base64. It replaces the placeholders when the file is finished. */
  readonly pictures: Uint8Array[] = []
  refers = false
  /** Number of pattern repetitions written so far. */
  private repeated = 0
  /** Whether the current content belongs to an alpha mask, where colours don't matter. */
  private inAlpha = false
  private whitener: string | null = null
  private out = this.body
  private counts = new Map<string, number>()
  private ids = new Set<string>()
  private files = new Map<string, { id: string; width: number; height: number }>()
  /**
   * The last written fill. A stroke along the same path is added to its element, so that importing the file creates a
   * single layer.
   */
  private lastFill: (WrittenElement & { figure: string; attributes: Attributes }) | null = null
  /**
   * The last invisible shape that only stores a background blur for our own importer. If the layer's fill is written
   * next, the fill stores the blur instead, and this shape is removed.
   */
  private lastBlur: (WrittenElement & { d: string; radius: string }) | null = null

  constructor(
    private readonly instance: EngineInstance,
    settings: Partial<ExportSettings>,
    private readonly view: Box,
  ) {
    this.cutsStrokes = settings.svgForceStrokeMasks === true
    this.keepsGroups = settings.svgIDMode === 'ALWAYS'
    this.outlinesText = settings.svgOutlineText !== false
  }

  openGroup(group: Group): void {
    const { layer, matrix, clip, mask, blendMode } = group
    const attributes = {
      id: group.whole && paintsChildren(layer) && this.idFromLayerName(layer),
      opacity: group.opacity < 1 && formatNumber(group.opacity),
      style: blendMode === 'NORMAL' && 'isolation:isolate',
      'clip-path': clip && `url(#${this.clip(clip)})`,
      mask: mask && `url(#${this.addMask(mask, layer, matrix)})`,
      filter: group.effects.length > 0 && `url(#${this.filter(group)})`,
      'data-vuzir-skip-parse': group.isShadowShape && 'true',
    }
    this.out.openGroup(attributes, this.writtenBlendMode(blendMode))
  }

  closeGroup(): void {
    this.out.closeGroup()
  }

  /**
   * Returns the first numbered id that is still free. Some numbers may already be taken by layers with names such as
   * "clip0".
   */
  private uniqueId(stem: string, numbered: (n: number) => string): string {
    let n = this.counts.get(stem) ?? 0
    while (this.ids.has(numbered(n))) n++
    this.counts.set(stem, n + 1)
    this.ids.add(numbered(n))
    return numbered(n)
  }

  private id(kind: string): string {
    return this.uniqueId(kind, (n) => `${kind}${n}`)
  }

  /** Returns a layer's name as a unique id. False unless the export settings ask for ids. */
  private idFromLayerName(layer: Layer): string | false {
    if (!this.keepsGroups) return false
    const name = escapeXml(layer.get('name') || layer.get('type'))
    return this.uniqueId(`"${name}`, (n) => (n === 0 ? name : `${name}_${n + 1}`))
  }

  private clip(path: PathData): string {
    const id = this.id('clip')
    this.defs.push(
      `<clipPath id="${id}">`,
      formatTag('path', { d: formatSvgPath(path), 'clip-rule': path.evenOdd && 'evenodd', fill: 'none' }),
      '</clipPath>',
    )
    return id
  }

  /**
   * Adds a mask and returns its id. Some programs only support masks by brightness, so alpha masks are drawn in white.
   */
  private addMask(mask: NonNullable<Group['mask']>, layer: Layer, matrix: Matrix): string {
    const id = this.id('mask')
    const { inAlpha } = this
    this.inAlpha ||= mask.type === 'ALPHA'
    const content = this.captureLines(new SvgLines(), () => mask.write())
    this.inAlpha = inAlpha
    const type = mask.type === 'ALPHA' ? 'alpha' : 'luminance'
    const { x, y, width, height } = paintedBoundsOf(layer)
    const start = `<mask id="${id}" style="mask-type:${type}" ${maskAreaAttributes(transformedBounds(matrix, x, y, width, height))}>`
    this.defs.push([start, ...content, '</mask>'].join('\n'))
    return id
  }

  /** Returns the lines that `write` writes, without adding them to the visible drawing. */
  private captureLines(lines: SvgLines, write: () => void): readonly string[] {
    const { out } = this
    this.out = lines
    write()
    this.out = out
    return lines.lines
  }

  get maxRepeats(): number {
    return Math.min(MOST_REPEATS.pattern, MOST_REPEATS.file - this.repeated)
  }

  repeat(moves: readonly Vector[], _box: Box, write: () => void): void {
    const lines = this.captureLines(new SvgLines(this.out.isFaded), write)
    if (lines.length === 0) return
    const id = this.id('motif')
    this.repeated += moves.length
    this.defs.push([`<g id="${id}" data-vuzir-motif="true">`, ...lines, '</g>'].join('\n'))
    for (const { x, y } of moves)
      this.out.addLine(
        `<use ${this.referenceTo(`#${id}`)}${x ? ` x="${formatNumber(x)}"` : ''}${y ? ` y="${formatNumber(y)}"` : ''}/>`,
      )
  }

  /**
   * Returns the blend mode to write. Alpha masks have none: blending doesn't change alpha, but would darken the white
   * of the mask.
   */
  private writtenBlendMode(mode: string | undefined): string | undefined {
    return this.inAlpha ? undefined : mode
  }

  private filter(group: Group): string {
    const id = this.id('filter')
    const { layer, matrix: m } = group
    const b = paintedBoundsOf(layer)
    // An inner shadow is computed from the blurred area outside the shape, so the filter must include enough of that
    // area.
    const inner = group.effects.filter(({ type }) => type === 'INNER_SHADOW')
    const by = Math.max(0, ...inner.flatMap((e) => effectMargins({ ...e, type: 'DROP_SHADOW', spread: 0 })))
    const { x, y, width, height } = transformedBounds(
      m,
      b.x - by,
      b.y - by,
      b.width + by * 2,
      b.height + by * 2,
    )
    this.defs.push(
      `<filter id="${id}" x="${formatNumber(x - 2)}" y="${formatNumber(y - 2)}" width="${formatNumber(width + 4)}" height="${formatNumber(height + 4)}" filterUnits="userSpaceOnUse" color-interpolation-filters="sRGB">`,
      ...createSvgFilterElements(group.effects, shadowTraitsOf(layer), m, (color) =>
        this.svgColorOf(color, layer),
      ),
      ...(this.inAlpha ? [WHITENING] : []),
      '</filter>',
    )
    return id
  }

  supportsPaint(paint: Paint): boolean {
    if (paint.type !== 'IMAGE' && paint.type !== 'VIDEO') return isSvgPaint(paint)
    return !paint.paintFilter && imageFileToEmbed(this.instance, imageHashToHex(paint.image?.hash)) !== null
  }

  writeArea(area: PaintedArea): void {
    const { type } = area.paint
    const blendMode = this.writtenBlendMode(area.paint.blendMode)
    if (mixesWithBackground(blendMode)) this.out.openGroup({}, blendMode)
    if (type === 'IMAGE' || type === 'VIDEO') this.image(area)
    else this.shape(area, this.colorOf(area))
    if (mixesWithBackground(blendMode)) this.out.closeGroup()
  }

  private shape(area: PaintedArea, color: SvgColor | null, more: Attributes = {}): void {
    if (!color) return
    const { layer, line } = area
    const { tag, geometry } = svgElementOf(area)
    const figure = formatTag(tag, geometry)
    const { out, lastFill, lastBlur } = this
    if (line) {
      const stroke = { ...strokeAttributes(line, color), ...more }
      const follows =
        lastFill?.layer === layer && lastFill.out === out && lastFill.at === out.writePendingStartTags() - 1
      if (follows && lastFill.figure === figure) {
        const style = [lastFill.attributes.style, stroke.style].filter(Boolean).join(';')
        out.lines[lastFill.at] = formatTag(tag, { ...lastFill.attributes, ...stroke, style })
      } else
        out.addLine(formatTag(tag, { id: this.idFromLayerName(layer), ...geometry, fill: 'none', ...stroke }))
      this.lastFill = null
      return
    }
    // A layer's stroke can also be written as a filled area. So the blur is only moved to an area with the layer's own
    // shape.
    const blurs =
      lastBlur?.layer === layer && lastBlur.out === out && (!!area.plain || geometry.d === lastBlur.d)
    if (blurs) {
      out.lines.splice(lastBlur.at, 1)
      this.lastBlur = null
    }
    const attributes = {
      id: this.idFromLayerName(layer),
      'fill-rule': area.path.evenOdd && 'evenodd',
      ...geometry,
      fill: color.value,
      'fill-opacity': color.alpha < 1 && formatNumber(color.alpha),
      style: color.wide && `fill:${color.wide}`,
      'data-vuzir-bg-blur-radius': blurs && lastBlur.radius,
      ...more,
    }
    this.lastFill = { layer, out, at: out.addLine(formatTag(tag, attributes)), figure, attributes }
  }

  private colorOf(area: PaintedArea): SvgColor | null {
    const { paint } = area
    const opacity = paint.opacity ?? 1
    if ((paint.type ?? 'SOLID') === 'SOLID')
      return paint.color ? this.solidColor(paint.color, opacity * (paint.color.a ?? 1), area.layer) : null
    const stops = bakeColorSpaceIntoStops(paint)
    const map = layerToGradientTransform(paint.transform, gradientBoxOf(area.layer))
    const last = stops.at(-1)
    if (!last) return null
    if (!map || stops.length === 1)
      return { ...this.svgColorOf(last.color, area.layer), alpha: last.color.a * opacity }
    const id = this.id('paint')
    const place = formatTransform(multiply(area.matrix, invert(map)))
    const radial = paint.type === 'GRADIENT_RADIAL'
    const tag = radial ? 'radialGradient' : 'linearGradient'
    const line = radial ? 'cx="0.5" cy="0.5" r="0.5"' : 'x1="0" y1="0" x2="1" y2="0"'
    this.defs.push(
      `<${tag} id="${id}" ${line} gradientUnits="userSpaceOnUse" gradientTransform="${place}">`,
      ...(usesDisplayP3(area.layer.node) ? p3StopsForSvg(stops) : stops).map((s) => {
        const alpha = s.color.a < 1 ? ` stop-opacity="${formatNumber(s.color.a)}"` : ''
        const offset = s.position ? ` offset="${formatNumber(s.position)}"` : ''
        const { value, wide } = this.svgColorOf(s.color, area.layer)
        const style = wide ? ` style="stop-color:${wide}"` : ''
        return `<stop${offset} stop-color="${value}"${alpha}${style}/>`
      }),
      `</${tag}>`,
    )
    return { value: `url(#${id})`, alpha: opacity }
  }

  private solidColor(c: Color, alpha: number, layer: Layer): SvgColor {
    const color = this.svgColorOf(c, layer)
    if (!color.wide || alpha >= 1 || !this.out.isFaded) return { ...color, alpha }
    // Browsers show semi-transparent colours outside sRGB wrongly if they are in a semi-transparent group. In gradients
    // these colours are correct, so a gradient with a single stop is used.
    const id = this.id('paint')
    const stop = `stop-color="${color.value}" stop-opacity="${formatNumber(alpha)}" style="stop-color:${color.wide}"`
    this.defs.push(
      `<linearGradient id="${id}" gradientUnits="userSpaceOnUse">`,
      `<stop ${stop}/>`,
      '</linearGradient>',
    )
    return { value: `url(#${id})`, alpha: 1 }
  }

  /**
   * Returns a colour for SVG. Colours outside sRGB are also written in the `style` attribute. Programs that don't
   * support them use the closest sRGB colour.
   */
  private svgColorOf(c: Color, layer: Layer): SvgTint {
    if (this.inAlpha) return { value: '#FFFFFF' }
    if (!usesDisplayP3(layer.node)) return { value: toHexColor(c) }
    const near = p3ToWideColor(c)
    return {
      value: toHexColor(near),
      ...(near.isBeyond && {
        wide: `color(display-p3 ${formatNumber(c.r)} ${formatNumber(c.g)} ${formatNumber(c.b)})`,
      }),
    }
  }

  private data(mime: string, bytes: Uint8Array): string {
    const number = this.pictures.push(bytesToBase64Ascii(bytes)) - 1
    return `data:${mime};base64,${IMAGE_PLACEHOLDER}${number}${IMAGE_PLACEHOLDER}`
  }

  /**
   * Returns the attribute that refers to another element. It has its old name `xlink:href`: browsers support both
   * names, but many other programs only this one.
   */
  private referenceTo(to: string): string {
    this.refers = true
    return `xlink:href="${to}"`
  }

  /** Returns the filter that makes images in an alpha mask white. False outside alpha masks. */
  private whiteningFilter(): string | false {
    if (!this.inAlpha) return false
    if (!this.whitener) {
      this.whitener = this.id('white')
      this.defs.push(
        `<filter id="${this.whitener}" color-interpolation-filters="sRGB">`,
        WHITENING,
        '</filter>',
      )
    }
    return `url(#${this.whitener})`
  }

  private file(hash: string): { id: string; width: number; height: number } | null {
    const known = this.files.get(hash)
    if (known) return known
    const file = imageFileToEmbed(this.instance, hash)
    if (!file) return null
    const entry = { id: this.id('image'), width: file.width, height: file.height }
    this.defs.push(
      `<image id="${entry.id}" width="${file.width}" height="${file.height}" preserveAspectRatio="none" ${this.referenceTo(this.data(detectImageMimeType(file.data), file.data))}/>`,
    )
    this.files.set(hash, entry)
    return entry
  }

  private image(area: PaintedArea): void {
    const { paint, layer, matrix } = area
    const { x: w, y: h } = layer.laid.size
    const file = this.file(imageHashToHex(paint.image?.hash))
    if (!file) return
    const map = calculateImagePlacement(paint, w, h, file)
    const unit = { m00: 1 / file.width, m01: 0, m02: 0, m10: 0, m11: 1 / file.height, m12: 0 }
    const place = formatTransform(multiply(multiply(matrix, invert(map.toPicture)), unit))
    const alpha = paint.opacity ?? 1
    if (map.tiled) {
      const id = this.id('pattern')
      this.defs.push(
        `<pattern id="${id}" patternUnits="userSpaceOnUse" width="${file.width}" height="${file.height}" patternTransform="${place}">`,
        `<use ${this.referenceTo(`#${file.id}`)}/>`,
        '</pattern>',
      )
      return this.shape(area, { value: `url(#${id})`, alpha })
    }
    this.out.openGroup({
      id: this.idFromLayerName(layer),
      'clip-path': `url(#${this.clip(area.path)})`,
      opacity: alpha < 1 && formatNumber(alpha),
      filter: this.whiteningFilter(),
    })
    this.out.addLine(`<use ${this.referenceTo(`#${file.id}`)} transform="${place}"/>`)
    this.out.closeGroup()
  }

  /**
   * Cuts a hole in the drawing where a blurred copy of it will be inserted. Without the hole, the sharp original would
   * show through transparent parts of the copy. The hole is a mask, because our own importer ignores masks and so
   * imports the complete shapes.
   */
  private cutHoleUnder({ clip }: RasterImage, { pixels }: EnginePixels): void {
    if (!clip || !pixels.some((alpha, i) => i % 4 === 3 && alpha < 255)) return
    const id = this.id('ground')
    const hole = { d: formatSvgPath(clip), 'fill-rule': clip.evenOdd && 'evenodd', fill: 'black' }
    const whole = '<rect width="100%" height="100%" fill="white"/>'
    if (this.out.wrapInGroup({ mask: `url(#${id})` }))
      this.defs.push(
        `<mask id="${id}" ${maskAreaAttributes(this.view)}>${whole}${formatTag('path', hole)}</mask>`,
      )
  }

  writeImage(rasterImage: RasterImage): void {
    const { layer, box, matrix, clip, area } = rasterImage
    const pixels = rasterImage.draw()
    if (!pixels) return
    if (rasterImage.blurred !== null) this.cutHoleUnder(rasterImage, pixels)
    // Our own importer ignores the image. It reads the gradient or the blur from an invisible shape that is written as
    // well.
    const gradient = area && isGradient(area.paint) ? area : null
    const json = gradient && escapeXml(JSON.stringify(gradientForImport(gradient)))
    if (gradient?.line) this.shape(gradient, INVISIBLE_COLOR, { 'data-vuzir-gradient-stroke': json })
    const place = unitSquareToBox({
      x: box.x,
      y: box.y,
      width: box.width / pixels.width,
      height: box.height / pixels.height,
    })
    const data = this.data('image/png', pngOf(pixels, usesDisplayP3(layer.node)))
    const attributes = {
      id: !gradient && rasterImage.blurred === null && this.idFromLayerName(layer),
      'clip-path': clip && `url(#${this.clip(clip)})`,
      'data-vuzir-skip-parse': (gradient !== null || rasterImage.blurred !== null) && 'true',
      filter: this.whiteningFilter(),
    }
    this.out.openGroup(attributes, this.writtenBlendMode(area?.paint.blendMode))
    this.out.addLine(
      `<image width="${pixels.width}" height="${pixels.height}" transform="${formatTransform(multiply(matrix, place))}" preserveAspectRatio="none" ${this.referenceTo(data)}/>`,
    )
    this.out.closeGroup()
    if (gradient && !gradient.line)
      this.shape(gradient, INVISIBLE_COLOR, { 'data-vuzir-gradient-fill': json })
    if (clip && rasterImage.blurred !== null) {
      const [d, radius] = [formatSvgPath(clip), formatNumber(rasterImage.blurred)]
      const unseen = formatTag('path', {
        d,
        fill: INVISIBLE_COLOR.value,
        'data-vuzir-bg-blur-radius': radius,
      })
      this.lastBlur = { layer, out: this.out, at: this.out.addLine(unseen), d, radius }
    }
  }

  writeText(layer: Layer, matrix: Matrix): boolean {
    const colorOf = (area: PaintedArea) => (isSvgPaint(area.paint) ? this.colorOf(area) : null)
    const lines =
      !this.outlinesText && toSvgTextLines(layer, matrix, colorOf, () => this.idFromLayerName(layer))
    if (!lines) return false
    for (const line of lines) this.out.addLine(line)
    return true
  }
}

/** SVG filter that makes all colours white and keeps their transparency. */
const WHITENING = '<feColorMatrix values="0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 0 0 0 1 0"/>'

/**
 * Returns the attributes that define a mask's area. The area is one pixel larger on each side, for edges that end
 * between two pixels.
 */
const maskAreaAttributes = ({ x, y, width, height }: Box): string =>
  `maskUnits="userSpaceOnUse" x="${formatNumber(x - 1)}" y="${formatNumber(y - 1)}" width="${formatNumber(width + 2)}" height="${formatNumber(height + 2)}"`

/** Whether SVG can describe the paint without an image. */
const isSvgPaint = ({ type = 'SOLID' }: Paint): boolean =>
  type === 'SOLID' || type === 'GRADIENT_LINEAR' || type === 'GRADIENT_RADIAL'

function toHexColor({ r, g, b }: { r: number; g: number; b: number }): string {
  const byte = (v: number) =>
    Math.round(Math.min(1, Math.max(0, v)) * 255)
      .toString(16)
      .padStart(2, '0')
  return `#${byte(r)}${byte(g)}${byte(b)}`.toUpperCase()
}

function strokeAttributes(
  { width, cap, join = 'MITER', miterLimit = 4, dash }: LineStyle,
  color: SvgColor,
): Attributes {
  return {
    stroke: color.value,
    'stroke-opacity': color.alpha < 1 && formatNumber(color.alpha),
    'stroke-width': width !== 1 && formatNumber(width),
    'stroke-linecap': (cap === 'ROUND' || cap === 'SQUARE') && cap.toLowerCase(),
    'stroke-linejoin': join !== 'MITER' && join.toLowerCase(),
    'stroke-miterlimit': join === 'MITER' && miterLimit !== 4 && formatNumber(Math.max(1, miterLimit)),
    'stroke-dasharray': normalizeDashPattern(dash)?.map(formatNumber).join(' '),
    style: color.wide && `stroke:${color.wide}`,
  }
}

/**
 * Converts a gradient for our own importer, which creates a layer from the exported path. The result is relative to
 * that layer, which isn't rotated and has the size of the path.
 */
function gradientForImport({ paint, layer, matrix, path, line }: PaintedArea): Paint {
  const map = layerToGradientTransform(paint.transform, gradientBoxOf(layer))
  const b = pathBounds(path)
  const over = b && gradientBounds({ x: b.x1 - b.x0, y: b.y1 - b.y0 }, line?.width ?? 0)
  const box = over && unitSquareToBox({ ...over, x: b.x0 + over.x, y: b.y0 + over.y })
  return {
    type: paint.type,
    stops: bakeColorSpaceIntoStops(paint),
    transform: map && box ? multiply(multiply(map, invert(matrix)), box) : paint.transform,
    opacity: paint.opacity ?? 1,
    visible: true,
    blendMode: paint.blendMode ?? 'NORMAL',
  }
}
