import { fontKey } from '../../../../shared/fonts/match.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { FontName } from '../../fonts/index.ts'

export interface FontReplacement {
  from: FontName
  to: FontName
}

/** Replaces fonts in all texts of the file, as one undo step. */
export function replaceFontsInFile(ed: EditorController, fonts: readonly FontReplacement[]): void {
  const { engine } = ed
  const replacements = new Map(fonts.map(({ from, to }) => [fontKey(from), to]))
  ed.batch('Replace fonts', () => {
    engine.runCommand('REPLACE_FONTS', { fonts })
    // The command doesn't change variables that come from libraries, for example those of a brand. Texts that still get
    // the old font from such a variable are changed here one by one.
    const pages = engine.pages().map((page) => page.guid)
    for (const node of engine.readNodes(pages, { subtree: true, fields: ['fontName'] })) {
      const to = node.fontName && replacements.get(fontKey(node.fontName))
      if (to) engine.setProps([node.guid], { fontName: { ...to, postscript: '' } })
    }
  })
}
