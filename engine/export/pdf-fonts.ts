import { extendBox } from '../../src/shared/geometry/matrix.ts'
import {
  CLOSE_COMMAND,
  CUBIC_COMMAND,
  LINE_COMMAND,
  MOVE_COMMAND,
  type PathData,
  pathBounds,
  QUAD_COMMAND,
} from '../../src/shared/look/path-data.ts'
import type { Box } from '../layer.ts'
import type { FaceInstance } from '../text/text-types.ts'
import { glyphOutlineOf } from '../text/texts.ts'
import { formatNumber, type PdfDocument, toUtf16Hex } from './pdf-document.ts'

/**
 * Converts a path to PDF drawing operators. `scaleX` and `scaleY` scale its points. For glyphs `scaleY` is negative,
 * since their y axis points up.
 */
export function pathOperators(path: PathData, scaleX = 1, scaleY = 1): string {
  const p = path.points
  const out: string[] = []
  let [x, y] = [0, 0]
  let i = 0
  const at = (k: number) => `${formatNumber(p[k] * scaleX)} ${formatNumber(p[k + 1] * scaleY)}`
  for (const verb of path.verbs) {
    if (verb === MOVE_COMMAND) out.push(`${at(i)} m`)
    else if (verb === LINE_COMMAND) out.push(`${at(i)} l`)
    else if (verb === CUBIC_COMMAND) out.push(`${at(i)} ${at(i + 2)} ${at(i + 4)} c`)
    else if (verb === QUAD_COMMAND) {
      const [cx, cy, ex, ey] = [p[i], p[i + 1], p[i + 2], p[i + 3]]
      const ends = [
        x + ((cx - x) * 2) / 3,
        y + ((cy - y) * 2) / 3,
        ex + ((cx - ex) * 2) / 3,
        ey + ((cy - ey) * 2) / 3,
      ]
      out.push(`${ends.map((v, k) => formatNumber(v * (k % 2 ? scaleY : scaleX))).join(' ')} ${at(i + 2)} c`)
    } else out.push('h')
    i += [2, 2, 4, 6, 0][verb]
    if (verb !== CLOSE_COMMAND) {
      x = p[i - 2]
      y = p[i - 1]
    }
  }
  return out.join('\n')
}

/**
 * A character in a PDF font: the text that it represents, and its glyphs. Lengths are in thousandths of the font size.
 */
export interface PdfCharacter {
  text: string
  width: number
  /** Size of the glyphs relative to the font size. */
  scale: number
  /** The glyphs with their positions. `y` is the height above the baseline. */
  glyphs: readonly { id: number; x: number; y: number }[]
}

/**
 * The code and width of an unused letter m that is added to each font. PDF readers estimate the size of a font's
 * characters from the width of its m, and split words where this size changes. So the m has the same ordinary width in
 * all fonts. It has the last code, so that it doesn't replace a character that is used.
 */
const UNUSED_M = { code: 255, width: 600 }

/** Minimum height of a character's box above the baseline, in thousandths of the font size. */
const MIN_CHARACTER_HEIGHT = 500

/** Number of codes that each font reserves for accents, which have no width. */
const RESERVED_ACCENT_CODES = 30

interface CharacterCode {
  code: number
  width: number
}

/**
 * A PDF font with those characters of a font face that the file uses. They are drawn as outlines, so any weight of a
 * variable font can be embedded without its font file. The text of each character is stored too, so that readers can
 * search and copy it.
 */
class CharacterFont {
  private letters = new Map<string, CharacterCode>()
  private drawn: PdfCharacter[] = []
  readonly id: number

  constructor(
    private readonly pdf: PdfDocument,
    private readonly instance: FaceInstance,
    /**
     * Whether the characters are drawn without outlines. Such invisible text is placed over text that is drawn as
     * shapes, so that users can search and copy it.
     */
    private readonly invisible: boolean,
  ) {
    this.id = pdf.reserveObjectId()
  }

  getOrAddCharacter(drawn: PdfCharacter): CharacterCode | null {
    const { text, width, scale, glyphs } = drawn
    // PDF readers interpret a gap between two characters as a space, which would split words with wide letter spacing.
    // So such a character is stored a second time, with a width that includes the spacing.
    const places = glyphs.map(({ id, x, y }) => `${id} ${x} ${y}`).join()
    const key = `${places} ${text} ${Math.round(width / 50)} ${scale}`
    const known = this.letters.get(key)
    if (known) return known
    // Accents must be in the same font as their letters, so some codes are reserved for them.
    if (this.drawn.length >= UNUSED_M.code - 1 - (width ? RESERVED_ACCENT_CODES : 0)) return null
    const letter = { code: this.drawn.push(drawn), width }
    this.letters.set(key, letter)
    return letter
  }

  /**
   * Returns a character's drawing operators, starting with its box. PDF readers use these boxes to select text: they
   * join lines whose boxes overlap, and separate characters whose boxes don't.
   */
  private glyphOperators({ width, scale, glyphs }: PdfCharacter): string {
    let box: Box = { x: 0, y: 0, width, height: MIN_CHARACTER_HEIGHT }
    const shapes: string[] = []
    for (const { id, x, y } of glyphs) {
      const outline = glyphOutlineOf(this.instance, id)
      const size = scale * 1000
      const b = pathBounds(outline)
      if (!b) continue
      box = extendBox(box, {
        x: b.x0 * size + x,
        y: -b.y1 * size + y,
        width: (b.x1 - b.x0) * size,
        height: (b.y1 - b.y0) * size,
      })
      const path = `${pathOperators(outline, size, -size)}\nf`
      shapes.push(x || y ? `q 1 0 0 1 ${x} ${y} cm\n${path}\nQ` : path)
    }
    const { x, y, width: across, height } = box
    const sides = [x, y, x + across, y + height].map(formatNumber).join(' ')
    return `${formatNumber(width)} 0 ${sides} d1\n${this.invisible ? '' : shapes.join('\n')}`
  }

  addToDocument(): void {
    const procs = this.drawn.map(
      (each, i) => `/g${i + 1} ${this.pdf.addStream('', this.glyphOperators(each))} 0 R`,
    )
    // Characters without text need an entry, too. Otherwise, PDF readers guess the text from the glyph's name.
    const meanings = this.drawn.map(
      ({ text }, i) => `<${(i + 1).toString(16).padStart(2, '0')}> <${toUtf16Hex(text)}>`,
    )
    const blocks: string[] = []
    for (let i = 0; i < meanings.length; i += 100) {
      const part = meanings.slice(i, i + 100)
      blocks.push(`${part.length} beginbfchar\n${part.join('\n')}\nendbfchar`)
    }
    const map = this.pdf.addStream(
      '',
      `/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n/CMapName /Letters def\n/CMapType 2 def\n1 begincodespacerange\n<00> <ff>\nendcodespacerange\n${blocks.join('\n')}\nendcmap\nend\nend`,
    )
    const names = this.drawn.map((_, i) => `/g${i + 1}`).join(' ')
    const unused = Array<number>(UNUSED_M.code - 1 - this.drawn.length).fill(0)
    const widths = [...this.drawn.map(({ width }) => formatNumber(width)), ...unused, UNUSED_M.width].join(
      ' ',
    )
    const m = this.pdf.addStream('', `${UNUSED_M.width} 0 d0`)
    this.pdf.set(
      this.id,
      `<</Type/Font/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[0.001 0 0 0.001 0 0]/CharProcs<<${procs.join(' ')}/m ${m} 0 R>>/Encoding<</Type/Encoding/Differences[1 ${names} ${UNUSED_M.code}/m]>>/FirstChar 1/LastChar ${UNUSED_M.code}/Widths[${widths}]/Resources<<>>/ToUnicode ${map} 0 R>>`,
    )
  }
}

export class PdfFonts {
  private fonts = new Map<string, CharacterFont[]>()

  constructor(private readonly pdf: PdfDocument) {}

  /**
   * Returns the code of a character and the font that contains it. If possible, this is the font of the character
   * before (`previousFont`). Otherwise PDF readers may split the word there, and ignore an accent whose letter is in
   * another font.
   */
  getOrAddCharacter(
    instance: FaceInstance,
    invisible: boolean,
    drawn: PdfCharacter,
    previousFont: string,
  ): CharacterCode & { font: string } {
    const key = `${instance.id}${invisible ? 'i' : ''}`
    let own = this.fonts.get(key)
    if (!own) this.fonts.set(key, (own = []))
    const names = own.map((font, i) => this.name(key, i, font))
    const order = [...names.keys()].sort(
      (a, b) => Number(names[b] === previousFont) - Number(names[a] === previousFont),
    )
    for (const i of order) {
      const letter = own[i].getOrAddCharacter(drawn)
      if (letter) return { ...letter, font: names[i] }
    }
    const font = new CharacterFont(this.pdf, instance, invisible)
    own.push(font)
    return { ...(font.getOrAddCharacter(drawn) as CharacterCode), font: this.name(key, own.length - 1, font) }
  }

  private name(key: string, index: number, font: CharacterFont): string {
    return this.pdf.getOrAddResource('Font', 'T', `${key}n${index}`, () => `${font.id} 0 R`)
  }

  write(): void {
    for (const own of this.fonts.values()) for (const font of own) font.addToDocument()
  }
}
