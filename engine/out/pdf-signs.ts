import { multiply } from '../../src/shared/geometry/matrix.ts'
import type { Matrix } from '../layer.ts'
import type { GlyphRun } from '../text/types.ts'
import { matrixText, num } from './pdf-document.ts'
import type { PdfFonts } from './pdf-fonts.ts'

/** What a reader takes for one letter: all glyphs that stand for the same characters. */
export interface Sign {
  text: string
  /** Where the pen stands */
  x: number
  width: number
  /** Of the line that it stands on, in radians: only letters on a path have one of their own */
  turn: number
  /** What draws it: how far from the pen, and on which height of the text */
  glyphs: { id: number; x: number; y: number }[]
  /** The size and the line that it is written in: those of its word */
  size: number
  baseline: number
}

const SOFT_HYPHEN = '\u00ad'
/** The one that readers know at a line's end: they find and copy the word as a whole. */
export const HYPHEN = '-'

/** Some readers take a letter that is written in one with its accent for an accent, which has no width. */
const lettersOf = (text: string): string[] => {
  const whole = text.normalize('NFC')
  return /\p{M}/u.test(whole) ? [...whole] : [whole]
}

/** The signs of a run from left to right. */
export function signsOf(run: GlyphRun, characters: string): Sign[] {
  const { ids, positions, advances, added, level } = run
  const [text, starts, end] =
    run.says !== undefined && run.signs
      ? [added ? run.says.replace('\u2010', HYPHEN) : run.says, run.signs, run.says.length]
      : [added ? '' : characters, run.clusters, run.to]
  const order = [...new Set(starts)].sort((a, b) => a - b)
  const ends = new Map(order.map((start, i) => [start, order[i + 1]]))
  const isTurned = (level & 1) === 1
  const signs: Sign[] = []
  for (let i = 0, next = 1; i < ids.length; i = next++) {
    while (next < ids.length && starts[next] === starts[i]) next++
    // the widest stands on the line; accents are drawn beside the pen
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
    // behind a run's last letter, spaces may hang over the line's end without a glyph
    const meant = follower === undefined ? own.trimEnd() || own.slice(0, 1) : own
    // shows only as the hyphen at a line's end
    if (meant === SOFT_HYPHEN) continue
    const letters = isTurned && meant ? [...meant].reverse() : lettersOf(meant)
    let pen = 0
    for (const [k, letter] of letters.entries()) {
      // readers turn what runs right to left sign by sign: each needs a place of its own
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

/** Writes letters into an open text, those of one line and size as one string: readers guess where words end at each new one. */
export class LetterWriter {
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

  write(run: GlyphRun, signs: readonly Sign[]): void {
    for (const sign of signs) {
      const inFont = (length: number) => Math.round((length / sign.size) * 1000)
      const drawn = {
        text: sign.text,
        width: inFont(sign.width),
        scale: run.size / sign.size,
        glyphs: sign.glyphs.map(({ id, x, y }) => ({ id, x: inFont(x), y: inFont(sign.baseline - y) })),
      }
      const letter = this.fonts.letter(run.instance, this.invisible, drawn, this.font)
      if (letter.font !== this.font || sign.size !== this.size || sign.baseline !== this.baseline)
        this.begin(letter.font, sign)
      const shift = ((this.pen - sign.x) / this.size) * 1000
      if (Math.abs(shift) > 0.5) {
        this.pieces.push(num(shift))
        this.pen = sign.x
      }
      this.pieces.push(`<${letter.code.toString(16).padStart(2, '0')}>`)
      this.pen += (letter.width / 1000) * this.size
    }
  }

  private begin(font: string, { size, baseline, x }: Sign): void {
    this.flush()
    Object.assign(this, { font, size, baseline, pen: x })
    const place = multiply(this.matrix, { m00: size, m01: 0, m02: x, m10: 0, m11: -size, m12: baseline })
    this.out.push(`/${font} 1 Tf ${matrixText(place)} Tm`)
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
