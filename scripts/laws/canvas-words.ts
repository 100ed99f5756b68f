import type { TestEngine } from '../../engine/fixture.ts'
import type { Layer } from '../../engine/layer.ts'
import type { GlyphRun, TextLine } from '../../engine/text/text-types.ts'
import { textLayoutOf } from '../../engine/text/texts.ts'
import { type Box, extendBox, invert, multiply, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { Word } from './pdf-reader.ts'

export interface ShownWord {
  says: string
  /**
   * Bounding box in px, relative to the exported layer. Null for rotated text and text on a path, which PDF readers
   * highlight in different ways.
   */
  box: Box | null
}

/** Returns the words that a layer and its descendants show on the canvas, line by line. */
export function wordsInLayer({ it }: TestEngine, ref: string): ShownWord[] {
  it.updateDerivedState()
  const words: ShownWord[] = []
  const root = it.doc.layer(ref)!
  const toRoot = invert(it.doc.pageMatrix(root))
  const visit = (layer: Layer) => {
    const type = layer.get('type')
    if (type !== 'TEXT' && type !== 'TEXT_PATH') return layer.children.forEach(visit)
    const matrix = multiply(toRoot, it.doc.pageMatrix(layer))
    // Return no box for rotated words: PDF readers highlight them in pieces if they use several fonts.
    const isMarked = type === 'TEXT' && Math.abs(matrix.m01) < 0.01
    for (const { says, box } of wordsOfText(layer))
      words.push({
        says,
        box: isMarked ? transformedBounds(matrix, box.x, box.y, box.width, box.height) : null,
      })
  }
  visit(root)
  return words
}

/** Height of capital letters, as a fraction of the font size. */
const CAPITAL_HEIGHT = 0.7

function boxOfGlyphs(
  runs: readonly GlyphRun[],
  line: TextLine,
  isIncluded: (character: number) => boolean = () => true,
) {
  let box: Box | null = null
  for (const { positions, advances, clusters, size } of runs)
    for (const [i, width] of advances.entries())
      if (isIncluded(clusters[i]!))
        box = extendBox(box, {
          x: positions[i * 2]!,
          y: line.baseline - size * CAPITAL_HEIGHT,
          width,
          height: size * CAPITAL_HEIGHT,
        })
  return box ?? { x: line.x, y: line.baseline, width: 0, height: 0 }
}

/** Returns the words of a text layer, with boxes relative to the layer. */
function* wordsOfText(text: Layer): Generator<Word> {
  const { lines, runs, truncatedAt } = textLayoutOf(text)
  const {
    characters: all = '',
    characterStyleIDs: ids = [],
    styleOverrideTable = [],
  } = text.get('textData') ?? {}
  // Text on a path has a single line, so its line breaks are shown as spaces.
  const characters = text.get('type') === 'TEXT_PATH' ? all.replace(/\n/g, ' ') : all
  const caseAt = (at: number) =>
    styleOverrideTable.find(({ styleID }) => styleID && styleID === ids[at])?.textCase ?? text.get('textCase')
  for (const [i, line] of lines.entries()) {
    const paragraph = characters.slice(characters.lastIndexOf('\n', line.from - 1) + 1).split('\n')[0]!
    // Turkish has its own rules for upper and lower case. Detect it as the canvas does: by the text's language setting
    // or its characters.
    const language = text.get('textLanguage') === 'tr' || /[ığİĞşŞ]/.test(paragraph) ? 'tr' : 'en'
    const to = truncatedAt >= 0 && i === lines.length - 1 ? truncatedAt : line.to
    const own = runs.filter((run) => run.line === i && !run.added)
    const added = runs.filter((run) => run.line === i && run.added)
    const isMarker = ({ x }: GlyphRun) => (line.rtl ? x >= line.x + line.width : x < line.x)
    const marker = added.filter(isMarker)
    if (marker.length) yield { says: marker.map(({ says }) => says).join(''), box: boxOfGlyphs(marker, line) }
    const found = [...characters.slice(line.from, to).matchAll(/\S+/g)].map((match) => {
      const from = line.from + match.index
      const end = from + match[0].length
      return {
        says: [...match[0]].map((letter, k) => applyTextCase(letter, language, caseAt(from + k))).join(''),
        box: boxOfGlyphs(own, line, (character) => character >= from && character < end),
      }
    })
    // Append what layout added at the end of the line: an ellipsis or a hyphen.
    const last = found.at(-1)
    for (const run of last ? added.filter((each) => !isMarker(each)) : [])
      Object.assign(last!, {
        says: last!.says + run.says,
        box: extendBox(last!.box, boxOfGlyphs([run], line)),
      })
    yield* found
  }
}

function applyTextCase(letter: string, language: string, textCase: string | undefined): string {
  if (textCase === 'UPPER') return letter.toLocaleUpperCase(language)
  if (textCase === 'LOWER') return letter.toLocaleLowerCase(language)
  return letter
}
