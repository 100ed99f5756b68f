/**
 * Finds out whether a font's `ccmp` feature, which joins letters with combining marks, can be turned off. The shaper
 * tries its rules on every letter, which takes two fifths of its time, although in most fonts no rule matches plain
 * text.
 */

/** Features that are always on and may replace glyphs before `ccmp` sees them. */
const ALWAYS_ON = new Set(['rvrn', 'locl', 'rlig', 'liga', 'clig', 'calt', 'rclt', 'ltra', 'ltrm'])

/** Whether `ccmp` never changes text that consists only of these glyphs. Returns false if that is uncertain. */
export function canSkipGlyphComposition(gsub: DataView | undefined, glyphs: ReadonlySet<number>): boolean {
  try {
    return !!gsub && new Substitutions(gsub, glyphs).featureNeverApplies('ccmp')
  } catch (error) {
    // A broken font: one of its offsets points past the end of the table
    if (error instanceof RangeError) return false
    throw error
  }
}

/** Reads a font's glyph substitution table (GSUB). Parameters named `at` are offsets in that table. */
class Substitutions {
  constructor(
    private readonly table: DataView,
    private readonly glyphs: ReadonlySet<number>,
  ) {}

  featureNeverApplies(featureTag: string): boolean {
    // Later versions of the table can replace features depending on the font's axis values, which isn't supported here
    if (this.table.getUint32(0) !== 0x10000) return false
    const features = this.defaultFeatures()
    const own = features.filter((feature) => feature.tag === featureTag).flatMap(({ lookups }) => lookups)
    const last = Math.max(...own)
    const runsBefore = features.some(
      (other) => ALWAYS_ON.has(other.tag) && (other.tag === 'rvrn' || other.lookups.some((i) => i <= last)),
    )
    const lookups = this.offsets(this.offset(0, 8), 0)
    return own.length > 0 && !runsBefore && !own.some((i) => this.lookupMatches(lookups[i]))
  }

  /** Returns the features that each script uses for text in no particular language. */
  private defaultFeatures() {
    const [scripts, features] = [this.offset(0, 4), this.offset(0, 6)]
    const indexes = new Set<number>()
    for (let i = 0; i < this.word(scripts); i++) {
      const script = this.offset(scripts, 6 + i * 6)
      if (this.word(script)) for (const index of this.list(this.offset(script, 0) + 4)) indexes.add(index)
    }
    return [...indexes].map((i) => ({
      tag: String.fromCharCode(...[0, 1, 2, 3].map((k) => this.table.getUint8(features + 2 + i * 6 + k))),
      lookups: this.list(this.offset(features, 6 + i * 6) + 2),
    }))
  }

  private lookupMatches(at: number): boolean {
    return this.offsets(at, 4).some((subtable) => this.subtableMatches(this.word(at), subtable))
  }

  private subtableMatches(type: number, at: number): boolean {
    const format = this.word(at)
    if (type === EXTENSION) return this.subtableMatches(this.word(at + 2), at + this.table.getUint32(at + 4))
    if (type === CONTEXT && format === 3)
      return this.words(at + 6, this.word(at + 2)).every(
        (coverage) => this.coverageIndexes(at + coverage).length,
      )
    if (type === CHAIN && format === 3)
      return this.readSequences(at + 2, 0).every((list) =>
        list.every((one) => this.coverageIndexes(at + one).length),
      )
    const firsts = this.coverageIndexes(this.offset(at, 2))
    if (!firsts.length) return false
    const isHere = (glyph: number) => this.glyphs.has(glyph)
    if (type === LIGATURE) {
      const sets = this.offsets(at, 4)
      return firsts.some((i) =>
        this.offsets(sets[i], 0).some((rule) => this.words(rule + 4, this.word(rule + 2) - 1).every(isHere)),
      )
    }
    if (type !== CHAIN) return true
    const classes = [4, 6, 8].map((field) => (format === 2 ? this.glyphClasses(at, field) : this.glyphs))
    return this.offsets(at, format === 2 ? 10 : 4).some(
      (set) =>
        set !== at &&
        this.offsets(set, 0).some((rule) =>
          this.readSequences(rule, 1).every((list, part) => list.every((one) => classes[part].has(one))),
        ),
    )
  }

  /**
   * Reads the three glyph lists of a chained rule: the glyphs expected before its position, at it and after it. The
   * table omits the first `implied` glyphs of the middle list.
   */
  private readSequences(at: number, implied: number): number[][] {
    const before = this.list(at)
    const middle = at + 2 + before.length * 2
    const input = this.words(middle + 2, this.word(middle) - implied)
    return [before, input, this.list(middle + 2 + input.length * 2)]
  }

  /** Returns the coverage indexes of the text's glyphs, which are their positions in the list of a coverage table. */
  private coverageIndexes(at: number): number[] {
    if (this.word(at) === 1) return this.list(at + 2).flatMap((glyph, i) => (this.glyphs.has(glyph) ? i : []))
    return this.glyphsInRanges(at).map(({ step, value }) => value + step)
  }

  /** Returns the classes that the text's glyphs may have. Class 0 contains all glyphs that the table doesn't list. */
  private glyphClasses(subtable: number, field: number): Set<number> {
    const at = this.offset(subtable, field)
    if (at === subtable) return new Set([0])
    if (this.word(at) === 2) return new Set([0, ...this.glyphsInRanges(at).map(({ value }) => value)])
    return new Set([0, ...this.list(at + 4).filter((_, i) => this.glyphs.has(this.word(at + 2) + i))])
  }

  private glyphsInRanges(at: number): { step: number; value: number }[] {
    const found = []
    for (let i = 0; i < this.word(at + 2); i++) {
      const [first, last, value] = this.words(at + 4 + i * 6, 3)
      for (let glyph = first; glyph <= last; glyph++)
        if (this.glyphs.has(glyph)) found.push({ step: glyph - first, value })
    }
    return found
  }

  private word = (at: number) => this.table.getUint16(at)
  private words = (at: number, count: number) =>
    Array.from({ length: count }, (_, i) => this.word(at + i * 2))
  private list = (at: number) => this.words(at + 2, this.word(at))
  private offset = (base: number, field: number) => base + this.word(base + field)
  private offsets = (base: number, field: number) => this.list(base + field).map((offset) => base + offset)
}

const LIGATURE = 4
const CONTEXT = 5
const CHAIN = 6
const EXTENSION = 7
