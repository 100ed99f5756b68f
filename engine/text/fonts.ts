import { bytesEqual } from '../../src/shared/document/index.ts'
import { characterOfFallbackFamily, fallbackFamilyFor } from '../../src/shared/fonts/fallback-family.ts'
import { BUNDLED_FAMILY, normalizeStyleName, parseStyleName } from '../../src/shared/fonts/match.ts'
import type { Box } from '../../src/shared/geometry/matrix.ts'
import type { FontVariation } from '../../src/shared/schema/index.ts'
import { BrowserGlyphs } from './browser-glyphs.ts'
import { fontTableOf, readFontFile } from './font-file.ts'
import { canSkipGlyphComposition } from './glyph-substitutions.ts'
import { type Feature, type HarfBuzz, type Shaped, tagNumber } from './harfbuzz.ts'
import type { Face, FaceInstance } from './text-types.ts'
import { EMOJI_PATTERN } from './writing-systems.ts'

/** Whether the font for a requested family and style is loaded, still loading or missing. */
export type FontState = 'BOUND' | 'LOADING' | 'MISSING'

interface Binding {
  face: Face
  /** Values of the variable font's axes for this style, in the order of the font's axes. */
  values: readonly number[]
  /** Font instances by font size, for runs of text that don't set any axis themselves. */
  sized?: Map<number, FaceInstance>
}

interface LiveInstance extends FaceInstance {
  font: number
  /** Glyph index by code point in pages of 256, or -1 where it hasn't been looked up yet. */
  glyphs: (Int32Array | undefined)[]
}

/** The fonts of one engine module. All documents in the same browser tab share them. */
export class Fonts {
  private faces: Face[] = []
  private hbFaces = new Map<number, number>()
  private bindings = new Map<string, Binding>()
  private missing = new Map<string, { family: string; style: string }>()
  private pendingRequests = new Map<string, { family: string; style: string }>()
  private instances = new Map<string, LiveInstance>()
  private byId: LiveInstance[] = []
  /** For each font, whether plain Latin text can be shaped without the rules for combining marks, which is faster. */
  private uncomposed: boolean[] = []
  /** For each font, whether some glyphs have their own colours, such as emoji. */
  private colored: boolean[] = []
  private pageLetters = new Map<string, BrowserGlyphs | null>()
  private drawn = new Map<FaceInstance, BrowserGlyphs>()
  /** The upright and the italic font that ship with the application. */
  private builtIn: Face[] = []
  fallbackFamilies: readonly string[] = []
  /** Fonts that were found for single characters that no usual fallback font has. */
  private foundForCharacters = new Map<Face, Binding>()
  private searchedFamilies = new Set<string>()
  /**
   * Increases whenever a family and style gets another font. Texts that were laid out with an older version may be
   * outdated.
   */
  version = 1
  /**
   * The value of `version` before a font that was already in use was last replaced. Texts that were laid out later stay
   * up to date, provided that they use no substitute fonts.
   */
  reboundVersion = 0
  /** Whether only the font family that ships with the application has been requested or loaded. */
  onlyBuiltIn = true
  /**
   * Increases whenever `fallbackInstanceFor` finds that a more suitable font is still loading. Texts compare it before
   * and after shaping, to know whether they have to wait for a font.
   */
  awaitedFallbacks = 0
  /** Called once for each family and style that a text needs and that isn't loaded. */
  onRequest: (family: string, style: string) => void = () => {}
  onBound: (family: string, style: string) => void = () => {}

  constructor(readonly hb: HarfBuzz) {}

  /** Adds a font file and returns its handle, or -1 if the bytes aren't a valid font. */
  add(bytes: Uint8Array, index = 0, builtIn = false): number {
    // The page's font service may also add the built-in fonts; these keep their handle
    const shipped = this.builtIn.find((face) => face.index === index && bytesEqual(face.bytes, bytes))
    if (shipped) return shipped.id
    const facts = readFontFile(bytes, index)
    if (!facts) return -1
    const id = this.faces.length
    const hbFace = this.hb.createFace(bytes, index)
    const face: Face = { id, bytes, index, ...facts, features: this.hb.featureTags(hbFace), builtIn }
    this.faces.push(face)
    this.hbFaces.set(id, hbFace)
    if (builtIn) this.builtIn.push(face)
    return id
  }

  bind(family: string, style: string, handle: number): boolean {
    const face = this.faces[handle]
    if (!face) return false
    const key = fontKey(family, style)
    const old = this.bindings.get(key)
    const shown = old ?? (isBundledFamily(family) ? this.substituteFor(style) : null)
    if (shown && shown.face !== face) this.reboundVersion = this.version
    const binding = { face, values: axisValuesOfStyle(face, style) }
    this.bindings.set(key, binding)
    if (characterOfFallbackFamily(family) !== null) this.foundForCharacters.set(face, binding)
    this.onlyBuiltIn &&= isBundledFamily(family)
    this.missing.delete(key)
    this.pendingRequests.delete(key)
    // The built-in fonts were already used for this family before they were registered for it, so no text changes
    if (shown?.face === face) return true
    this.version++
    this.onBound(family, style)
    return true
  }

  setMissing(family: string, style: string) {
    const key = fontKey(family, style)
    // The font was already missing or has been loaded since, so no text changes
    if (this.bindings.has(key) || this.missing.has(key)) return
    this.pendingRequests.delete(key)
    this.missing.set(key, { family, style })
    this.onlyBuiltIn &&= isBundledFamily(family)
    this.version++
    this.onBound(family, style)
  }

  state(family: string, style: string): FontState {
    const key = fontKey(family, style)
    return this.bindings.has(key) ? 'BOUND' : this.missing.has(key) ? 'MISSING' : 'LOADING'
  }

  /**
   * Requests the font for a family and style from the page, unless that was done before. Returns whether the font is
   * still loading.
   */
  request(family: string, style: string): boolean {
    const key = fontKey(family, style)
    if (this.bindings.has(key) || this.missing.has(key)) return false
    if (this.pendingRequests.has(key)) return true
    this.pendingRequests.set(key, { family, style })
    this.onlyBuiltIn &&= isBundledFamily(family)
    this.onRequest(family, style)
    return this.pendingRequests.has(key)
  }

  /** Requests a font if necessary. Returns whether text can be set in it now. */
  requestIfMissing(family: string, style: string): boolean {
    this.request(family, style)
    return isBundledFamily(family) || this.bindings.has(fontKey(family, style))
  }

  /** Whether any requested font is still loading. */
  get isWaiting(): boolean {
    return this.pendingRequests.size > 0
  }

  boundFace(family: string, style: string): Face | null {
    return this.bindings.get(fontKey(family, style))?.face ?? null
  }

  /** Returns the font instance for a run of text, and whether it is a substitute for the font that the run names. */
  resolveInstance(
    family: string,
    style: string,
    size: number,
    variations?: readonly FontVariation[],
    ownOpticalSize = false,
  ): { instance: FaceInstance; substitute: boolean } {
    const bound = this.bindings.get(fontKey(family, style))
    const binding = bound ?? this.substituteFor(style)
    const { face, values } = binding
    const sized = variations?.length || ownOpticalSize ? null : (binding.sized ??= new Map())
    let instance = sized?.get(size)
    if (!instance) {
      instance = this.getOrCreateInstance(
        face,
        resolveAxisValues(face, values, size, variations, ownOpticalSize),
      )
      sized?.set(size, instance)
    }
    return {
      instance,
      // If the text uses the built-in font's family, the built-in font isn't a substitute, even before it is registered
      // under that name
      substitute: !bound && !(face.builtIn && isBundledFamily(family)),
    }
  }

  /**
   * Returns the built-in font that replaces a missing font. Other loaded fonts aren't used, because lines would then
   * wrap differently depending on which fonts are loaded.
   */
  private substituteFor(style: string): Binding {
    const slanted = parseStyleName(style).italic
    const face = this.builtIn.find((f) => parseStyleName(f.style).italic === slanted) ?? this.builtIn[0]
    if (!face) throw new Error('No face has been added yet')
    return { face, values: axisValuesOfStyle(face, style) }
  }

  /**
   * Returns a font instance for a cluster of characters that the text's own font lacks. Tries the families for the
   * script (`preferredFamilies`), the built-in fonts, then the general fallback families. Requests a more suitable
   * family that isn't loaded yet. Returns null if no loaded font has the characters.
   */
  fallbackInstanceFor(
    cluster: string,
    style: string,
    size: number,
    preferredFamilies: readonly string[],
  ): FaceInstance | null {
    const isLoading = (family: string) => this.state(family, 'Regular') === 'LOADING'
    let better: string | undefined
    for (const family of preferredFamilies) {
      const instance = this.loadedInstanceCovering(cluster, family, style, size)
      if (!instance) {
        if (!better && isLoading(family)) better = family
        continue
      }
      // The family is useful here, so request its matching style too: a bold title should be bold in every script
      this.requestFallback(family, style)
      if (better) this.requestFallback(better, 'Regular')
      return instance
    }
    // Built-in fonts come before fallback fonts that other texts loaded, so that lines don't wrap differently depending
    // on them
    for (const face of this.builtIn) {
      const instance = this.getOrCreateInstance(
        face,
        resolveAxisValues(face, axisValuesOfStyle(face, style), size),
      )
      if (!this.hasGlyphsFor(instance, cluster)) continue
      // The built-in font has some emoji, but only in black, so request a better font
      if (better && EMOJI_PATTERN.test(cluster)) this.requestFallback(better, 'Regular')
      return instance
    }
    for (const family of this.fallbackFamilies) {
      const instance = this.loadedInstanceCovering(cluster, family, style, size)
      if (!instance) continue
      // This font serves until the family for the script is loaded
      if (better) this.requestFallback(better, 'Regular')
      return instance
    }
    const next = better ?? this.fallbackFamilies.find(isLoading)
    if (!next) return this.findInstalledFontWith(cluster, size)
    this.requestFallback(next, 'Regular')
    return null
  }

  private requestFallback(family: string, style: string) {
    if (this.request(family, style)) this.awaitedFallbacks++
  }

  private loadedInstanceCovering(
    cluster: string,
    family: string,
    style: string,
    size: number,
  ): FaceInstance | null {
    const bound = this.bindings.get(fontKey(family, style)) ?? this.bindings.get(fontKey(family, 'Regular'))
    if (!bound) return null
    const instance = this.getOrCreateInstance(bound.face, resolveAxisValues(bound.face, bound.values, size))
    return this.hasGlyphsFor(instance, cluster) ? instance : null
  }

  /**
   * Looks for any installed font with the character, once all usual fallback families have failed. Returns null while
   * such a font is loading, or if there is none.
   */
  private findInstalledFontWith(cluster: string, size: number): FaceInstance | null {
    for (const { face, values } of this.foundForCharacters.values()) {
      const instance = this.getOrCreateInstance(face, resolveAxisValues(face, values, size))
      if (this.hasGlyphsFor(instance, cluster)) return instance
    }
    const codePoint = cluster.codePointAt(0) as number
    const family = fallbackFamilyFor(codePoint)
    // Requests one font at a time, because a font found for one character usually has the others of its script
    const isAsking = [...this.pendingRequests.values()].some(
      (pair) => characterOfFallbackFamily(pair.family) !== null,
    )
    if (isAsking && !isPrivateUse(codePoint)) this.awaitedFallbacks++
    if (isAsking || isPrivateUse(codePoint) || this.searchedFamilies.size >= MAX_FONT_SEARCHES) return null
    this.searchedFamilies.add(family)
    this.requestFallback(family, 'Regular')
    return null
  }

  getOrCreateInstance(face: Face, axisCoordinates: readonly number[]): LiveInstance {
    const key = `${face.id}:${axisCoordinates.join(',')}`
    let instance = this.instances.get(key)
    if (!instance) {
      const font = this.hb.createFont(this.hbFaces.get(face.id) as number, face.axes, axisCoordinates)
      instance = { id: this.byId.length, face, axes: axisCoordinates, font, glyphs: [] }
      this.instances.set(key, instance)
      this.byId.push(instance)
    }
    return instance
  }

  /**
   * Returns a font instance for characters that no loaded font has. Its glyphs are traced from the browser's own text
   * drawing. Returns null outside browsers.
   */
  browserDrawnInstance(style: string): FaceInstance | null {
    const { weight, italic } = parseStyleName(style)
    const key = `${weight}${italic}`
    let letters = this.pageLetters.get(key)
    if (letters === undefined)
      this.pageLetters.set(
        key,
        (letters = BrowserGlyphs.createForStyle(style, this.substituteFor(style).face)),
      )
    if (letters) this.drawn.set(letters.instance, letters)
    return letters?.instance ?? null
  }

  shape(instance: FaceInstance, text: string, rtl: boolean, features: readonly Feature[]): Shaped {
    const drawn = this.drawn.get(instance)
    if (drawn) return drawn.shape(text, rtl)
    const simple =
      !rtl &&
      !features.length &&
      LATIN.test(text) &&
      this.canSkipComposing(instance) &&
      this.hasGlyphsFor(instance, text)
    return this.hb.shape(this.shaperFontOf(instance), text, rtl, simple ? NO_COMPOSING : features)
  }

  private canSkipComposing(instance: FaceInstance): boolean {
    const { id, bytes, index } = instance.face
    if (this.uncomposed[id] === undefined) {
      const glyphs = new Set<number>()
      for (let codePoint = 32; codePoint <= 0x2026; codePoint++)
        if (LATIN.test(String.fromCharCode(codePoint))) glyphs.add(this.glyphOf(instance, codePoint))
      this.uncomposed[id] = canSkipGlyphComposition(fontTableOf(bytes, index, 'GSUB'), glyphs)
    }
    return this.uncomposed[id]
  }

  /** Returns the shaping library's handle of a font instance. */
  shaperFontOf(instance: FaceInstance): number {
    return this.byId[instance.id].font
  }

  /**
   * Returns the box of a coloured glyph such as an emoji, in em, or null for ordinary glyphs, whose size follows from
   * their outline.
   */
  colorGlyphBounds(instance: FaceInstance, glyph: number, advance: number): Box | null {
    const { id, metrics } = instance.face
    const face = this.hbFaces.get(id)
    if (face === undefined) return null
    this.colored[id] ??= this.hb.hasColoredGlyphs(face)
    const font = this.shaperFontOf(instance)
    if (!this.colored[id] || !this.hb.isColoredGlyph(face, font, glyph)) return null
    // Emoji without a known box are assumed to fill the line's height
    const { ascent, descent } = metrics
    const line = { x: 0, y: -ascent, width: advance, height: ascent + descent }
    return this.hb.glyphBounds(font, glyph) ?? line
  }

  glyphOf(instance: FaceInstance, codePoint: number): number {
    const { glyphs, font } = this.byId[instance.id]
    glyphs[codePoint >> 8] ??= new Int32Array(256).fill(-1)
    const page = glyphs[codePoint >> 8] as Int32Array
    const at = codePoint & 255
    if (page[at] < 0) page[at] = this.hb.glyphOfCharacter(font, codePoint)
    return page[at]
  }

  /** Returns a character that the font has a glyph for, preferably "a". */
  anyCoveredCharacter(instance: FaceInstance): string {
    if (this.glyphOf(instance, 97)) return 'a'
    let codePoint = 33
    while (codePoint < 0x1ffff && !this.glyphOf(instance, codePoint)) codePoint++
    return String.fromCodePoint(codePoint)
  }

  hasGlyphsFor(instance: FaceInstance, text: string): boolean {
    if (instance.outlined) return true
    const first = this.byId[instance.id].glyphs[0]
    for (let i = 0; i < text.length; i++) {
      const unit = text.charCodeAt(i)
      if (unit < 256 && first && first[unit] > 0) continue
      const codePoint = text.codePointAt(i) as number
      if (codePoint > 0xffff) i++
      if (!isIgnorable(codePoint) && !this.glyphOf(instance, codePoint)) return false
    }
    return true
  }

  get stats() {
    return { faces: this.faces.length, instances: this.byId.length, shapings: this.hb.shapings }
  }
}

/**
 * Maximum number of searches for installed fonts with a missing character. Each result lays out texts again, so a text
 * with many unknown characters would otherwise keep the application busy.
 */
const MAX_FONT_SEARCHES = 100
/** Whether a code point is in a private-use area, where each font has different characters. */
const isPrivateUse = (codePoint: number) =>
  (codePoint >= 0xe000 && codePoint <= 0xf8ff) || codePoint >= 0xf0000

const LATIN = /^[ -~\u00a0-\u017f\u2013\u2014\u2018-\u201d\u2026]*$/
/** Turns off combining marks, including their positioning, which makes shaping plain Latin text faster. */
const NO_COMPOSING: readonly Feature[] = ['ccmp', 'mark', 'mkmk'].map((tag) => ({ tag, value: 0 }))

export const isBundledFamily = (family: string) =>
  family === BUNDLED_FAMILY || family.toLowerCase() === BUNDLED_FAMILY.toLowerCase()

const pairKeys = new Map<string, Map<string, string>>()

/** Returns the lookup key of a family and style. Keys are cached, because every run of text needs one. */
export function fontKey(family: string, style: string): string {
  let styles = pairKeys.get(family)
  if (!styles) pairKeys.set(family, (styles = new Map()))
  let key = styles.get(style)
  if (!key) styles.set(style, (key = `${family.toLowerCase()}\n${normalizeStyleName(style)}`))
  return key
}

/**
 * Whether a character is invisible and so needs no glyph: control characters, joiners, variation selectors and
 * separators.
 */
function isIgnorable(codePoint: number): boolean {
  return (
    codePoint < 32 ||
    (codePoint >= 0x7f && codePoint <= 0x9f) ||
    codePoint === 0xad ||
    (codePoint >= 0x200b && codePoint <= 0x200f) ||
    (codePoint >= 0x2028 && codePoint <= 0x202e) ||
    (codePoint >= 0x2060 && codePoint <= 0x206f) ||
    (codePoint >= 0xfe00 && codePoint <= 0xfe0f) ||
    codePoint === 0xfeff ||
    (codePoint >= 0xe0000 && codePoint <= 0xe0fff)
  )
}

/**
 * Returns the axis values of a style: those of the font's named instance, or else the weight and slant that the style's
 * name implies.
 */
function axisValuesOfStyle(face: Face, style: string): readonly number[] {
  if (!face.axes.length) return []
  const key = normalizeStyleName(style)
  const named = face.named.find((n) => normalizeStyleName(n.name) === key)
  if (named) return named.values
  const { weight, italic } = parseStyleName(style)
  return face.axes.map((axis) => {
    const value =
      axis.tag === 'wght'
        ? weight
        : axis.tag === 'ital'
          ? Number(italic)
          : axis.tag === 'slnt' && italic
            ? axis.min
            : axis.default
    return clamp(value, axis.min, axis.max)
  })
}

function resolveAxisValues(
  face: Face,
  styleValues: readonly number[],
  size: number,
  variations?: readonly FontVariation[],
  ownOpticalSize = false,
): readonly number[] {
  if (!face.axes.length) return styleValues
  return face.axes.map((axis, i) => {
    const tag = tagNumber(axis.tag)
    const own = variations?.find((v) => v.axisTag === tag)?.value
    const value = axis.tag === 'opsz' && !ownOpticalSize ? size : (own ?? styleValues[i])
    return clamp(value, axis.min, axis.max)
  })
}

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))
