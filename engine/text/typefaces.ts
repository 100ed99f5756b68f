import type { CanvasKit, Font, Typeface, TypefaceFontProvider } from 'canvaskit-wasm'
import { extractFromCollection } from './font-file.ts'
import type { Face, FaceInstance } from './text-types.ts'

interface Provided {
  provider: TypefaceFontProvider
  family: string
}

const UNUSED_MS = 30_000

/**
 * Creates and caches the drawing library's typefaces. The library can't set the axes of a variable font directly.
 * Instead, a paragraph of one character is laid out with the axis values, and its typeface is taken from the result.
 */
export class Typefaces {
  private provided = new Map<number, Provided>()
  private typefaces = new Map<number, Typeface>()
  private fonts = new Map<string, Font>()
  /** IDs of the font instances used since the time `since`. `dropUnused` deletes the typefaces of all others. */
  private used = new Set<number>()
  private since = performance.now()

  /** `letter` returns any character for which a font has a glyph. */
  constructor(
    private readonly kit: CanvasKit,
    private readonly letter: (instance: FaceInstance) => string,
  ) {}

  typefaceOf(instance: FaceInstance): Typeface {
    let typeface = this.typefaces.get(instance.id)
    if (!typeface) {
      this.dropUnused()
      this.typefaces.set(instance.id, (typeface = this.make(instance)))
    }
    this.used.add(instance.id)
    return typeface
  }

  /**
   * Returns a font for drawing at this size. Hinting is off and positions may be fractions of a pixel, so that glyphs
   * are drawn exactly where the layout has them.
   */
  fontAtSize(instance: FaceInstance, size: number): Font {
    const key = `${instance.id}:${size}`
    let font = this.fonts.get(key)
    this.used.add(instance.id)
    if (!font) {
      font = new this.kit.Font(this.typefaceOf(instance), size)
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
    // With default axis values, load the font directly. Laying out a paragraph is slow on first use, because its code
    // must be compiled
    if (face.axes.every((axis, i) => axis.default === axes[i])) {
      const typeface = kit.Typeface.MakeTypefaceFromData(
        exactBufferOf(extractFromCollection(face.bytes, face.index)),
      )
      if (!typeface) throw new Error(`No typeface for ${face.family} ${face.style}`)
      return typeface
    }
    const { provider, family } = this.registerFace(face)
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

  private registerFace(face: Face): Provided {
    let provided = this.provided.get(face.id)
    if (!provided) {
      const provider = this.kit.TypefaceFontProvider.Make()
      const family = `face ${face.id}`
      provider.registerFont(exactBufferOf(extractFromCollection(face.bytes, face.index)), family)
      this.provided.set(face.id, (provided = { provider, family }))
    }
    return provided
  }

  /**
   * Deletes typefaces that weren't used for 30 seconds. Dragging the slider of a font's axis creates one for every
   * value.
   */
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

/** Returns the bytes in a buffer that contains nothing else, because the library reads the whole buffer. */
const exactBufferOf = (bytes: Uint8Array): ArrayBuffer =>
  bytes.byteLength === bytes.buffer.byteLength
    ? (bytes.buffer as ArrayBuffer)
    : (bytes.slice().buffer as ArrayBuffer)
