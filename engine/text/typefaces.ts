import type { CanvasKit, Font, Typeface, TypefaceFontProvider } from 'canvaskit-wasm'
import { standaloneFace } from './sfnt.ts'
import type { Face, FaceInstance } from './types.ts'

interface Provided {
  provider: TypefaceFontProvider
  family: string
}

const UNUSED_MS = 30_000

/**
 * The drawing library's side of faces, made on first use. It has no call that sets a typeface's axes, but a
 * paragraph of one letter with font variations, once laid out, gives away the varied typeface.
 */
export class Typefaces {
  private provided = new Map<number, Provided>()
  private typefaces = new Map<number, Typeface>()
  private fonts = new Map<string, Font>()
  /** The instances that were asked for since a time. */
  private used = new Set<number>()
  private since = performance.now()

  /** `letter` names any character that a face has a glyph for. */
  constructor(
    private readonly kit: CanvasKit,
    private readonly letter: (instance: FaceInstance) => string,
  ) {}

  typeface(instance: FaceInstance): Typeface {
    let typeface = this.typefaces.get(instance.id)
    if (!typeface) {
      this.dropUnused()
      this.typefaces.set(instance.id, (typeface = this.make(instance)))
    }
    this.used.add(instance.id)
    return typeface
  }

  /** Subpixel places, linear widths, no hinting: glyphs stand where the layout put them. */
  font(instance: FaceInstance, size: number): Font {
    const key = `${instance.id}:${size}`
    let font = this.fonts.get(key)
    this.used.add(instance.id)
    if (!font) {
      font = new this.kit.Font(this.typeface(instance), size)
      font.setSubpixel(true)
      font.setLinearMetrics(true)
      font.setHinting(this.kit.FontHinting.None)
      font.setEdging(this.kit.FontEdging.AntiAlias)
      if (this.fonts.size > 500) this.dropFonts()
      this.fonts.set(key, font)
    }
    return font
  }

  private make(instance: FaceInstance): Typeface {
    const { kit } = this
    const { face, axes } = instance
    // the way through a paragraph runs ten times as much of the library's code, which is compiled as it first runs
    if (face.axes.every((axis, i) => axis.default === axes[i])) {
      const typeface = kit.Typeface.MakeTypefaceFromData(buffer(standaloneFace(face.bytes, face.index)))
      if (!typeface) throw new Error(`No typeface for ${face.family} ${face.style}`)
      return typeface
    }
    const { provider, family } = this.provide(face)
    const builder = kit.ParagraphBuilder.MakeFromFontProvider(
      new kit.ParagraphStyle({
        textStyle: {
          fontFamilies: [family],
          fontSize: 16,
          fontVariations: face.axes.map(({ tag }, i) => ({ axis: tag, value: axes[i] })),
        },
      }),
      provider,
    )
    builder.addText(this.letter(instance))
    const paragraph = builder.build()
    paragraph.layout(1000)
    const run = paragraph.getShapedLines()[0]?.runs[0] as { typeface: Typeface | null } | undefined
    const typeface = run?.typeface
    paragraph.delete()
    builder.delete()
    if (!typeface) throw new Error(`No typeface for ${face.family} ${face.style}`)
    return typeface
  }

  private provide(face: Face): Provided {
    let provided = this.provided.get(face.id)
    if (!provided) {
      const provider = this.kit.TypefaceFontProvider.Make()
      const family = `face ${face.id}`
      provider.registerFont(buffer(standaloneFace(face.bytes, face.index)), family)
      this.provided.set(face.id, (provided = { provider, family }))
    }
    return provided
  }

  /** A drag along an axis leaves a typeface behind for every value. */
  private dropUnused() {
    if (performance.now() - this.since < UNUSED_MS) return
    this.dropFonts()
    for (const [id, typeface] of this.typefaces) {
      if (this.used.has(id)) continue
      typeface.delete()
      this.typefaces.delete(id)
    }
    this.used.clear()
    this.since = performance.now()
  }

  private dropFonts() {
    for (const font of this.fonts.values()) font.delete()
    this.fonts.clear()
  }

  get count() {
    return this.provided.size + this.typefaces.size + this.fonts.size
  }

  delete() {
    this.dropFonts()
    for (const typeface of this.typefaces.values()) typeface.delete()
    for (const { provider } of this.provided.values()) provider.delete()
    this.typefaces.clear()
    this.provided.clear()
  }
}

/** The library copies what it is given, so a view of a larger buffer has to be cut out first. */
const buffer = (bytes: Uint8Array): ArrayBuffer =>
  bytes.byteLength === bytes.buffer.byteLength
    ? (bytes.buffer as ArrayBuffer)
    : (bytes.slice().buffer as ArrayBuffer)
