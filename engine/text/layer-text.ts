import type { DerivedTextData } from '../../src/shared/schema/index.ts'
import type { Layer, Vector } from '../layer.ts'
import { workCounts } from '../work-counts.ts'
import type { ShapeCache } from './pieces.ts'
import { isShownUntruncated } from './shown-untruncated.ts'
import { findStoredGlyphs } from './stored-glyphs.ts'
import { layoutFromStoredGlyphs } from './stored-layout.ts'
import { TextBlock, type WrappedText } from './text-block.ts'
import { layOutText } from './text-layout.ts'
import { layOutOnPath } from './text-on-path.ts'
import { type TextSource, type TextSpec, textSpecOf } from './text-spec.ts'
import { textHashOf } from './text-stamp.ts'
import type { TextLayout } from './text-types.ts'

/**
 * The shaped text and layout of one text layer. Text is shaped only when its glyphs are needed and the document has no
 * stored outlines for them.
 */
export class LayerText {
  readonly spec: TextSpec
  /** Revision of the layer for which `source` was last checked. */
  rev: number
  /** Whether some of the text uses a font that is missing or still loading. */
  readonly lacksFont: boolean
  readonly #fontsVersion: number
  #block: TextBlock | null = null
  /**
   * The shaped text before the last change. Its unchanged paragraphs are reused, which makes editing long texts fast.
   */
  #before: TextBlock | null
  #unbroken: WrappedText | null = null
  #broken: WrappedText | null = null
  #brokenAt = 0
  #isLacking: boolean | null = null
  #stamp = ''
  #layout: TextLayout | null = null
  #box: Vector | null = null
  #isWhole = false

  constructor(
    private readonly cache: ShapeCache,
    private readonly layer: Layer,
    public source: TextSource,
    before?: LayerText,
  ) {
    const spec = textSpecOf(source)
    this.spec = spec
    this.rev = layer.rev
    this.#before = before ? (before.#block ?? before.#before) : null
    const { fonts } = cache
    let lacks = false
    for (const run of spec.runs) {
      const { family, style } = spec.styles[run.style]
      if (!fonts.requestIfMissing(family, style)) lacks = true
    }
    this.lacksFont = lacks
    this.#fontsVersion = fonts.version
  }

  /** Whether the text's fonts are up to date. False if a font was loaded since that may change how the text looks. */
  get hasCurrentFonts(): boolean {
    const { version, reboundVersion } = this.cache.fonts
    return (
      this.#fontsVersion === version || (!!this.#block?.hasOwnFonts && this.#fontsVersion > reboundVersion)
    )
  }

  /** The text's glyphs, shaped on first use and independent of the layer's width. */
  get shapedText(): TextBlock {
    if (this.#block) return this.#block
    workCounts.shapedTexts++
    this.#block = this.#countShapings(() => new TextBlock(this.cache, this.spec, this.#before))
    this.#before = null
    return this.#block
  }

  /**
   * Breaks the text into lines for this width. Keeps the last results, because auto layout asks for the same widths
   * repeatedly.
   */
  measure(width: number): WrappedText {
    if (width === Number.POSITIVE_INFINITY) return (this.#unbroken ??= this.shapedText.measure(width))
    if (this.#unbroken && width >= this.#unbroken.width) return this.#unbroken
    if (!this.#broken || this.#brokenAt !== width) this.#broken = this.shapedText.measure(width)
    this.#brokenAt = width
    return this.#broken
  }

  /** Whether the font, or the glyphs for some characters, are missing on this device. */
  get lacksGlyphs(): boolean {
    this.#isLacking ??= this.lacksFont || this.shapedText.lacksGlyphs
    return this.#isLacking
  }

  get stamp(): string {
    this.#stamp ||= textHashOf(this.spec, this.layer)
    return this.#stamp
  }

  /**
   * Returns the outlines stored in the document if this device lacks fonts for the text. They are used until the text
   * changes.
   */
  storedGlyphsFor(box: Vector): DerivedTextData | null {
    return this.lacksGlyphs ? findStoredGlyphs(this.layer, this.stamp, box) : null
  }

  /** Lines and glyph positions in the layer's current box. */
  get layout(): TextLayout {
    const { layer } = this
    const box = layer.laid.size
    const whole = this.spec.maxLines !== null && isShownUntruncated(layer)
    if (this.#layout && this.#isWhole === whole && this.#box?.x === box.x && this.#box.y === box.y)
      return this.#layout
    workCounts.placedTexts++
    const letters = this.storedGlyphsFor(box)
    if (letters) this.#layout = layoutFromStoredGlyphs(letters, this.spec, layer.node.doc, this.cache)
    else {
      const { shapedText } = this
      const onPath = this.source.type === 'TEXT_PATH'
      this.#layout = this.#countShapings(() =>
        onPath ? layOutOnPath(shapedText, layer) : layOutText(shapedText, box.x, box.y, whole),
      )
    }
    this.#box = box
    this.#isWhole = whole
    return this.#layout
  }

  #countShapings<T>(make: () => T): T {
    const { hb } = this.cache.fonts
    const before = hb.shapings
    const made = make()
    workCounts.textShapings += hb.shapings - before
    return made
  }
}
