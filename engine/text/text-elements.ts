import type { Box, Layer } from '../layer.ts'
import { graphemesOnLine } from './edit/caret-positions.ts'
import { textLayoutOf } from './texts.ts'

export type TextGrouping = 'CHARACTER' | 'WORD' | 'LINE'

/** A part of a text that is animated separately: a character, word or line. `box` is in the layer's coordinates. */
export interface TextElement {
  from: number
  to: number
  box: Box
}

/**
 * Splits a text into characters, words or lines in reading order, without white space. A word that wraps onto a second
 * line gives two elements.
 */
export function splitIntoElements(layer: Layer, grouping: TextGrouping): TextElement[] {
  const layout = textLayoutOf(layer)
  const text = layer.get('textData')?.characters ?? ''
  const elements: TextElement[] = []
  for (const [i, line] of layout.lines.entries()) {
    let open: TextElement | null = null
    const letters = [...graphemesOnLine(layout, text, i)].sort((a, b) => a.from - b.from)
    for (const { from, to, left, right } of letters) {
      if (!text.slice(from, to).trim()) {
        if (grouping !== 'LINE') open = null
        continue
      }
      if (open && grouping !== 'CHARACTER') {
        const end = Math.max(open.box.x + open.box.width, right)
        open.to = to
        open.box.x = Math.min(open.box.x, left)
        open.box.width = end - open.box.x
        continue
      }
      open = { from, to, box: { x: left, y: line.top, width: right - left, height: line.height } }
      elements.push(open)
    }
  }
  return elements
}
