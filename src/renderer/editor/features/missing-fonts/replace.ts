import type { NodeRecord } from '../../../../../engine/index.ts'
import { fontKey } from '../../../../shared/fonts/match.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { FontName } from '../../fonts/index.ts'

/** Sets every text of the file that names one of the fonts in its replacement, as one undo step. */
export function replaceFonts(ed: EditorController, replacements: ReadonlyMap<string, FontName>): void {
  const { engine } = ed
  const pages = engine.pages().map((page) => page.guid)
  const texts = engine.readNodes(pages, { subtree: true, fields: ['fontName', 'textData'] })
  ed.batch('Replace fonts', () => {
    for (const node of texts) {
      const fields = replaced(node, replacements)
      if (fields) engine.setProps([node.guid], fields)
    }
  })
}

function replaced(node: NodeRecord, replacements: ReadonlyMap<string, FontName>): Partial<NodeRecord> | null {
  const instead = (font: NodeRecord['fontName']) => {
    const found = font && replacements.get(fontKey(font))
    return found && { ...found, postscript: '' }
  }
  const fontName = instead(node.fontName)
  const runs = node.textData?.styleOverrideTable
  const styled = runs?.some((run) => instead(run.fontName))
  if (!fontName && !styled) return null
  return {
    ...(fontName ? { fontName } : {}),
    ...(styled
      ? {
          textData: {
            ...node.textData,
            styleOverrideTable: runs?.map((run) => ({
              ...run,
              fontName: instead(run.fontName) ?? run.fontName,
            })),
          },
        }
      : {}),
  }
}
