import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  type ContrastCategory,
  contrastCategoryOf,
  selectionCategory,
} from '../../../../shared/design/contrast.ts'
import { styleWeight } from '../../../../shared/fonts/match.ts'
import type { EditorController } from '../../controller/controller.ts'

interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

/** How strict contrast is with the selected layers: by the size and weight of their texts. */
export function contrastCategoryOfNodes(nodes: readonly NodeRecord[]): ContrastCategory | 'mixed' {
  const categories = nodes.map((node) => {
    const runs = [node, ...(node.textData?.styleOverrideTable ?? [])].map((run) => ({
      fontSize: run.fontSize ?? node.fontSize ?? 12,
      fontWeight: styleWeight(run.fontName?.style ?? node.fontName?.style ?? 'Regular').weight,
    }))
    return contrastCategoryOf(node.type, runs)
  })
  return selectionCategory(new Set(categories))
}

const HIGHEST = 64

/** The colour behind a layer: the topmost solid fill of the nearest frame that has one, else the canvas. */
export function backgroundBehind(ed: EditorController, ref: string | null, canvasColor: Rgba): Rgba {
  let node = ref ? ed.store.readNode(ref) : null
  for (let steps = 0; steps < HIGHEST; steps++) {
    node = node?.parentIndex?.guid ? ed.store.readNode(node.parentIndex.guid) : null
    if (!node || node.type === 'CANVAS' || node.type === 'DOCUMENT') break
    const fill = node.fillPaints?.findLast(
      ({ type, visible, opacity }) => type === 'SOLID' && visible !== false && (opacity ?? 1) > 0,
    )
    if (fill?.color) return { ...fill.color, a: 1 }
  }
  return { ...canvasColor, a: 1 }
}
