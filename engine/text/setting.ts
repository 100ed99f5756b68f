import type { DerivedTextData } from '../../src/shared/schema/index.ts'
import { counts } from '../counts.ts'
import type { Layer, Vector } from '../layer.ts'
import { type Measured, TextBlock } from './block.ts'
import type { ShapeCache } from './items.ts'
import { layOut } from './layout.ts'
import { findLetters } from './letters.ts'
import { layOnPath } from './on-path.ts'
import { type TextSource, type TextSpec, textSpec } from './spec.ts'
import { stampOf } from './stamp.ts'
import { storedLayout } from './stored.ts'
import type { TextLayout } from './types.ts'
import { isShownWhole } from './whole.ts'

/** A layer's words in their type. Nothing is shaped before somebody needs glyphs that the document doesn't bring. */
export class Setting {
  readonly spec: TextSpec
  /** The last revision of the layer at which `source` was found to set it alike. */
  rev: number
  /** Some of it names a face that isn't here, or not yet. */
  readonly lacksFont: boolean
  readonly #fontsVersion: number
  #block: TextBlock | null = null
  /** What the layer showed until its last change: most of a long text's paragraphs are still those. */
  #before: TextBlock | null
  #unbroken: Measured | null = null
  #broken: Measured | null = null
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
    before?: Setting,
  ) {
    const spec = textSpec(source)
    this.spec = spec
    this.rev = layer.rev
    this.#before = before ? (before.#block ?? before.#before) : null
    const { fonts } = cache
    let lacks = false
    for (const run of spec.runs) {
      const { family, style } = spec.styles[run.style]
      if (!fonts.need(family, style)) lacks = true
    }
    this.lacksFont = lacks
    this.#fontsVersion = fonts.version
  }

  /** False once a font arrived that it may be set in. */
  get isFresh(): boolean {
    const { version, reboundVersion } = this.cache.fonts
    return this.#fontsVersion === version || (!!this.#block?.settled && this.#fontsVersion > reboundVersion)
  }

  /** Its glyphs, ready for any width. */
  get block(): TextBlock {
    if (this.#block) return this.#block
    counts.shapedTexts++
    this.#block = this.#counted(() => new TextBlock(this.cache, this.spec, this.#before))
    this.#before = null
    return this.#block
  }

  /** Its lines in a box so wide. The last answers are at hand here: layout asks for them again and again. */
  measure(width: number): Measured {
    if (width === Number.POSITIVE_INFINITY) return (this.#unbroken ??= this.block.measure(width))
    if (this.#unbroken && width >= this.#unbroken.width) return this.#unbroken
    if (!this.#broken || this.#brokenAt !== width) this.#broken = this.block.measure(width)
    this.#brokenAt = width
    return this.#broken
  }

  /** A face for all of it, or for some of its letters, isn't here. */
  get isLacking(): boolean {
    this.#isLacking ??= this.lacksFont || this.block.lacksLetters
    return this.#isLacking
  }

  get stamp(): string {
    this.#stamp ||= stampOf(this.spec, this.layer)
    return this.#stamp
  }

  /** Without its font a text shows the letters that came with the document, until somebody changes it. */
  lettersIn(box: Vector): DerivedTextData | null {
    return this.isLacking ? findLetters(this.layer, this.stamp, box) : null
  }

  /** Lines and glyphs in the box that the layer has. */
  get layout(): TextLayout {
    const { layer } = this
    const box = layer.laid.size
    const whole = this.spec.maxLines !== null && isShownWhole(layer)
    if (this.#layout && this.#isWhole === whole && this.#box?.x === box.x && this.#box.y === box.y)
      return this.#layout
    counts.placedTexts++
    const letters = this.lettersIn(box)
    if (letters) this.#layout = storedLayout(letters, this.spec, layer.node.doc, this.cache)
    else {
      const { block } = this
      const onPath = this.source.type === 'TEXT_PATH'
      this.#layout = this.#counted(() =>
        onPath ? layOnPath(block, layer) : layOut(block, box.x, box.y, whole),
      )
    }
    this.#box = box
    this.#isWhole = whole
    return this.#layout
  }

  #counted<T>(make: () => T): T {
    const { hb } = this.cache.fonts
    const before = hb.shapings
    const made = make()
    counts.textShapings += hb.shapings - before
    return made
  }
}
