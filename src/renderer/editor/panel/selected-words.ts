import { useEffect, useMemo, useState } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { isTextNode } from './sections.ts'

/**
 * The layers with the fills and styles of what is selected in them: words have their own, and while some are
 * selected, writes mean those alone. `differ`: the words of one text are coloured differently.
 */
export function useSelectedWords(nodes: readonly NodeRecord[]): {
  nodes: readonly NodeRecord[]
  differ: boolean
} {
  const { engine } = useEditor()
  const [edits, setEdits] = useState(0)
  const texts = nodes.some(isTextNode)
  useEffect(
    () => (texts ? engine.on('TEXT_EDIT', () => setEdits((count) => count + 1)) : undefined),
    [engine, texts],
  )
  return useMemo(() => {
    let differ = false
    const colored = (node: NodeRecord): NodeRecord => {
      const edit = engine.textEdit?.ref === node.guid ? engine.textEdit : null
      const runs = node.textData?.styleOverrideTable?.some(({ fillPaints }) => fillPaints)
      if (!runs && !edit) return node
      const [from, to] = edit
        ? [edit.selStart ?? 0, edit.selEnd ?? 0].sort((a, b) => a - b)
        : [0, node.textData?.characters?.length ?? 0]
      const range = engine.textRangeStyle(node.guid, { from: from as number, to: to as number })
      if (range?.mixed.includes('fillPaints')) differ = true
      if (!range?.values.fillPaints) return node
      const { fillPaints, styleIdForFill, styleIdForText } = range.values
      return { ...node, fillPaints, ...(edit && { styleIdForFill, styleIdForText }) }
    }
    const found = texts && edits >= 0 ? nodes.map((node) => (isTextNode(node) ? colored(node) : node)) : nodes
    return { nodes: found, differ }
  }, [engine, nodes, texts, edits])
}
