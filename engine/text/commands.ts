/*
 * Gives the engine two commands for texts. One swaps fonts in the chosen text layers, both in a
 * layer's own font and in its table of run overrides, within a single write. The other hands
 * spelling ranges to the text edit in progress and does nothing outside one.
 */
import type { FontName, NodeChange, TextData } from '../../src/shared/schema/index.ts'
import type { Hooks } from '../hooks.ts'
import type { Node } from '../kernel.ts'
import { TextEdit } from './edit/textEdit.ts'
import { pairKey } from './fonts.ts'
import { isText } from './texts.ts'

interface Replacement {
  from: { family: string; style: string }
  to: { family: string; style: string }
}

export const textCommands: Hooks['commands'] = {
  REPLACE_FONTS: {
    args: '{fonts [{from {family, style}, to {family, style}}], refs?}: layers, runs and text styles',
    label: 'Replace fonts',
    run(it, args, _refs) {
      const fonts = new Map(
        ((args.fonts ?? []) as Replacement[]).map(({ from, to }) => [pairKey(from.family, from.style), to]),
      )
      // Null means the font isn't listed, so callers leave that layer or run untouched.
      const replaced = (font?: FontName): FontName | null => {
        const to = font && fonts.get(pairKey(font.family, font.style))
        return to ? { family: to.family, style: to.style, postscript: '' } : null
      }
      // Each ref stands for its whole subtree. An empty list isn't the same as none: it changes
      // nothing, while a missing one covers the document.
      const among = args.refs as string[] | undefined
      const nodes: Iterable<Node> = among
        ? among.flatMap((ref) => [...below(it.doc.node(ref))])
        : [...it.doc.all()]
      it.write('Replace fonts', (write) => {
        for (const node of nodes) {
          if (!isText(node)) continue
          const fields: Partial<NodeChange> = {}
          const own = replaced(node.get('fontName'))
          if (own) fields.fontName = own
          const data = node.get('textData')
          const table = data?.styleOverrideTable
          // Skips tables without a match, so that texts which don't use the font aren't written.
          if (data && table?.some((entry) => replaced(entry.fontName)))
            fields.textData = { ...data, styleOverrideTable: table.map((entry) => withFont(entry, replaced)) }
          if (Object.keys(fields).length) write.set(node, fields)
        }
      })
    },
  },
  SET_SPELLING_MARKS: {
    args: '{ranges [[from, to]]}: of the text being edited; [] clears',
    run(it, { ranges }) {
      if (!(it.mode instanceof TextEdit)) return
      // Missing ranges clear the marks, just as an empty list does.
      it.mode.marks = (ranges ?? []) as [number, number][]
      it.redraw()
    },
  },
}

const withFont = (
  entry: NonNullable<TextData['styleOverrideTable']>[number],
  replaced: (font?: FontName) => FontName | null,
) => {
  const fontName = replaced(entry.fontName)
  return fontName ? { ...entry, fontName } : entry
}

/**
 * A null node yields nothing, so a ref without a node is skipped.
 */
function* below(node: Node | null): Iterable<Node> {
  if (!node) return
  yield node
  for (const child of node.nodes) yield* below(child)
}
