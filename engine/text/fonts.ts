import { bytesEqual } from '../../src/shared/document/index.ts'
import { anyFontWith, signWanted } from '../../src/shared/fonts/any-font.ts'
import { BUNDLED_FAMILY, styleKey, styleWeight } from '../../src/shared/fonts/match.ts'
import type { Box } from '../../src/shared/geometry/matrix.ts'
import type { FontVariation } from '../../src/shared/schema/index.ts'
import { composesNothing } from './gsub.ts'
import { type Feature, type HarfBuzz, type Shaped, tagNumber } from './harfbuzz.ts'
import { PageLetters } from './page-letters.ts'
import { PICTURE } from './scripts.ts'
import { readFace, tableOf } from './sfnt.ts'
import type { Face, FaceInstance } from './types.ts'

/** Where a requested (family, style) pair stands. */
export type FontState = 'BOUND' | 'LOADING' | 'MISSING'

interface Binding {
  face: Face
  /** Axis values of the style, in the order of the face's axes. */
  values: readonly number[]
  /** Its instances by font size, for runs that set no axis themselves. */
  sized?: Map<number, FaceInstance>
}

interface LiveInstance extends FaceInstance {
  font: number
  /** Glyph by code point, -1 for unknown, for the Basic Multilingual Plane in pages of 256. */
  glyphs: (Int32Array | undefined)[]
}

/** The faces of one engine module: every document of a page draws with the same ones. */
export class Fonts {
  private faces: Face[] = []
  private hbFaces = new Map<number, number>()
  private bindings = new Map<string, Binding>()
  private missing = new Map<string, { family: string; style: string }>()
  private asked = new Map<string, { family: string; style: string }>()
  private instances = new Map<string, LiveInstance>()
  private byId: LiveInstance[] = []
  /** By face: Latin text can be shaped without composing. */
  private uncomposed: boolean[] = []
  /** By face: some of its letters have colours of their own. */
  private colored: boolean[] = []
  private pageLetters = new Map<string, PageLetters | null>()
  private drawn = new Map<FaceInstance, PageLetters>()
  /** The upright and the slanted face that ship with the application. */
  private builtIn: Face[] = []
  fallbackFamilies: readonly string[] = []
  /** By face: what was found for single signs. */
  private found = new Map<Face, Binding>()
  private sought = new Set<string>()
  /** Rises whenever a pair gets another face: what was laid out with an older number may be stale. */
  version = 1
  /** The last one at which a pair that was in use changed its face. */
  reboundVersion = 0
  /** Nobody has asked for, or bound, another family than the one that ships with the application. */
  onlyBuiltIn = true
  /** Asked once for every pair that a text needs and nobody bound. */
  onRequest: (family: string, style: string) => void = () => {}
  onBound: (family: string, style: string) => void = () => {}

  constructor(readonly hb: HarfBuzz) {}

  /** A handle, or -1 for bytes that are no font. */
  add(bytes: Uint8Array, index = 0, builtIn = false): number {
    // the page's font service hands in the faces that ship with the application like any others
    const shipped = this.builtIn.find((face) => face.index === index && bytesEqual(face.bytes, bytes))
    if (shipped) return shipped.id
    const facts = readFace(bytes, index)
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
    const key = pairKey(family, style)
    const old = this.bindings.get(key)
    const shown = old ?? (isBundled(family) ? this.standIn(style) : null)
    if (shown && shown.face !== face) this.reboundVersion = this.version
    const binding = { face, values: valuesOfStyle(face, style) }
    this.bindings.set(key, binding)
    if (signWanted(family) !== null) this.found.set(face, binding)
    this.onlyBuiltIn &&= isBundled(family)
    this.missing.delete(key)
    this.asked.delete(key)
    // the built-in faces set their texts before anybody names them
    if (shown?.face === face) return true
    this.version++
    this.onBound(family, style)
    return true
  }

  setMissing(family: string, style: string) {
    const key = pairKey(family, style)
    // looked for again in vain: every text stands as it did
    if (this.bindings.has(key) || this.missing.has(key)) return
    this.asked.delete(key)
    this.missing.set(key, { family, style })
    this.onlyBuiltIn &&= isBundled(family)
    this.version++
    this.onBound(family, style)
  }

  state(family: string, style: string): FontState {
    const key = pairKey(family, style)
    return this.bindings.has(key) ? 'BOUND' : this.missing.has(key) ? 'MISSING' : 'LOADING'
  }

  /** Asks the page for a pair, once. */
  request(family: string, style: string) {
    const key = pairKey(family, style)
    if (this.bindings.has(key) || this.missing.has(key) || this.asked.has(key)) return
    this.asked.set(key, { family, style })
    this.onlyBuiltIn &&= isBundled(family)
    this.onRequest(family, style)
  }

  /** Asks for a pair if need be; answers whether a text can be set in it now. */
  need(family: string, style: string): boolean {
    this.request(family, style)
    return isBundled(family) || this.bindings.has(pairKey(family, style))
  }

  /** Some pair was asked for and has no answer yet. */
  get waiting(): boolean {
    return this.asked.size > 0
  }

  binding(family: string, style: string): Face | null {
    return this.bindings.get(pairKey(family, style))?.face ?? null
  }

  /** The instance that sets a run, and whether it only stands in for the one the run names. */
  resolve(
    family: string,
    style: string,
    size: number,
    variations?: readonly FontVariation[],
    ownOpticalSize = false,
  ): { instance: FaceInstance; substitute: boolean } {
    const bound = this.bindings.get(pairKey(family, style))
    const binding = bound ?? this.standIn(style)
    const { face, values } = binding
    const sized = variations?.length || ownOpticalSize ? null : (binding.sized ??= new Map())
    let instance = sized?.get(size)
    if (!instance) {
      instance = this.instance(face, axisValues(face, values, size, variations, ownOpticalSize))
      sized?.set(size, instance)
    }
    return {
      instance,
      // The family that ships with the application is itself even before a font service has named it
      substitute: !bound && !(face.builtIn && isBundled(family)),
    }
  }

  /** Always a built-in face: of whatever else was loaded meanwhile, lines would wrap anew. */
  private standIn(style: string): Binding {
    const slanted = styleWeight(style).italic
    const face = this.builtIn.find((f) => styleWeight(f.style).italic === slanted) ?? this.builtIn[0]
    if (!face) throw new Error('No face has been added yet')
    return { face, values: valuesOfStyle(face, style) }
  }

  /**
   * The instance for a cluster that `own` lacks: of a family made for its script, else a built-in face, else the first
   * fallback family that has all of it. A family that could have it and was never asked for is requested; null means
   * that nothing has it.
   */
  fallback(cluster: string, style: string, size: number, wanted: readonly string[]): FaceInstance | null {
    const isLoading = (family: string) => this.state(family, 'Regular') === 'LOADING'
    let better: string | undefined
    for (const family of wanted) {
      const instance = this.boundWith(cluster, family, style, size)
      if (!instance) {
        if (!better && isLoading(family)) better = family
        continue
      }
      // now that the family has proved useful: a bold title is bold in every script
      this.request(family, style)
      if (better) this.request(better, 'Regular')
      return instance
    }
    // before anything that other texts happened to load: with that, lines would wrap anew
    for (const face of this.builtIn) {
      const instance = this.instance(face, axisValues(face, valuesOfStyle(face, style), size))
      if (!this.covers(instance, cluster)) continue
      // it has some pictures in black
      if (better && PICTURE.test(cluster)) this.request(better, 'Regular')
      return instance
    }
    for (const family of this.fallbackFamilies) {
      const instance = this.boundWith(cluster, family, style, size)
      if (!instance) continue
      // it serves until the family that is made for these letters comes
      if (better) this.request(better, 'Regular')
      return instance
    }
    const next = better ?? this.fallbackFamilies.find(isLoading)
    if (!next) return this.lastResort(cluster, size)
    this.request(next, 'Regular')
    return null
  }

  private boundWith(cluster: string, family: string, style: string, size: number): FaceInstance | null {
    const bound = this.bindings.get(pairKey(family, style)) ?? this.bindings.get(pairKey(family, 'Regular'))
    if (!bound) return null
    const instance = this.instance(bound.face, axisValues(bound.face, bound.values, size))
    return this.covers(instance, cluster) ? instance : null
  }

  /** Any font of the computer that has the sign, once everything that usually has it was asked for in vain. */
  private lastResort(cluster: string, size: number): FaceInstance | null {
    for (const { face, values } of this.found.values()) {
      const instance = this.instance(face, axisValues(face, values, size))
      if (this.covers(instance, cluster)) return instance
    }
    const codePoint = cluster.codePointAt(0) as number
    const family = anyFontWith(codePoint)
    // one after the other: what is found for the first sign of a script has the others too
    const isAsking = [...this.asked.values()].some((pair) => signWanted(pair.family) !== null)
    if (isAsking || isPrivate(codePoint) || this.sought.size >= MOST_SOUGHT) return null
    this.sought.add(family)
    this.request(family, 'Regular')
    return null
  }

  instance(face: Face, axes: readonly number[]): LiveInstance {
    const key = `${face.id}:${axes.join(',')}`
    let instance = this.instances.get(key)
    if (!instance) {
      const font = this.hb.createFont(this.hbFaces.get(face.id) as number, face.axes, axes)
      instance = { id: this.byId.length, face, axes, font, glyphs: [] }
      this.instances.set(key, instance)
      this.byId.push(instance)
    }
    return instance
  }

  /** What the page itself draws in such a style, for letters that no face has; null where there is no page. */
  drawnByPage(style: string): FaceInstance | null {
    const { weight, italic } = styleWeight(style)
    const key = `${weight}${italic}`
    let letters = this.pageLetters.get(key)
    if (letters === undefined)
      this.pageLetters.set(key, (letters = PageLetters.in(style, this.standIn(style).face)))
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
      this.needsNoComposing(instance) &&
      this.covers(instance, text)
    return this.hb.shape(this.fontOf(instance), text, rtl, simple ? NO_COMPOSING : features)
  }

  private needsNoComposing(instance: FaceInstance): boolean {
    const { id, bytes, index } = instance.face
    if (this.uncomposed[id] === undefined) {
      const glyphs = new Set<number>()
      for (let codePoint = 32; codePoint <= 0x2026; codePoint++)
        if (LATIN.test(String.fromCharCode(codePoint))) glyphs.add(this.glyph(instance, codePoint))
      this.uncomposed[id] = composesNothing(tableOf(bytes, index, 'GSUB'), glyphs)
    }
    return this.uncomposed[id]
  }

  /** The shaping library's font of an instance. */
  fontOf(instance: FaceInstance): number {
    return this.byId[instance.id].font
  }

  /** The box in em of a glyph in colours of its own, which no outline shows; null for all others. */
  colorBox(instance: FaceInstance, glyph: number, advance: number): Box | null {
    const { id, metrics } = instance.face
    const face = this.hbFaces.get(id)
    if (face === undefined) return null
    this.colored[id] ??= this.hb.hasColors(face)
    const font = this.fontOf(instance)
    if (!this.colored[id] || !this.hb.hasColor(face, font, glyph)) return null
    // fonts of pictures fill their lines
    const { ascent, descent } = metrics
    const line = { x: 0, y: -ascent, width: advance, height: ascent + descent }
    return this.hb.inkBox(font, glyph) ?? line
  }

  glyph(instance: FaceInstance, codePoint: number): number {
    const { glyphs, font } = this.byId[instance.id]
    glyphs[codePoint >> 8] ??= new Int32Array(256).fill(-1)
    const page = glyphs[codePoint >> 8] as Int32Array
    const at = codePoint & 255
    if (page[at] < 0) page[at] = this.hb.nominalGlyph(font, codePoint)
    return page[at]
  }

  /** Any character that the face has a glyph for. */
  someLetter(instance: FaceInstance): string {
    if (this.glyph(instance, 97)) return 'a'
    let codePoint = 33
    while (codePoint < 0x1ffff && !this.glyph(instance, codePoint)) codePoint++
    return String.fromCodePoint(codePoint)
  }

  covers(instance: FaceInstance, text: string): boolean {
    if (instance.outlined) return true
    const first = this.byId[instance.id].glyphs[0]
    for (let i = 0; i < text.length; i++) {
      const unit = text.charCodeAt(i)
      if (unit < 256 && first && first[unit] > 0) continue
      const codePoint = text.codePointAt(i) as number
      if (codePoint > 0xffff) i++
      if (!isIgnorable(codePoint) && !this.glyph(instance, codePoint)) return false
    }
    return true
  }

  get stats() {
    return { faces: this.faces.length, instances: this.byId.length, shapings: this.hb.shapings }
  }
}

/** Each answer lays texts out again: one full of signs that nobody has must come to rest. */
const MOST_SOUGHT = 100
/** Every font draws something else there. */
const isPrivate = (codePoint: number) => (codePoint >= 0xe000 && codePoint <= 0xf8ff) || codePoint >= 0xf0000

const LATIN = /^[ -~\u00a0-\u017f\u2013\u2014\u2018-\u201d\u2026]*$/
/** Without composing no marks come about that would have to be placed. */
const NO_COMPOSING: readonly Feature[] = ['ccmp', 'mark', 'mkmk'].map((tag) => ({ tag, value: 0 }))

export const isBundled = (family: string) =>
  family === BUNDLED_FAMILY || family.toLowerCase() === BUNDLED_FAMILY.toLowerCase()

const pairKeys = new Map<string, Map<string, string>>()

/** Kept: every stretch of every text asks for its pair. */
export function pairKey(family: string, style: string): string {
  let styles = pairKeys.get(family)
  if (!styles) pairKeys.set(family, (styles = new Map()))
  let key = styles.get(style)
  if (!key) styles.set(style, (key = `${family.toLowerCase()}\n${styleKey(style)}`))
  return key
}

/** Characters that draw nothing and so need no glyph: controls, joiners, selectors, separators. */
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

/** The named instance of that style; else weight and slant as its name says. */
function valuesOfStyle(face: Face, style: string): readonly number[] {
  if (!face.axes.length) return []
  const key = styleKey(style)
  const named = face.named.find((n) => styleKey(n.name) === key)
  if (named) return named.values
  const { weight, italic } = styleWeight(style)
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

function axisValues(
  face: Face,
  base: readonly number[],
  size: number,
  variations?: readonly FontVariation[],
  ownOpticalSize = false,
): readonly number[] {
  if (!face.axes.length) return base
  return face.axes.map((axis, i) => {
    const tag = tagNumber(axis.tag)
    const own = variations?.find((v) => v.axisTag === tag)?.value
    const value = axis.tag === 'opsz' && !ownOpticalSize ? size : (own ?? base[i])
    return clamp(value, axis.min, axis.max)
  })
}

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))
