import { useEffect, useMemo, useState } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { useEditor } from '../controller/hooks.ts'
import { isTextNode } from './sections.ts'

/**
 * Returns a text layer with the fills and styles of its selected characters, because parts of a text can have their
 * own. The panel shows these, and changes apply only to the selected characters. `differ` says whether these characters
 * have different fills.
 */
export function withSelectedTextStyle(
  { engine }: EditorController,
  node: NodeRecord,
): { node: NodeRecord; differ: boolean } {
  const edit = engine.textEdit?.ref === node.guid ? engine.textEdit : null
  const runs = node.textData?.styleOverrideTable?.some(({ fillPaints }) => fillPaints)
  if (!isTextNode(node) || (!runs && !edit)) return { node, differ: false }
  const [from, to] = edit
    ? [edit.selStart ?? 0, edit.selEnd ?? 0].sort((a, b) => a - b)
    : [0, node.textData?.characters?.length ?? 0]
  const range = engine.textRangeStyle(node.guid, { from: from as number, to: to as number })
  const differ = range?.mixed.includes('fillPaints') ?? false
  if (!range?.values.fillPaints) return { node, differ }
  const { fillPaints, styleIdForFill, styleIdForText } = range.values
  return { node: { ...node, fillPaints, ...(edit && { styleIdForFill, styleIdForText }) }, differ }
}

/**
 * Gives each text layer in a list the fills and styles of its selected characters. `differ` says whether the characters
 * in any of the texts have different fills.
 */
export function useSelectedTextStyles(nodes: readonly NodeRecord[]): {
  nodes: readonly NodeRecord[]
  differ: boolean
} {
  const ed = useEditor()
  const { engine } = ed
  const [edits, setEdits] = useState(0)
  const texts = nodes.some(isTextNode)
  useEffect(
    () => (texts ? engine.on('TEXT_EDIT', () => setEdits((count) => count + 1)) : undefined),
    [engine, texts],
  )
  return useMemo(() => {
    if (!texts || edits < 0) return { nodes, differ: false }
    const found = nodes.map((node) => withSelectedTextStyle(ed, node))
    return { nodes: found.map(({ node }) => node), differ: found.some(({ differ }) => differ) }
  }, [ed, nodes, texts, edits])
}
