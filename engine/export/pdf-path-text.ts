import { multiply, rotation, translateMatrix, translation } from '../../src/shared/geometry/matrix.ts'
import type { Matrix } from '../layer.ts'
import type { GlyphRun } from '../text/text-types.ts'
import { CharacterWriter, isBlank, type TextCharacter } from './pdf-characters.ts'
import { toUtf16Hex } from './pdf-document.ts'
import type { PdfFonts } from './pdf-fonts.ts'

/** The characters of a word that belong to the same run of glyphs. */
interface WordPart {
  run: GlyphRun
  signs: readonly TextCharacter[]
}

const isRightToLeft = ({ run }: WordPart): boolean => (run.level & 1) === 1

/**
 * Writes the words of a text on a path as invisible text, for searching and copying. PDF readers don't join characters
 * that are each rotated differently, so every word is written on a straight line over its visible characters.
 * PDF readers find these words in different ways:
 * - by the positions of the characters
 * - by the replacement text (`ActualText`) of the innermost marked section, which contains one word
 * - by the replacement text of the outer `Span`, which contains the whole text. These readers ignore other sections,
 *   and would sort separate words by height.
 * Readers would reverse the replacement text of right-to-left words. So such texts have none and are written
 * horizontally, where all readers find the words by position.
 */
export function writeInvisiblePathText(
  fonts: PdfFonts,
  out: string[],
  runs: readonly WordPart[],
  matrix: Matrix,
): void {
  const isLevel = runs.some(isRightToLeft)
  const words = splitWords(runs).map((parts) => ({ text: textOf(parts), ...straightenWord(parts, isLevel) }))
  const say = (tag: string, text: string, write: () => void) => {
    if (isLevel) return write()
    out.push(`/${tag}<</ActualText<feff${toUtf16Hex(text)}>>>BDC`)
    write()
    out.push('EMC')
  }
  const write = (place: Matrix, parts: readonly WordPart[]) => {
    const letters = new CharacterWriter(fonts, out, place, true)
    for (const { run, signs } of parts) letters.write(run, isLevel ? signs : withSpaceInLastCharacter(signs))
    letters.end()
  }
  const places = words.map(({ place }) => multiply(matrix, place))
  say('Span', words.map(({ text }) => text).join(''), () => {
    for (const [i, { text, parts }] of words.entries())
      say('Word', text, () => {
        write(places[i], parts)
        // PDF readers sort words at the same height from left to right, even if the words are upside down. An invisible
        // space between two words, at another height, keeps them in order.
        const next = places[i + 1]
        if (next && (isLevel || next.m02 < places[i].m02))
          write(...createSpaceBetween(parts[0], places[i], next))
      })
  })
}

/**
 * Adds the space after a word to the word's last character. Some PDF readers ignore replacement text and detect spaces
 * by the distance between characters, which doesn't work if these are rotated.
 */
function withSpaceInLastCharacter(signs: readonly TextCharacter[]): readonly TextCharacter[] {
  const [last, space] = signs.slice(-2)
  return space && isBlank(space.text) ? [...signs.slice(0, -2), { ...last, text: `${last.text} ` }] : signs
}

function createSpaceBetween(
  { run, signs: [first] }: WordPart,
  place: Matrix,
  next: Matrix,
): [Matrix, WordPart[]] {
  const space = { ...first, text: ' ', width: first.size / 4, glyphs: [] }
  const far = Math.hypot(place.m01, place.m11) * first.size * 2
  return [translateMatrix(place, 0, next.m12 > place.m12 ? -far : far), [{ run, signs: [space] }]]
}

/** Splits the text into words in reading order. The space after a word belongs to it. */
function splitWords(runs: readonly WordPart[]): WordPart[][] {
  const words: WordPart[][] = []
  let isOpen = false
  for (const each of [...runs].sort((a, b) => a.run.from - b.run.from)) {
    let signs: TextCharacter[] | null = null
    for (const sign of isRightToLeft(each) ? each.signs.toReversed() : each.signs) {
      if (!isOpen) words.push([])
      if (!isOpen || !signs) words.at(-1)!.push({ run: each.run, signs: (signs = []) })
      signs.push(sign)
      isOpen = !isBlank(sign.text)
    }
  }
  return words
}

const textOf = (parts: readonly WordPart[]): string =>
  parts.flatMap(({ signs }) => signs.map(({ text }) => text)).join('')

/**
 * How much a word is shortened at both ends, as a share of the font size. Otherwise words at the edge could begin
 * outside the page, where PDF readers ignore them.
 */
const WORD_INSET = 0.12

/**
 * Moves a word's characters to a straight line, in order from left to right. Returns them with the line's position and
 * direction.
 */
function straightenWord(
  word: readonly WordPart[],
  isHorizontal: boolean,
): { parts: WordPart[]; place: Matrix } {
  const parts = isRightToLeft(word[0])
    ? word.toReversed().map(({ run, signs }) => ({ run, signs: signs.toReversed() }))
    : word
  const all = parts.flatMap(({ signs }) => signs)
  const [first, last] = [all[0], all.at(-1)!]
  const { size } = first
  const width = all.reduce((sum, sign) => sum + sign.width, 0)
  const endX = last.x + Math.cos(last.turn) * last.width
  const endY = last.baseline + Math.sin(last.turn) * last.width
  const across = all.reduce((sum, sign) => sum + Math.cos(sign.turn) * sign.width, 0)
  const down = all.reduce((sum, sign) => sum + Math.sin(sign.turn) * sign.width, 0)
  const reach = Math.hypot(endX - first.x, isHorizontal ? 0 : endY - first.baseline)
  const length = Math.max(reach - 2 * WORD_INSET * size, width / 2)
  const middle = translateMatrix(
    rotation(isHorizontal ? 0 : Math.atan2(down, across)),
    (first.x + endX) / 2,
    (first.baseline + endY) / 2,
  )
  let pen = 0
  const onLine = (sign: TextCharacter): TextCharacter => {
    const glyphs = sign.glyphs.map((glyph) => ({ ...glyph, y: glyph.y - sign.baseline }))
    pen += sign.width
    return { ...sign, x: pen - sign.width, baseline: 0, size, glyphs }
  }
  return {
    parts: parts.map(({ run, signs }) => ({ run, signs: signs.map(onLine) })),
    place: multiply(middle, {
      ...translation(-length / 2, -WORD_INSET * size),
      m00: length / width || 1,
    }),
  }
}
