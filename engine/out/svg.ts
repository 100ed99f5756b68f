/*
 * Turns layers into the bytes of an SVG file. A `Visitor` walks them and calls a `Sink`, the
 * writer here, which gathers elements in `body` and whatever they refer to by id in `defs`. Both
 * are joined once the walk is over. Paths, clips and gradients are written in the file's own
 * space, so matrices must already include the target's scale and shift. Each `open` needs its
 * `close`, and while a mask is written its lines go to a list of its own.
 */
import { gradientMap, gradientStops } from '../../src/shared/look/gradient.ts'
import { imageMap } from '../../src/shared/look/imageMap.ts'
import { type PathData, pathText } from '../../src/shared/look/path.ts'
import { bytesToBase64 } from '../../src/shared/schema/base64.ts'
import type { Color, ExportSettings, Paint } from '../../src/shared/schema/index.ts'
import { invert, multiply, translation } from '../doc/matrix.ts'
import { dashLengths } from '../geom/measure.ts'
import type { Instance, Layer, Matrix } from '../kernel.ts'
import { blends, isP3 } from '../look/blend.ts'
import { drawnBounds } from '../look/bounds.ts'
import { cornersOf } from '../look/outline.ts'
import { pictureHash } from '../look/pictures.ts'
import { castsOutline } from '../look/shadows.ts'
import { embeddedFile, imageMime, pngOf } from './images.ts'
import { filterParts } from './svgFilters.ts'
import { textLines } from './svgText.ts'
import type { Target } from './target.ts'
import { type Area, evenScale, type Group, type Raster, type Sink, Visitor } from './visitor.ts'

/**
 * Three decimals at most: 1.23456 gives 1.235. The `|| 0` turns NaN into 0, which would otherwise
 * make an attribute unreadable.
 */
const num = (v: number): string => String(Math.round(v * 1000) / 1000 || 0)
/**
 * One pass over the text, so the & of an entity just put in isn't escaped again. Single quotes
 * stay, so attributes must stand in double ones.
 */
const escaped = (text: string): string =>
  text.replace(/[&<>"]/g, (c) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' })[c] ?? c)
/**
 * SVG takes a matrix column by column, hence m10 before m01. Seven significant digits instead of
 * three decimals, because a factor such as 0.00025 would become 0 with `num`.
 */
const matrixText = (m: Matrix): string =>
  `matrix(${[m.m00, m.m10, m.m01, m.m11, m.m02, m.m12].map((v) => Number(v.toPrecision(7))).join(' ')})`

/** A finished SVG file: real shapes, gradients and text; pictures only where the format knows nothing better. */
export function svgFile(instance: Instance, target: Target, settings: Partial<ExportSettings>): Uint8Array {
  const { box, scale } = target
  // At least one pixel, so that a line without width still gives a picture with a size.
  const width = Math.max(1, Math.round(box.width * scale))
  const height = Math.max(1, Math.round(box.height * scale))
  // The shift comes first, then the scale: with a box at x 10 and scale 2, a point at x 15 lands
  // on 10, and the box's corner on 0.
  const place = multiply(
    { m00: scale, m01: 0, m02: 0, m10: 0, m11: scale, m12: 0 },
    translation(-box.x, -box.y),
  )
  const writer = new SvgWriter(instance, settings)
  const roots = target.layers.map(({ layer, matrix }) => ({ layer, matrix: multiply(place, matrix) }))
  // Must run before `body` and `defs` are read below, as the walk is what fills them.
  new Visitor(instance, writer, roots, 2).walk()
  const lines = [
    `<svg width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" fill="none" xmlns="http://www.w3.org/2000/svg">`,
    ...writer.body,
    ...(writer.defs.length ? ['<defs>', ...writer.defs, '</defs>'] : []),
    '</svg>',
    '',
  ]
  return new TextEncoder().encode(lines.join('\n'))
}

class SvgWriter implements Sink {
  readonly filters = true
  readonly cutsStrokes: boolean
  readonly body: string[] = []
  readonly defs: string[] = []
  /**
   * The list that lines go to now. It starts as `body` itself, not a copy, and only `mask` swaps
   * it for a while.
   */
  private out = this.body
  /**
   * A stack with one entry for each open group, holding the closing tags it needs, which may be
   * none.
   */
  private ends: string[][] = []
  private ids = new Map<string, number>()
  private named = new Set<string>()
  /**
   * By hash, so that a picture used by many layers is embedded once and then referred to by its
   * id.
   */
  private files = new Map<string, { id: string; width: number; height: number }>()

  constructor(
    private readonly instance: Instance,
    private readonly settings: Partial<ExportSettings>,
  ) {
    this.cutsStrokes = settings.svgForceStrokeMasks === true
  }

  // ---------------------------------------------------------------- groups

  open(group: Group): void {
    const attributes: string[] = []
    const closing: string[] = []
    if (group.opacity < 1) attributes.push(`opacity="${num(group.opacity)}"`)
    const style: string[] = []
    // A group in NORMAL mode is isolated: what blends inside it must not reach what lies behind
    // it. Other modes for which `blends` is false get no style, so their content can blend
    // through.
    if (blends(group.blendMode)) style.push(`mix-blend-mode:${cssBlend(group.blendMode)}`)
    else if (group.blendMode === 'NORMAL') style.push('isolation:isolate')
    if (style.length) attributes.push(`style="${style.join(';')}"`)
    // `clip`, `mask` and `filter` add their definitions and return the id. The order of the
    // attributes doesn't matter: SVG filters first, then clips, masks and fades, so a group's clip
    // also cuts its shadows.
    if (group.clip) attributes.push(`clip-path="url(#${this.clip(group.clip)})"`)
    if (group.mask) attributes.push(`mask="url(#${this.mask(group.mask)})"`)
    if (group.effects.length) attributes.push(`filter="url(#${this.filter(group)})"`)
    // Plain groups say nothing that their children don't: only what changes the picture is written.
    if (attributes.length || this.settings.svgIDMode === 'ALWAYS') {
      // A group that clips or masks gets no id, and `nameOf` isn't called for it, since each call
      // uses up a name.
      const own = group.clip || group.mask ? '' : this.nameOf(group.layer)
      this.out.push(`<g${own}${attributes.length ? ` ${attributes.join(' ')}` : ''}>`)
      closing.push('</g>')
    }
    // Pushed even when empty: a group that wrote no tag still gets a `close`, which would
    // otherwise take the ending of the group around it.
    this.ends.push(closing)
  }

  close(): void {
    this.out.push(...(this.ends.pop() ?? []))
  }

  /**
   * Counts each kind by itself: clip0, clip1, mask0.
   */
  private id(kind: string): string {
    const count = this.ids.get(kind) ?? 0
    this.ids.set(kind, count + 1)
    return `${kind}${count}`
  }

  /** Names become ids only when asked for; each stays unique. */
  private nameOf(layer: Layer): string {
    if (this.settings.svgIDMode !== 'ALWAYS') return ''
    // An empty name falls back to the type. Three layers called Box become Box, Box_2 and Box_3. A
    // layer with several fills asks once for each, so its later shapes get numbers too.
    const base = layer.get('name') || layer.get('type')
    let name = base
    for (let i = 2; this.named.has(name); i++) name = `${base}_${i}`
    this.named.add(name)
    return ` id="${escaped(name)}"`
  }

  /**
   * The path goes in without a transform, so it must be in the file's space, as must the element
   * it clips. Only its geometry counts; the white is never seen.
   */
  private clip(path: PathData): string {
    const id = this.id('clip')
    const rule = path.evenOdd ? ' clip-rule="evenodd"' : ''
    this.defs.push(
      `<clipPath id="${id}">`,
      `<path d="${pathText(path)}"${rule} fill="white"/>`,
      '</clipPath>',
    )
    return id
  }

  /**
   * While `mask.write()` runs, the lines it causes land in `content`; then `out` goes back to what
   * it was. Keeping the former list in a local variable lets masks nest, and an inner one's
   * definition comes out before the outer one's.
   */
  private mask(mask: NonNullable<Group['mask']>): string {
    const id = this.id('mask')
    const before = this.out
    const content: string[] = []
    this.out = content
    mask.write()
    this.out = before
    const type = mask.type === 'ALPHA' ? 'alpha' : 'luminance'
    // Without units and a region of its own, a mask reaches only a tenth beyond the bounds of what
    // it covers and would cut off the rest.
    this.defs.push(
      `<mask id="${id}" style="mask-type:${type}" maskUnits="userSpaceOnUse" x="-100000" y="-100000" width="200000" height="200000">`,
      ...content,
      '</mask>',
    )
    return id
  }

  private filter(group: Group): string {
    const id = this.id('filter')
    const { layer, matrix: m } = group
    const scale = evenScale(m) ?? 1
    const b = drawnBounds(layer)
    // All four corners are needed, as a turn can make any of them the outermost. A box of 100 by
    // 50 at the origin, turned by 90 degrees, spans x from -50 to 0 and y from 0 to 100; with 2
    // added on each side the region starts at -52, -2 and measures 54 by 104.
    const corners = [
      [b.x, b.y],
      [b.x + b.width, b.y],
      [b.x, b.y + b.height],
      [b.x + b.width, b.y + b.height],
    ].map(([x, y]) => [m.m00 * x + m.m01 * y + m.m02, m.m10 * x + m.m11 * y + m.m12])
    const x0 = Math.min(...corners.map((c) => c[0])) - 2
    const y0 = Math.min(...corners.map((c) => c[1])) - 2
    const x1 = Math.max(...corners.map((c) => c[0])) + 2
    const y1 = Math.max(...corners.map((c) => c[1])) + 2
    // Filters work in linear light unless told otherwise, which would change the look of blurs and
    // half clear shadows; hence sRGB.
    this.defs.push(
      `<filter id="${id}" x="${num(x0)}" y="${num(y0)}" width="${num(x1 - x0)}" height="${num(y1 - y0)}" filterUnits="userSpaceOnUse" color-interpolation-filters="sRGB">`,
      ...filterParts(group.effects, scale, Math.atan2(m.m10, m.m00), castsOutline(layer)),
      '</filter>',
    )
    return id
  }

  // ---------------------------------------------------------------- shapes

  paints(paint: Paint): boolean {
    // A paint without a type counts as solid. Keep this in step with `colorOf`, which treats
    // whatever is neither solid nor radial as linear: another gradient let through here would come
    // out as a linear one.
    switch (paint.type ?? 'SOLID') {
      case 'SOLID':
      case 'GRADIENT_LINEAR':
      case 'GRADIENT_RADIAL':
        return true
      case 'IMAGE':
      case 'VIDEO':
        return !paint.paintFilter && embeddedFile(this.instance, pictureHash(paint.image?.hash)) !== null
      default:
        return false
    }
  }

  area(area: Area): void {
    const { paint, line, path } = area
    if (paint.image && (paint.type === 'IMAGE' || paint.type === 'VIDEO')) return this.image(area)
    const color = this.colorOf(area)
    // A solid paint without a colour or a gradient without stops draws nothing, and uses up no
    // name.
    if (!color) return
    const blend = blends(paint.blendMode) ? ` style="mix-blend-mode:${cssBlend(paint.blendMode)}"` : ''
    const name = this.nameOf(area.layer)
    if (line) {
      const dash = dashLengths(line.dash)
      // Width 1, butt caps and mitred joins are what SVG assumes, so they aren't written. The
      // width is in the file's units. The path needs no `fill="none"`, since it inherits that from
      // the root element.
      const attributes = [
        `stroke="${color.value}"`,
        ...(color.alpha < 1 ? [`stroke-opacity="${num(color.alpha)}"`] : []),
        ...(line.width !== 1 ? [`stroke-width="${num(line.width)}"`] : []),
        ...(line.cap === 'ROUND' || line.cap === 'SQUARE'
          ? [`stroke-linecap="${line.cap.toLowerCase()}"`]
          : []),
        ...(line.join && line.join !== 'MITER' ? [`stroke-linejoin="${line.join.toLowerCase()}"`] : []),
        ...(dash ? [`stroke-dasharray="${dash.map(num).join(' ')}"`] : []),
      ]
      this.out.push(`<path${name} d="${pathText(path)}" ${attributes.join(' ')}${blend}/>`)
      return
    }
    const fill = `fill="${color.value}"${color.alpha < 1 ? ` fill-opacity="${num(color.alpha)}"` : ''}${blend}`
    const simple = area.simple && simpleShape(area)
    // The id goes in at the first space, right after the tag's name: `rect width=…` becomes `rect
    // id="Box" width=…`.
    if (simple) this.out.push(`<${simple.replace(' ', `${name} `)} ${fill}/>`)
    else
      this.out.push(
        `<path${name}${path.evenOdd ? ' fill-rule="evenodd"' : ''} d="${pathText(path)}" ${fill}/>`,
      )
  }

  private colorOf(area: Area): { value: string; alpha: number } | null {
    const { paint } = area
    const opacity = paint.opacity ?? 1
    if ((paint.type ?? 'SOLID') === 'SOLID') {
      // Both opacities count: a paint at 0.5 with a colour at 0.5 gives 0.25.
      return paint.color
        ? { value: this.hex(paint.color, area.layer), alpha: opacity * (paint.color.a ?? 1) }
        : null
    }
    const { x: w, y: h } = area.layer.laid.size
    const stops = gradientStops(paint)
    const map = gradientMap(paint.transform, w, h)
    const last = stops.at(-1)
    if (!last) return null
    // Without a map or with a single stop there is nothing to blend between, so the last stop's
    // colour fills the whole area.
    if (!map || stops.length === 1)
      return { value: this.hex(last.color, area.layer), alpha: last.color.a * opacity }
    const id = this.id('paint')
    // `map` leads from the layer to the gradient's unit space, so its inverse followed by the
    // area's matrix leads from there to the file. That is why the line and circle below have fixed
    // numbers.
    const place = matrixText(multiply(area.matrix, invert(map)))
    const radial = paint.type === 'GRADIENT_RADIAL'
    const tag = radial ? 'radialGradient' : 'linearGradient'
    const line = radial ? 'cx="0.5" cy="0.5" r="0.5"' : 'x1="0" y1="0" x2="1" y2="0"'
    this.defs.push(
      `<${tag} id="${id}" ${line} gradientUnits="userSpaceOnUse" gradientTransform="${place}">`,
      ...stops.map((s) => {
        const alpha = s.color.a < 1 ? ` stop-opacity="${num(s.color.a)}"` : ''
        const offset = s.position ? ` offset="${num(s.position)}"` : ''
        return `<stop${offset} stop-color="${this.hex(s.color, area.layer)}"${alpha}/>`
      }),
      `</${tag}>`,
    )
    // Only the paint's opacity: the stops carry their own alpha already.
    return { value: `url(#${id})`, alpha: opacity }
  }

  /**
   * Leaves out alpha, which callers write as an attribute of its own. For Display P3 it answers a
   * `color()` instead of hex digits.
   */
  private hex(c: Color, layer: Layer): string {
    if (isP3(layer.node)) return `color(display-p3 ${num(c.r)} ${num(c.g)} ${num(c.b)})`
    const byte = (v: number) =>
      Math.round(Math.min(1, Math.max(0, v)) * 255)
        .toString(16)
        .padStart(2, '0')
    return `#${byte(c.r)}${byte(c.g)}${byte(c.b)}`.toUpperCase()
  }

  // ---------------------------------------------------------------- pictures

  private file(hash: string): { id: string; width: number; height: number } | null {
    const known = this.files.get(hash)
    if (known) return known
    const file = embeddedFile(this.instance, hash)
    if (!file) return null
    const entry = { id: this.id('image'), width: file.width, height: file.height }
    this.defs.push(
      `<image id="${entry.id}" width="${file.width}" height="${file.height}" preserveAspectRatio="none" href="data:${imageMime(file.data)};base64,${bytesToBase64(file.data)}"/>`,
    )
    this.files.set(hash, entry)
    return entry
  }

  private image(area: Area): void {
    const { paint, layer, matrix } = area
    const { x: w, y: h } = layer.laid.size
    const file = this.file(pictureHash(paint.image?.hash))
    if (!file) return
    const map = imageMap(paint, w, h, file)
    const unit = { m00: 1 / file.width, m01: 0, m02: 0, m10: 0, m11: 1 / file.height, m12: 0 }
    // Read from the right: a pixel of the file goes to the unit square, from there to the layer,
    // then to the file's space. In a picture 400 wide, pixel 200 becomes 0.5 on the way.
    const place = matrixText(multiply(multiply(matrix, invert(map.toPicture)), unit))
    const clip = this.clip(area.path)
    const opacity = paint.opacity ?? 1
    const more = `${opacity < 1 ? ` opacity="${num(opacity)}"` : ''}${
      blends(paint.blendMode) ? ` style="mix-blend-mode:${cssBlend(paint.blendMode)}"` : ''
    }`
    // The clip sits on a group around the picture, because on the `use` itself it would be moved
    // by that element's transform.
    this.out.push(`<g clip-path="url(#${clip})"${more}>`)
    if (map.tiled) {
      const id = this.id('pattern')
      // One tile is the picture at its own size; `patternTransform` brings it to its place and
      // scale, and the path below is filled with the repeats.
      this.defs.push(
        `<pattern id="${id}" patternUnits="userSpaceOnUse" width="${file.width}" height="${file.height}" patternTransform="${place}">`,
        `<use href="#${file.id}"/>`,
        '</pattern>',
      )
      this.out.push(`<path d="${pathText(area.path)}" fill="url(#${id})"/>`)
    } else this.out.push(`<use href="#${file.id}" transform="${place}"/>`)
    this.out.push('</g>')
  }

  raster(r: Raster): void {
    const { pixels, box, matrix } = r
    const gradient = r.paint?.type?.startsWith('GRADIENT_')
    if (r.clip && (gradient || r.blurred !== null)) {
      // Readers of this file take the paint or the blur back from here and pass over the picture.
      const mark = gradient
        ? `data-vuzir-gradient-fill="${escaped(JSON.stringify(plainGradient(r.paint as Paint)))}"`
        : `data-vuzir-bg-blur-radius="${num(r.blurred ?? 0)}"`
      // The fill is fully transparent, so this path shows nothing and only carries the mark.
      this.out.push(`<path d="${pathText(r.clip)}" fill="#0000" ${mark}/>`)
    }
    // From pixels to the layer's space: 100 pixels over a box 50 wide at x 10 give a factor of
    // 0.5, so the right edge lands on 60.
    const scale = {
      m00: box.width / pixels.width,
      m01: 0,
      m02: box.x,
      m10: 0,
      m11: box.height / pixels.height,
      m12: box.y,
    }
    const data = bytesToBase64(pngOf(pixels, isP3(r.layer.node)))
    const skip = gradient || r.blurred !== null ? ' data-vuzir-skip-parse="true"' : ''
    const clip = r.clip ? ` clip-path="url(#${this.clip(r.clip)})"` : ''
    this.out.push(
      `<g${clip}${skip}>`,
      `<image width="${pixels.width}" height="${pixels.height}" transform="${matrixText(multiply(matrix, scale))}" preserveAspectRatio="none" href="data:image/png;base64,${data}"/>`,
      '</g>',
    )
  }

  text(layer: Layer, matrix: Matrix): boolean {
    // Text stays text only when the setting is exactly false; left out, it counts as true. The
    // answer false means that no line was written.
    if (this.settings.svgOutlineText !== false) return false
    const lines = textLines(layer, matrix, (area) => this.colorOf(area), escaped, num)
    if (!lines) return false
    for (const line of lines) this.out.push(line)
    return true
  }
}

const cssBlend = (mode: string | undefined): string => (mode ?? 'normal').toLowerCase().replaceAll('_', '-')

/**
 * Fills in defaults, so that whoever parses the mark finds values even where the paint left them
 * out.
 */
const plainGradient = (p: Paint) => ({
  type: p.type,
  stops: p.stops ?? [],
  transform: p.transform ?? { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
  opacity: p.opacity ?? 1,
  visible: true,
  blendMode: p.blendMode ?? 'NORMAL',
})

/** Upright boxes and ellipses keep their kind, so that they come back as what they are. */
function simpleShape({ simple, matrix: m, layer }: Area): string | null {
  // Reads only the scale and shift of the matrix, so `simple` may be set only for areas that are
  // neither turned nor skewed.
  const w = layer.laid.size.x * m.m00
  const h = layer.laid.size.y * m.m11
  if (simple === 'ellipse') {
    if (Math.abs(w - h) < 1e-3)
      return `circle cx="${num(m.m02 + w / 2)}" cy="${num(m.m12 + h / 2)}" r="${num(w / 2)}"`
    return `ellipse cx="${num(m.m02 + w / 2)}" cy="${num(m.m12 + h / 2)}" rx="${num(w / 2)}" ry="${num(h / 2)}"`
  }
  // Under uneven scale a round corner would need two radii, so the caller writes a path instead.
  if (Math.abs(m.m00 - m.m11) > 1e-4) return null
  // Reads the first corner only, so all four must be equal. The cap keeps corners circular: in a
  // box of 100 by 40, a radius of 30 becomes 20, where SVG would shorten only the vertical one.
  const radius = Math.min(cornersOf(layer)[0] * m.m00, Math.min(w, h) / 2)
  const at = `${m.m02 ? ` x="${num(m.m02)}"` : ''}${m.m12 ? ` y="${num(m.m12)}"` : ''}`
  return `rect${at} width="${num(w)}" height="${num(h)}"${radius > 0 ? ` rx="${num(radius)}"` : ''}`
}
