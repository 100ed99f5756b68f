import { union } from '../../src/shared/geometry/matrix.ts'
import { CLOSE, CUBIC, LINE, MOVE, type PathData, pathBounds, QUAD } from '../../src/shared/look/path.ts'
import type { Box } from '../layer.ts'
import { glyphOutline } from '../text/texts.ts'
import type { FaceInstance } from '../text/types.ts'
import { hexText, num, type PdfDocument } from './pdf-document.ts'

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

/** What a file's letter means and how it looks; lengths are thousandths of the font size. */
export interface Drawn {
  text: string
  width: number
  /** Of its glyphs */
  scale: number
  /** With their places, up from the line */
  glyphs: readonly { id: number; x: number; y: number }[]
}

/**
 * Readers guess from the width of its m how large a font's letters are, and end a word where that changes. So each has an m
 * that nothing uses, as wide as in ordinary fonts, in the last place: other names for a place may come before it.
 */
const M = { code: 255, width: 600 }

/** All boxes reach from the line to there. */
const LETTER_HEIGHT = 500

/** How many letters without a width a font has room for at least */
const ACCENTS = 30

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
  private drawn: Drawn[] = []
  readonly id: number

  constructor(
    private readonly pdf: PdfDocument,
    private readonly instance: FaceInstance,
    /** Holds places and meanings only: laid over texts that are drawn as shapes */
    private readonly invisible: boolean,
  ) {
    this.id = pdf.reserve()
  }

  letter(drawn: Drawn): Letter | null {
    const { text, width, scale, glyphs } = drawn
    // readers take a gap that a letter's own width doesn't explain for a space: words set apart would come in pieces
    const places = glyphs.map(({ id, x, y }) => `${id} ${x} ${y}`).join()
    const key = `${places} ${text} ${Math.round(width / 50)} ${scale}`
    const known = this.letters.get(key)
    if (known) return known
    // accents stand in the font of their letters, so some places are kept for them
    if (this.drawn.length >= M.code - 1 - (width ? ACCENTS : 0)) return null
    const letter = { code: this.drawn.push(drawn), width }
    this.letters.set(key, letter)
    return letter
  }

  /**
   * Its box, by which readers select, and its shape. Lines whose boxes overlap would be taken for one, and letters whose boxes
   * don't for two.
   */
  private shapeOf({ width, scale, glyphs }: Drawn): string {
    let box: Box = { x: 0, y: 0, width, height: LETTER_HEIGHT }
    const shapes: string[] = []
    for (const { id, x, y } of glyphs) {
      const outline = glyphOutline(this.instance, id)
      const size = scale * 1000
      const b = pathBounds(outline)
      if (!b) continue
      box = union(box, {
        x: b.x0 * size + x,
        y: -b.y1 * size + y,
        width: (b.x1 - b.x0) * size,
        height: (b.y1 - b.y0) * size,
      })
      const path = `${pathOperators(outline, size, -size)}\nf`
      shapes.push(x || y ? `q 1 0 0 1 ${x} ${y} cm\n${path}\nQ` : path)
    }
    const { x, y, width: across, height } = box
    const sides = [x, y, x + across, y + height].map(num).join(' ')
    return `${num(width)} 0 ${sides} d1\n${this.invisible ? '' : shapes.join('\n')}`
  }

  write(): void {
    const procs = this.drawn.map((each, i) => `/g${i + 1} ${this.pdf.stream('', this.shapeOf(each))} 0 R`)
    // without a meaning a letter still has its line here: readers would guess one from its name
    const meanings = this.drawn.map(
      ({ text }, i) => `<${(i + 1).toString(16).padStart(2, '0')}> <${hexText(text)}>`,
    )
    const blocks: string[] = []
    for (let i = 0; i < meanings.length; i += 100) {
      const part = meanings.slice(i, i + 100)
      blocks.push(`${part.length} beginbfchar\n${part.join('\n')}\nendbfchar`)
    }
    const map = this.pdf.stream(
      '',
      `/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n/CMapName /Letters def\n/CMapType 2 def\n1 begincodespacerange\n<00> <ff>\nendcodespacerange\n${blocks.join('\n')}\nendcmap\nend\nend`,
    )
    const names = this.drawn.map((_, i) => `/g${i + 1}`).join(' ')
    const unused = Array<number>(M.code - 1 - this.drawn.length).fill(0)
    const widths = [...this.drawn.map(({ width }) => num(width)), ...unused, M.width].join(' ')
    const m = this.pdf.stream('', `${M.width} 0 d0`)
    this.pdf.set(
      this.id,
      `<</Type/Font/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[0.001 0 0 0.001 0 0]/CharProcs<<${procs.join(' ')}/m ${m} 0 R>>/Encoding<</Type/Encoding/Differences[1 ${names} ${M.code}/m]>>/FirstChar 1/LastChar ${M.code}/Widths[${widths}]/Resources<<>>/ToUnicode ${map} 0 R>>`,
    )
  }
}

export class PdfFonts {
  private fonts = new Map<string, LetterFont[]>()

  constructor(private readonly pdf: PdfDocument) {}

  /**
   * `last`: the font of the letter before. Where fonts change within a word, readers may see two, and they leave out an accent that
   * stands alone in its font.
   */
  letter(instance: FaceInstance, invisible: boolean, drawn: Drawn, last: string): Letter & { font: string } {
    const key = `${instance.id}${invisible ? 'i' : ''}`
    let own = this.fonts.get(key)
    if (!own) this.fonts.set(key, (own = []))
    const names = own.map((font, i) => this.name(key, i, font))
    const order = [...names.keys()].sort((a, b) => Number(names[b] === last) - Number(names[a] === last))
    for (const i of order) {
      const letter = own[i].letter(drawn)
      if (letter) return { ...letter, font: names[i] }
    }
    const font = new LetterFont(this.pdf, instance, invisible)
    own.push(font)
    return { ...(font.letter(drawn) as Letter), font: this.name(key, own.length - 1, font) }
  }

  private name(key: string, index: number, font: LetterFont): string {
    return this.pdf.resource('Font', 'T', `${key}n${index}`, () => `${font.id} 0 R`)
  }

  write(): void {
    for (const own of this.fonts.values()) for (const font of own) font.write()
  }
}
