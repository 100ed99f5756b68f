import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import type { Mixed } from '../../../../shared/design/interaction.ts'
import { countParagraphs } from '../../../../shared/text/edit-text.ts'
import type { EditorController } from '../../controller/controller.ts'
import { writeLayerFields } from '../handlers.ts'
import { commonValue } from '../mixed.ts'

export type ListType = 'PLAIN' | 'UNORDERED_LIST' | 'ORDERED_LIST'

/**
 * Returns the first and last paragraph that a list style applies to: the selected ones while the text is being edited,
 * otherwise all.
 */
function selectedParagraphRange(
  { textEdit }: Engine,
  { guid, textData }: NodeRecord,
): [first: number, last: number] {
  const text = textData?.characters ?? ''
  const ends = textEdit?.ref === guid ? [textEdit.selStart ?? 0, textEdit.selEnd ?? 0] : [0, text.length]
  const at = (index: number) => countParagraphs(text.slice(0, index)) - 1
  return [at(Math.min(...ends)), at(Math.max(...ends))]
}

export function commonListType(engine: Engine, node: NodeRecord): ListType | Mixed | null {
  const [first, last] = selectedParagraphRange(engine, node)
  const lines = node.textData?.lines?.slice(first, last + 1) ?? []
  return commonValue(lines, (line) => (line.lineType ?? 'PLAIN') as ListType) ?? 'PLAIN'
}

/** Sets the list style of paragraphs. While a text is being edited, only its selected paragraphs change. */
export const setListType = (ed: EditorController, layerIds: readonly string[], lineType: ListType): void =>
  ed.batch('List style', () =>
    writeLayerFields(ed, layerIds, (node) => {
      const { textData = {} } = node
      const [first, last] = selectedParagraphRange(ed.engine, node)
      const lines = Array.from({ length: countParagraphs(textData.characters ?? '') }, (_, at) => {
        const line = textData.lines?.[at] ?? { lineType: 'PLAIN', indentationLevel: 0 }
        const indentationLevel = lineType === 'PLAIN' ? 0 : Math.max(1, line.indentationLevel ?? 1)
        return at < first || at > last ? line : { ...line, lineType, indentationLevel }
      })
      return { textData: { ...textData, lines } }
    }),
  )
