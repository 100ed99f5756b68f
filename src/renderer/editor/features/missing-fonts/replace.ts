import { fontKey } from '../../../../shared/fonts/match.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { FontName } from '../../fonts/index.ts'

export interface FontReplacement {
  from: FontName
  to: FontName
}

/** Sets every text of the file that is in one of the fonts in its replacement, as one undo step. */
export function replaceFonts(ed: EditorController, fonts: readonly FontReplacement[]): void {
  const { engine } = ed
  const replacements = new Map(fonts.map(({ from, to }) => [fontKey(from), to]))
  ed.batch('Replace fonts', () => {
    engine.runCommand('REPLACE_FONTS', { fonts })
    // what is left has its font from a variable, such as a brand's, whose other texts keep theirs
    const pages = engine.pages().map((page) => page.guid)
    for (const node of engine.readNodes(pages, { subtree: true, fields: ['fontName'] })) {
      const to = node.fontName && replacements.get(fontKey(node.fontName))
      if (to) engine.setProps([node.guid], { fontName: { ...to, postscript: '' } })
    }
  })
}
