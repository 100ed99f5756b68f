import { CLOSE, CUBIC, LINE, MOVE, type PathData, pathBounds, QUAD } from '../../src/shared/look/path.ts'
import type { Vector } from '../../src/shared/schema/index.ts'
import { glyphOutline } from '../text/texts.ts'
import type { FaceInstance } from '../text/types.ts'
import { num, type PdfDocument } from './pdf-document.ts'

/** A path as drawing operators; `scale` and a turned y axis serve glyphs. */
export function pathOperators(path: PathData, sx = 1, sy = 1): string {
  const p = path.points
  const out: string[] = []
  let [x, y] = [0, 0]
  let i = 0
  const at = (k: number) => `${num(p[k] * sx)} ${num(p[k + 1] * sy)}`
  for (const verb of path.verbs) {
    if (verb === MOVE) out.push(`${at(i)} m`)
    else if (verb === LINE) out.push(`${at(i)} l`)
    else if (verb === CUBIC) out.push(`${at(i)} ${at(i + 2)} ${at(i + 4)} c`)
    else if (verb === QUAD) {
      const [cx, cy, ex, ey] = [p[i], p[i + 1], p[i + 2], p[i + 3]]
      const ends = [
        x + ((cx - x) * 2) / 3,
        y + ((cy - y) * 2) / 3,
        ex + ((cx - ex) * 2) / 3,
        ey + ((cy - ey) * 2) / 3,
      ]
      out.push(`${ends.map((v, k) => num(v * (k % 2 ? sy : sx))).join(' ')} ${at(i + 2)} c`)
    } else out.push('h')
    i += [2, 2, 4, 6, 0][verb]
    if (verb !== CLOSE) {
      x = p[i - 2]
      y = p[i - 1]
    }
  }
  return out.join('\n')
}

/** Readers select by a letter's box, and take lines whose boxes overlap for one. */
function letterBox(shape: PathData, width: number, by: Vector): string {
  const { x0, y0, x1, y1 } = pathBounds(shape) ?? { x0: 0, y0: -0.5, x1: width / 1000, y1: 0 }
  const sides = [x0 * 1000 + by.x, -y1 * 1000 + by.y, x1 * 1000 + by.x, -y0 * 1000 + by.y]
  return sides.map(num).join(' ')
}

const IN_PLACE: Vector = { x: 0, y: 0 }

interface Letter {
  code: number
  width: number
}

/**
 * The letters of one face instance that a file uses, drawn by their outlines, so that any weight of a variable
 * face embeds without its file. What each letter means is told beside it: texts can be found and copied.
 */
class LetterFont {
  private letters = new Map<string, Letter>()
  private glyphs: { glyph: number; text: string; width: number; by: Vector }[] = []
  readonly id: number

  constructor(
    private readonly pdf: PdfDocument,
    private readonly instance: FaceInstance,
    /** Holds places and meanings only: laid over texts that are drawn as shapes */
    private readonly invisible: boolean,
  ) {
    this.id = pdf.reserve()
  }

  get full(): boolean {
    return this.glyphs.length >= 255
  }

  letter(glyph: number, text: string, width: number, by: Vector): Letter | null {
    // readers take a gap that a letter's own width doesn't explain for a space: words set apart would come in pieces
    const key = `${glyph} ${text} ${Math.round(width / 100)} ${by.x} ${by.y}`
    const known = this.letters.get(key)
    if (known) return known
    if (this.full) return null
    const letter = { code: this.glyphs.push({ glyph, text, width, by }), width }
    this.letters.set(key, letter)
    return letter
  }

  write(): void {
    const procs = this.glyphs.map(({ glyph, width, by }, i) => {
      const shape = glyphOutline(this.instance, glyph)
      const moved = by === IN_PLACE ? '' : `1 0 0 1 ${by.x} ${by.y} cm\n`
      const outline = this.invisible ? '' : `${moved}${pathOperators(shape, 1000, -1000)}\nf`
      const id = this.pdf.stream('', `${num(width)} 0 ${letterBox(shape, width, by)} d1\n${outline}`)
      return `/g${i + 1} ${id} 0 R`
    })
    // without a meaning a letter still has its line here: readers would guess one from its name
    const meanings = this.glyphs.map(({ text }, i) => {
      const hex = [...Array(text.length).keys()]
        .map((k) => text.charCodeAt(k).toString(16).padStart(4, '0'))
        .join('')
      return `<${(i + 1).toString(16).padStart(2, '0')}> <${hex}>`
    })
    const blocks: string[] = []
    for (let i = 0; i < meanings.length; i += 100) {
      const part = meanings.slice(i, i + 100)
      blocks.push(`${part.length} beginbfchar\n${part.join('\n')}\nendbfchar`)
    }
    const map = this.pdf.stream(
      '',
      `/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n/CMapName /Letters def\n/CMapType 2 def\n1 begincodespacerange\n<00> <ff>\nendcodespacerange\n${blocks.join('\n')}\nendcmap\nend\nend`,
    )
    const count = this.glyphs.length
    this.pdf.set(
      this.id,
      `<</Type/Font/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[0.001 0 0 0.001 0 0]/CharProcs<<${procs.join(' ')}>>/Encoding<</Type/Encoding/Differences[1 ${this.glyphs.map((_, i) => `/g${i + 1}`).join(' ')}]>>/FirstChar 1/LastChar ${count}/Widths[${this.glyphs.map((g) => num(g.width)).join(' ')}]/Resources<<>>/ToUnicode ${map} 0 R>>`,
    )
  }
}

export class PdfFonts {
  private fonts = new Map<string, LetterFont[]>()

  constructor(private readonly pdf: PdfDocument) {}

  /** `width`, and `by` how much the letter is drawn away from its place, in thousandths of the font size. */
  letter(
    instance: FaceInstance,
    invisible: boolean,
    glyph: number,
    text: string,
    width: number,
    by: Vector = IN_PLACE,
  ) {
    const key = `${instance.id}${invisible ? 'i' : ''}`
    let own = this.fonts.get(key)
    if (!own) this.fonts.set(key, (own = []))
    for (const [i, font] of own.entries()) {
      const letter = font.letter(glyph, text, width, by)
      if (letter) return { ...letter, font: this.name(key, i, font) }
    }
    const font = new LetterFont(this.pdf, instance, invisible)
    own.push(font)
    return { ...(font.letter(glyph, text, width, by) as Letter), font: this.name(key, own.length - 1, font) }
  }

  private name(key: string, index: number, font: LetterFont): string {
    return this.pdf.resource('Font', 'T', `${key}n${index}`, () => `${font.id} 0 R`)
  }

  write(): void {
    for (const own of this.fonts.values()) for (const font of own) font.write()
  }
}
