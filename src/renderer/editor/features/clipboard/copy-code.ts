import { codeSections, sectionsText } from '../../../../shared/dev/code.ts'
import type { CodeLanguage } from '../../../../shared/dev/inspection.ts'
import type { EditorController } from '../../controller/controller.ts'
import { ViewerDoc, type ViewerEngine } from '../../inspect/viewer-doc.ts'
import { copyText, mayCopy } from './copy-as.ts'

export type CodeFormat = 'css' | 'css-all' | 'ios' | 'android'

const LANGUAGES: Readonly<Record<CodeFormat, CodeLanguage>> = {
  css: 'css',
  'css-all': 'css',
  ios: 'swiftui',
  android: 'compose',
}

/** The layers' code, one after the other; with `css-all` that of all that shows in them too, each under its name. */
export function codeOf(engine: ViewerEngine, layers: readonly string[], format: CodeFormat): string {
  const doc = new ViewerDoc(engine)
  const all = format === 'css-all'
  return (all ? layers.flatMap((layer) => withInner(doc, layer)) : layers)
    .flatMap((layer) => {
      const input = doc.inspect(layer)
      const text = input && sectionsText(codeSections(input, LANGUAGES[format]))
      if (!text) return []
      // a name may hold what ends a comment
      return all ? `/* ${(input.node.name ?? '').replaceAll('*/', '* /')} */\n${text}` : text
    })
    .join('\n\n')
}

function withInner(doc: ViewerDoc, layer: string): string[] {
  const inner = doc.assetNode(layer)?.children ?? []
  return [layer, ...inner.filter((id) => doc.assetNode(id)?.visible).flatMap((id) => withInner(doc, id))]
}

export async function copyAsCode(ed: EditorController, format: CodeFormat): Promise<void> {
  if (!mayCopy(ed)) return
  const text = codeOf(ed.engine, ed.selection, format)
  if (text) await copyText(text)
}
