import { expandBox, invert, multiply, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { type LinkTarget, readStoredLink } from '../../src/shared/links.ts'
import {
  bakeColorSpaceIntoStops,
  layerToGradientTransform,
  type Stop,
} from '../../src/shared/look/gradient.ts'
import { calculateImagePlacement } from '../../src/shared/look/image-placement.ts'
import { type PathData, pathBounds } from '../../src/shared/look/path-data.ts'
import type { ExportSettings, Paint, Vector } from '../../src/shared/schema/index.ts'
import type { CompressedImage, UncompressedImage } from '../engine.ts'
import { normalizeDashPattern } from '../geom/path-length.ts'
import { outlineOfStroke } from '../geom/path-operations.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { mixesWithBackground, usesDisplayP3 } from '../look/blend.ts'
import { imageHashToHex } from '../look/images.ts'
import { kit } from '../look/kit.ts'
import { gradientBoxOf } from '../look/paints.ts'
import { linkBoxesOf } from '../text/texts.ts'
import { compressImage } from './compress.ts'
import type { DeferredImage } from './embedded-images.ts'
import { createIccProfile } from './icc.ts'
import { exportImageOf, imageFileToEmbed } from './images.ts'
import { intersectionOfBoxes } from './painted-bounds.ts'
import { formatMatrix, formatNumber, PdfDocument } from './pdf-document.ts'
import { PdfFonts, pathOperators } from './pdf-fonts.ts'
import { writePdfText } from './pdf-text.ts'
import type { ExportTarget } from './target.ts'
import {
  ExportVisitor,
  type Group,
  type PaintedArea,
  type RasterImage,
  type VectorWriter,
} from './visitor.ts'

/** Maximum width and height of a PDF page, in the page's own units. PDF readers reject larger pages. */
const MAX_PAGE_UNITS = 14_400

/**
 * A function that draws an image for a page whose other content is already written. The caller then compresses the
 * image and adds it to the file.
 */
export type DrawPdfImage = (spare?: ArrayBuffer[]) => UncompressedImage

/** Returns one transparent pixel, in place of an image for which there isn't enough memory. */
const transparentPixel = () => ({ pixels: new Uint8ClampedArray(4), width: 1, height: 1 })

/** A PDF file with one page for each target. One pixel of the export becomes one point. */
export class PdfFile {
  private readonly pdf = new PdfDocument()
  private readonly fonts = new PdfFonts(this.pdf)
  private readonly space: number
  private readonly tree = this.pdf.reserveObjectId()
  private readonly pages: number[]

  constructor(
    private readonly instance: EngineInstance,
    readonly targets: readonly ExportTarget[],
    private readonly settings: Partial<ExportSettings>,
  ) {
    const { pdf } = this
    const p3 = targets.length > 0 && usesDisplayP3(targets[0].layers[0].layer.node)
    const profile = pdf.addStream('/N 3/Alternate/DeviceRGB', createIccProfile(p3))
    this.space = pdf.addObject(`[/ICCBased ${profile} 0 R]`)
    pdf.getOrAddResource('ColorSpace', 'C', '0', () => `${this.space} 0 R`)
    this.pages = targets.map(() => pdf.reserveObjectId())
  }

  /** Writes a page. Returns its images, which still have to be drawn. */
  writePage(pageIndex: number): DrawPdfImage[] {
    const { instance, targets, pages, pdf, fonts, space, settings } = this
    const target = targets[pageIndex]
    const { box, scale } = target
    const [width, height] = [box.width * scale, box.height * scale]
    const writer = new PdfWriter(instance, pdf, fonts, space, settings, width, height)
    new ExportVisitor(instance, writer, target).exportAll()
    const unit = pointsPerUnit(target)
    const content = pdf.addStream('', `${formatMatrix(pdfPageMatrixOf(target))} cm\n${writer.content}`)
    const links = writer.links
      .map((link) => createLinkAnnotation(instance, targets, pages, target, link))
      .join('')
    pdf.set(
      pages[pageIndex],
      `<</Type/Page/Parent ${this.tree} 0 R/MediaBox[0 0 ${formatNumber(width / unit)} ${formatNumber(height / unit)}]${unit > 1 ? `/UserUnit ${unit}` : ''}/Resources ${pdf.shared} 0 R/Contents ${content} 0 R${links && `/Annots[${links}]`}/Group<</S/Transparency/CS ${space} 0 R/I true>>>>`,
    )
    return writer.deferredImages
  }

  end(): Uint8Array {
    this.fonts.write()
    return this.pdf.createFile(this.pages, this.tree)
  }
}

/** Writes a whole PDF at once, with all pages and images. */
export function createPdf(...fileArguments: ConstructorParameters<typeof PdfFile>): Uint8Array {
  const file = new PdfFile(...fileArguments)
  for (const page of file.targets.keys())
    for (const draw of file.writePage(page)) {
      const picture = draw()
      picture.take(compressImage(picture))
    }
  return file.end()
}

/**
 * Returns how many points correspond to one unit of a PDF page. This is 1, or more for pages that would otherwise
 * exceed the maximum size.
 */
const pointsPerUnit = ({ box, scale }: ExportTarget): number =>
  Math.ceil((Math.max(box.width, box.height) * scale) / MAX_PAGE_UNITS)

/** Returns the matrix from the export's coordinates, where y points down, to those of the PDF page. */
function pdfPageMatrixOf(target: ExportTarget): Matrix {
  const unit = pointsPerUnit(target)
  return {
    m00: 1 / unit,
    m01: 0,
    m02: 0,
    m10: 0,
    m11: -1 / unit,
    m12: (target.box.height * target.scale) / unit,
  }
}

/** Returns the PDF object for a link. Empty if the link leads to a layer that isn't in this PDF. */
function createLinkAnnotation(
  instance: EngineInstance,
  targets: readonly ExportTarget[],
  pages: readonly number[],
  sourcePage: ExportTarget,
  { target, box }: Link,
): string {
  let leads = ''
  if (target.kind === 'url') leads = `/A<</S/URI/URI(${target.url.replace(/[\\()]/g, '\\$&')})>>`
  else {
    const layer = target.fileKey === null ? instance.doc.layer(target.nodeId) : null
    const at = layer ? targets.findIndex((each) => containsLayer(each, layer)) : -1
    if (!layer || at < 0) return ''
    const { box, scale } = targets[at]
    const { x, y } = transformedBounds(
      instance.doc.pageMatrix(layer),
      0,
      0,
      layer.laid.size.x,
      layer.laid.size.y,
    )
    const corner = transformedBounds(
      pdfPageMatrixOf(targets[at]),
      (x - box.x) * scale,
      (y - box.y) * scale,
      0,
      0,
    )
    leads = `/Dest[${pages[at]} 0 R/XYZ ${formatNumber(corner.x)} ${formatNumber(corner.y)} null]`
  }
  const { x, y, width, height } = transformedBounds(
    pdfPageMatrixOf(sourcePage),
    box.x,
    box.y,
    box.width,
    box.height,
  )
  const area = [x, y, x + width, y + height].map(formatNumber).join(' ')
  return `<</Type/Annot/Subtype/Link/Rect[${area}]/Border[0 0 0]${leads}>>`
}

function containsLayer({ layers, page }: ExportTarget, layer: Layer): boolean {
  const roots = new Set(page ? [page] : layers.map((each) => each.layer))
  for (let up: Layer | null = layer; up; up = up.parent) if (roots.has(up)) return true
  return false
}

/** The names in PDF files of blend modes that consist of two words. */
const PDF_BLEND_MODES: Record<string, string> = {
  COLOR_DODGE: 'ColorDodge',
  COLOR_BURN: 'ColorBurn',
  HARD_LIGHT: 'HardLight',
  SOFT_LIGHT: 'SoftLight',
}
const toPdfBlendMode = (mode: string | undefined): string =>
  mode && mixesWithBackground(mode)
    ? (PDF_BLEND_MODES[mode] ?? mode[0] + mode.slice(1).toLowerCase())
    : 'Normal'

/** A link in a text, with its box in the export's coordinates. */
interface Link {
  target: LinkTarget
  box: Box
}

interface OpenGroup {
  out: string[]
  /**
   * The part of the page that was visible before the group was opened. Inside the group, less may be visible because of
   * its clip.
   */
  outerVisibleBox: Box | null
  /** Null for a group without opacity, blend mode or mask. Its content is written directly to the page. */
  group: { state: string; before: string } | null
}

class PdfWriter implements VectorWriter {
  readonly supportsFilters = false
  /** Pixels per point of the images in the file: 300 per inch, as print needs it. An inch has 72 points. */
  readonly density = 300 / 72
  readonly cutsStrokes = false
  readonly writesColorGlyphs = false
  readonly keepsGroups = false
  private stack: OpenGroup[] = []
  private out: string[] = []
  private visibleBox: Box | null
  links: Link[] = []
  readonly deferredImages: DrawPdfImage[] = []
  /**
   * Whether texts are currently drawn as shapes, which can't be searched. This applies to masks and repeated content.
   */
  private drawsTextAsShapes = false

  constructor(
    private readonly instance: EngineInstance,
    private readonly pdf: PdfDocument,
    private readonly fonts: PdfFonts,
    private readonly space: number,
    private readonly settings: Partial<ExportSettings>,
    private readonly width: number,
    private readonly height: number,
  ) {
    this.visibleBox = { x: 0, y: 0, width, height }
  }

  get content(): string {
    return this.out.join('\n')
  }

  openGroup(group: Group): void {
    const before = group.clip ? this.clipOperators(group.clip) : ''
    const { visibleBox } = this
    if (group.clip && visibleBox) {
      const b = pathBounds(group.clip)
      this.visibleBox =
        b && intersectionOfBoxes(visibleBox, { x: b.x0, y: b.y0, width: b.x1 - b.x0, height: b.y1 - b.y0 })
    }
    const needsTransparencyGroup =
      group.opacity < 1 || mixesWithBackground(group.blendMode) || group.blendMode === 'NORMAL' || group.mask
    if (!needsTransparencyGroup) {
      this.out.push('q', before)
      this.stack.push({ out: this.out, outerVisibleBox: visibleBox, group: null })
      return
    }
    const mask = group.mask ? this.softMask(group.mask) : null
    const state = this.graphicsState(group.opacity, group.blendMode, mask)
    this.stack.push({ out: this.out, outerVisibleBox: visibleBox, group: { state, before } })
    this.out = []
  }

  closeGroup(): void {
    const open = this.stack.pop()
    if (!open) return
    this.visibleBox = open.outerVisibleBox
    if (!open.group) {
      this.out.push('Q')
      return
    }
    const form = this.addTransparencyGroup(this.out.join('\n'))
    this.out = open.out
    this.out.push('q', open.group.before, `/${open.group.state} gs`, `/${form} Do`, 'Q')
  }

  private addTransparencyGroup(content: string, colors = `${this.space} 0 R`): string {
    const { width, height } = this
    const around = { x: -width, y: -height, width: width * 3, height: height * 3 }
    return this.addReusableContent(content, around, `/Group<</S/Transparency/I true/CS ${colors}>>`)
  }

  /** Adds content to the file once, and returns the name by which pages can show it. */
  private addReusableContent(content: string, { x, y, width, height }: Box, more = ''): string {
    const box = [x, y, x + width, y + height].map(formatNumber).join(' ')
    const id = this.pdf.addStream(
      `/Type/XObject/Subtype/Form/BBox[${box}]/Resources ${this.pdf.shared} 0 R${more}`,
      content,
    )
    return this.pdf.getOrAddResource('XObject', 'X', String(id), () => `${id} 0 R`)
  }

  /**
   * Runs `write` and returns the content that it writes, without adding it to the page. The content can then be
   * repeated or used as a mask.
   */
  private captureContent(write: () => void): string {
    const { out, drawsTextAsShapes } = this
    Object.assign(this, { out: [], drawsTextAsShapes: true })
    write()
    const content = this.out.join('\n')
    Object.assign(this, { out, drawsTextAsShapes })
    return content
  }

  repeat(moves: readonly Vector[], box: Box, write: () => void): void {
    const name = this.addReusableContent(this.captureContent(write), expandBox(box, 1))
    for (const { x, y } of moves)
      this.out.push(`q 1 0 0 1 ${formatNumber(x)} ${formatNumber(y)} cm /${name} Do Q`)
  }

  private softMask(mask: NonNullable<Group['mask']>): string {
    const form = this.addTransparencyGroup(this.captureContent(() => mask.write())).slice(1)
    return `<</Type/Mask/S/${mask.type === 'ALPHA' ? 'Alpha' : 'Luminosity'}/G ${form} 0 R>>`
  }

  private graphicsState(opacity: number, blend: string | undefined, mask: string | null = null): string {
    const alpha = formatNumber(opacity)
    const mode = toPdfBlendMode(blend)
    const key = `${alpha.replace('.', '_')}${mode}${mask ? mask.replace(/\W+/g, '') : ''}`
    return this.pdf.getOrAddResource(
      'ExtGState',
      'G',
      key,
      () => `<</Type/ExtGState/ca ${alpha}/CA ${alpha}/BM/${mode}/AIS false${mask ? `/SMask ${mask}` : ''}>>`,
    )
  }

  private clipOperators(path: PathData): string {
    return path.verbs.length ? `${pathOperators(path)}\n${path.evenOdd ? 'W*' : 'W'} n` : '0 0 0 0 re W n'
  }

  supportsPaint(paint: Paint): boolean {
    switch (paint.type ?? 'SOLID') {
      case 'SOLID':
      case 'GRADIENT_LINEAR':
      case 'GRADIENT_RADIAL':
        return true
      case 'IMAGE':
      case 'VIDEO':
        return paint.imageScaleMode !== 'TILE' && !paint.paintFilter && this.addImageFile(paint) !== null
      default:
        return false
    }
  }

  writeArea(area: PaintedArea): void {
    const { paint, path, line } = area
    const opacity = paint.opacity ?? 1
    if ((paint.type ?? 'SOLID') === 'SOLID') {
      if (!paint.color) return
      const { r, g, b, a = 1 } = paint.color
      const color = `${formatNumber(r)} ${formatNumber(g)} ${formatNumber(b)}`
      this.out.push('q', `/${this.graphicsState(opacity * a, paint.blendMode)} gs`)
      if (line) {
        const dash = normalizeDashPattern(line.dash)
        const cap = line.cap === 'ROUND' ? 1 : line.cap === 'SQUARE' ? 2 : 0
        const join = line.join === 'ROUND' ? 1 : line.join === 'BEVEL' ? 2 : 0
        this.out.push(
          `/C0 CS ${color} SC ${formatNumber(line.width)} w ${cap} J ${join} j ${formatNumber(Math.max(1, line.miterLimit ?? 4))} M`,
          ...(dash ? [`[${dash.map(formatNumber).join(' ')}] 0 d`] : []),
          pathOperators(path),
          'S',
        )
      } else this.out.push(`/C0 cs ${color} sc`, pathOperators(path), path.evenOdd ? 'f*' : 'f')
      this.out.push('Q')
      return
    }
    const shape = line ? outlineOfStroke(kit(), path, line, 10) : path
    if (paint.type === 'IMAGE' || paint.type === 'VIDEO') this.writeImagePaint(area, shape)
    else this.paintGradient(area, shape)
  }

  private paintGradient({ paint, layer, matrix }: PaintedArea, shape: PathData): void {
    const stops = bakeColorSpaceIntoStops(paint)
    const map = layerToGradientTransform(paint.transform, gradientBoxOf(layer))
    const last = stops.at(-1)
    if (!last) return
    const color = (s: Stop) => [s.color.r, s.color.g, s.color.b]
    if (!map || stops.length === 1) {
      const flat: Paint = { ...paint, type: 'SOLID', color: last.color }
      return this.writeArea({ layer, matrix, path: shape, paint: flat, plain: null, line: null })
    }
    const radial = paint.type === 'GRADIENT_RADIAL'
    const place = `${formatMatrix(multiply(matrix, invert(map)))} cm`
    const shading = this.addShading(radial, stops, color, `${this.space} 0 R`)
    let mask: string | null = null
    if (stops.some((s) => s.color.a < 1)) {
      const grey = this.addShading(radial, stops, (s) => [s.color.a], '/DeviceGray')
      const form = this.addTransparencyGroup(`${place}\n/${grey} sh`, '/DeviceGray').slice(1)
      mask = `<</Type/Mask/S/Luminosity/G ${form} 0 R>>`
    }
    this.out.push(
      'q',
      `/${this.graphicsState(paint.opacity ?? 1, paint.blendMode, mask)} gs`,
      this.clipOperators(shape),
      place,
      `/${shading} sh`,
      'Q',
    )
  }

  private addShading(
    radial: boolean,
    stops: readonly Stop[],
    values: (s: Stop) => number[],
    space: string,
  ): string {
    const list = (v: number[]) => `[${v.map(formatNumber).join(' ')}]`
    const pairs: string[] = []
    const bounds: number[] = []
    const all = [...stops]
    // The colour function must cover the range from 0 to 1, so the outer colours are extended to its ends.
    if (all[0].position > 0) all.unshift({ ...all[0], position: 0 })
    if (all[all.length - 1].position < 1) all.push({ ...all[all.length - 1], position: 1 })
    for (let i = 1; i < all.length; i++) {
      const [a, b] = [all[i - 1], all[i]]
      if (b.position - a.position < 1e-6) continue
      pairs.push(`<</FunctionType 2/Domain[0 1]/C0${list(values(a))}/C1${list(values(b))}/N 1>>`)
      bounds.push(b.position)
    }
    const ramp =
      pairs.length === 1
        ? pairs[0]
        : `<</FunctionType 3/Domain[0 1]/Functions[${pairs.join('')}]/Bounds${list(bounds.slice(0, -1))}/Encode[${pairs.map(() => '0 1').join(' ')}]>>`
    const coords = radial ? '/ShadingType 3/Coords[0.5 0.5 0 0.5 0.5 0.5]' : '/ShadingType 2/Coords[0 0 1 0]'
    const id = this.pdf.addObject(`<<${coords}/ColorSpace ${space}/Extend[true true]/Function ${ramp}>>`)
    return this.pdf.getOrAddResource('Shading', 'S', String(id), () => `${id} 0 R`)
  }

  private addImageFile(paint: Paint): { name: string; width: number; height: number } | null {
    const hash = imageHashToHex(paint.image?.hash)
    const given = exportImageOf(this.instance, hash)
    if (given?.kind === 'jpeg') {
      const { width, height, data, alpha } = given
      const name = this.pdf.getOrAddResource('XObject', 'I', hash, () => {
        const id = this.pdf.reserveObjectId()
        this.addJpeg(id, width, height, data, alpha, { isPhoto: true, onWhite: true })
        return `${id} 0 R`
      })
      return { name, width, height }
    }
    const file = imageFileToEmbed(this.instance, hash)
    const image = file && kit().MakeImageFromEncoded(file.data)
    if (!image) return null
    const module = kit()
    const [width, height] = [image.width(), image.height()]
    const name = this.pdf.getOrAddResource('XObject', 'I', hash, () => {
      const pixels = image.readPixels(0, 0, {
        width,
        height,
        alphaType: module.AlphaType.Unpremul,
        colorType: module.ColorType.RGBA_8888,
        colorSpace: module.ColorSpace.SRGB,
      })
      const { buffer, byteOffset, length } = pixels as Uint8Array<ArrayBuffer>
      const own = { pixels: new Uint8ClampedArray(buffer, byteOffset, length), width, height }
      return this.addDeferredImage(() => own, true)
    })
    image.delete()
    return { name, width, height }
  }

  /**
   * Adds a JPEG image to the file. `alpha` is its transparency, compressed with zlib.
   * - `isPhoto`: whether PDF readers should smooth the image when they enlarge it. Images that the export has drawn
   *   keep their exact pixels.
   * - `onWhite`: whether the colours of transparent pixels are already mixed with white. PDF readers then remove the
   *   white before they draw the image.
   */
  private addJpeg(
    id: number,
    width: number,
    height: number,
    data: Uint8Array,
    alpha: Uint8Array | null,
    { isPhoto = false, onWhite = false },
  ): void {
    const { pdf, space } = this
    const smooth = isPhoto ? '/Interpolate true' : ''
    const size = `/Type/XObject/Subtype/Image/Width ${width}/Height ${height}/BitsPerComponent 8${smooth}`
    const matte = onWhite ? '/Matte[1 1 1]' : ''
    const mask =
      alpha &&
      pdf.addStream(`${size}/ColorSpace/DeviceGray${matte}/Filter/FlateDecode`, alpha, { isPacked: true })
    pdf.addStream(
      `${size}/ColorSpace ${space} 0 R/Filter/DCTDecode${mask ? `/SMask ${mask} 0 R` : ''}`,
      data,
      {
        isPacked: true,
        id,
      },
    )
  }

  /**
   * Reserves an object for an image that is drawn later, and returns the reference to it. The pixels that `draw`
   * returns may be overwritten.
   */
  private addDeferredImage(draw: DeferredImage, isPhoto = false): string {
    const { pdf, settings } = this
    const quality = Math.min(1, Math.max(0, settings.quality ?? 1))
    const id = pdf.reserveObjectId()
    this.deferredImages.push((spare) => {
      const { pixels, width, height } = draw(spare) ?? transparentPixel()
      const take = ({ jpeg, alpha }: CompressedImage) =>
        this.addJpeg(id, width, height, jpeg, alpha, { isPhoto })
      return { pixels, width, height, quality, take }
    })
    return `${id} 0 R`
  }

  private writeImagePaint({ paint, layer, matrix }: PaintedArea, shape: PathData): void {
    const picture = this.addImageFile(paint)
    if (!picture) return
    const { x: w, y: h } = layer.laid.size
    const place = multiply(matrix, invert(calculateImagePlacement(paint, w, h, picture).toPicture))
    this.drawImage(picture.name, place, shape, this.graphicsState(paint.opacity ?? 1, paint.blendMode))
  }

  writeImage(rasterImage: RasterImage): void {
    const id = this.addDeferredImage(rasterImage.draw)
    const name = this.pdf.getOrAddResource('XObject', 'P', id.split(' ')[0], () => id)
    const { x, y, width, height } = rasterImage.box
    const place = multiply(rasterImage.matrix, { m00: width, m01: 0, m02: x, m10: 0, m11: height, m12: y })
    this.drawImage(name, place, rasterImage.clip, this.graphicsState(1, rasterImage.area?.paint.blendMode))
  }

  /**
   * Draws an image on the page. `place` is the matrix from the image's unit square, where y points down, to the page.
   */
  private drawImage(name: string, place: Matrix, clip: PathData | null, state: string): void {
    // The image is drawn slightly smaller than its place. Otherwise PDF readers stretch it over every pixel that its
    // edges touch.
    const [hair, side] = [1e-5, 1 - 2e-5]
    const upright = multiply(place, { m00: side, m01: 0, m02: hair, m10: 0, m11: -side, m12: 1 - hair })
    this.out.push(
      'q',
      `/${state} gs`,
      clip ? this.clipOperators(clip) : '',
      `${formatMatrix(upright)} cm`,
      `/${name} Do`,
      'Q',
    )
  }

  private addLinks(layer: Layer, matrix: Matrix): void {
    for (const { x, y, width, height, link } of linkBoxesOf(layer)) {
      const target = readStoredLink(link)
      const box =
        this.visibleBox &&
        intersectionOfBoxes(this.visibleBox, transformedBounds(matrix, x, y, width, height))
      if (target && box) this.links.push({ target, box })
    }
  }

  writeText(layer: Layer, matrix: Matrix): boolean {
    if (this.drawsTextAsShapes) return false
    this.addLinks(layer, matrix)
    return writePdfText(this.fonts, this.out, layer, matrix, (opacity, blend) =>
      this.graphicsState(opacity, blend),
    )
  }

  writeInvisibleText(layer: Layer, matrix: Matrix): void {
    if (this.drawsTextAsShapes) return
    this.addLinks(layer, matrix)
    writePdfText(this.fonts, this.out, layer, matrix, null)
  }
}
