import { multiply } from '../../src/shared/geometry/matrix.ts'
import type { Matrix } from '../layer.ts'
import type { GlyphRun } from '../text/text-types.ts'
import { formatMatrix, formatNumber } from './pdf-document.ts'
import type { PdfFonts } from './pdf-fonts.ts'
import { shownTextOf } from './shown-text.ts'

/** A character as PDF readers see it, with all glyphs that draw it. */
export interface TextCharacter {
  text: string
  /** Horizontal position where the character begins. */
  x: number
  width: number
  /** Direction of the baseline in radians. Only text on a path has directions other than 0. */
  turn: number
  /** The glyphs that draw the character. `x` is relative to the character's start, `y` is in the text's coordinates. */
  glyphs: { id: number; x: number; y: number }[]
  /** Font size. `unifySizesInWords` gives all characters of a word the same size and baseline. */
  size: number
  /** Vertical position of the baseline. */
  baseline: number
}

const SOFT_HYPHEN = '\u00ad'
/**
 * The hyphen that is written at the end of a line. PDF readers recognise this character and join the two parts of the
 * word when searching and copying.
 */
export const LINE_END_HYPHEN = '-'

/**
 * Separates a letter from its accents if they can't be combined into one character. Otherwise some PDF readers treat
 * both together as an accent, which has no width.
 */
const splitAccents = (text: string): string[] => {
  const whole = text.normalize('NFC')
  return /\p{M}/u.test(whole) ? [...whole] : [whole]
}

/** Returns the characters of a run, from left to right. */
export function charactersOfRun(run: GlyphRun, layerText: string): TextCharacter[] {
  const { ids, positions, advances, added, level } = run
  const { text: shown, starts, end } = shownTextOf(run, layerText)
  const text = added ? shown.replace('\u2010', LINE_END_HYPHEN) : shown
  const order = [...new Set(starts)].sort((a, b) => a - b)
  const ends = new Map(order.map((start, i) => [start, order[i + 1]]))
  const isTurned = (level & 1) === 1
  const signs: TextCharacter[] = []
  for (let i = 0, next = 1; i < ids.length; i = next++) {
    while (next < ids.length && starts[next] === starts[i]) next++
    // The widest glyph determines the character's position, since accents may be placed next to it.
    let widest = i
    let width = 0
    let before = 0
    for (let k = i; k < next; k++) {
      if (advances[k] > advances[widest]) {
        widest = k
        before = width
      }
      width += advances[k]
    }
    const turn = run.rotations?.[widest] ?? 0
    const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
    const x = positions[widest * 2] - cos * before
    const y = positions[widest * 2 + 1] - sin * before
    const glyphs = Array.from({ length: next - i }, (_, k) => {
      const across = positions[(i + k) * 2] - x
      const down = positions[(i + k) * 2 + 1] - y
      return { id: ids[i + k], x: cos * across + sin * down, y: y + cos * down - sin * across }
    })
    const follower = ends.get(starts[i])
    const own = text.slice(starts[i], follower ?? end).replace(/[\n\r]/g, '')
    // Spaces at the end of a line may have no glyph. They are left out after the last character of a run.
    const meant = follower === undefined ? own.trimEnd() || own.slice(0, 1) : own
    // A soft hyphen is only visible at the end of a line, where it is written as an ordinary hyphen.
    if (meant === SOFT_HYPHEN) continue
    const letters = isTurned && meant ? [...meant].reverse() : splitAccents(meant)
    let pen = 0
    for (const [k, letter] of letters.entries()) {
      // PDF readers reverse right-to-left text character by character, so each character needs its own position.
      const share = isTurned ? width / letters.length : k ? 0 : width
      signs.push({
        text: letter,
        x: x + cos * pen,
        width: share,
        turn,
        glyphs: k ? [] : glyphs,
        size: run.size,
        baseline: y + sin * pen,
      })
      pen += share
    }
  }
  return signs
}

export const isBlank = (text: string): boolean => !text.trim()

/**
 * Writes characters into a PDF's text object. Those with the same font, size and baseline form one string, because PDF
 * readers may start a new word at each string.
 */
export class CharacterWriter {
  private font = ''
  private pieces: string[] = []
  private size = 0
  private baseline = 0
  private pen = 0

  constructor(
    private readonly fonts: PdfFonts,
    private readonly out: string[],
    private readonly matrix: Matrix,
    private readonly invisible: boolean,
  ) {
    out.push('BT')
  }

  write(run: GlyphRun, characters: readonly TextCharacter[]): void {
    for (const sign of characters) {
      const inFont = (length: number) => Math.round((length / sign.size) * 1000)
      const drawn = {
        text: sign.text,
        width: inFont(sign.width),
        scale: run.size / sign.size,
        glyphs: sign.glyphs.map(({ id, x, y }) => ({ id, x: inFont(x), y: inFont(sign.baseline - y) })),
      }
      const letter = this.fonts.getOrAddCharacter(run.instance, this.invisible, drawn, this.font)
      if (letter.font !== this.font || sign.size !== this.size || sign.baseline !== this.baseline)
        this.beginString(letter.font, sign)
      const shift = ((this.pen - sign.x) / this.size) * 1000
      if (Math.abs(shift) > 0.5) {
        this.pieces.push(formatNumber(shift))
        this.pen = sign.x
      }
      this.pieces.push(`<${letter.code.toString(16).padStart(2, '0')}>`)
      this.pen += (letter.width / 1000) * this.size
    }
  }

  private beginString(font: string, { size, baseline, x }: TextCharacter): void {
    this.flush()
    Object.assign(this, { font, size, baseline, pen: x })
    const place = multiply(this.matrix, { m00: size, m01: 0, m02: x, m10: 0, m11: -size, m12: baseline })
    this.out.push(`/${font} 1 Tf ${formatMatrix(place)} Tm`)
  }

  private flush(): void {
    if (this.pieces.length) this.out.push(`[${this.pieces.join('')}] TJ`)
    this.pieces = []
  }

  end(): void {
    this.flush()
    this.out.push('ET')
  }
}
