import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  type ContrastCategory,
  commonContrastCategory,
  contrastCategoryOf,
} from '../../../../shared/design/contrast.ts'
import { parseStyleName } from '../../../../shared/fonts/match.ts'
import { withVisibleStyle } from '../../../../shared/text/visible-styles.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerAndAncestors } from '../../controller/geometry.ts'

interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

/**
 * Returns the category that determines how much contrast the selected layers need. For texts, it depends on their size
 * and weight. Returns 'mixed' if the layers belong to different categories.
 */
export function contrastCategoryOfLayers(nodes: readonly NodeRecord[]): ContrastCategory | 'mixed' {
  const categories = new Set<ContrastCategory>()
  for (const node of nodes) {
    if (node.type !== 'TEXT') {
      categories.add(contrastCategoryOf(node.type, []))
      continue
    }
    const runs = [withVisibleStyle(node), ...(node.textData?.styleOverrideTable ?? [])].map((run) => ({
      fontSize: run.fontSize ?? node.fontSize ?? 12,
      fontWeight: parseStyleName(run.fontName?.style ?? node.fontName?.style ?? 'Regular').weight,
    }))
    categories.add(contrastCategoryOf(node.type, runs))
  }
  return commonContrastCategory(categories)
}

/**
 * Returns the colour behind a layer: the topmost visible solid fill of the nearest ancestor that has one, otherwise the
 * canvas colour.
 */
export function backgroundColorBehind(ed: EditorController, layerId: string | null, canvasColor: Rgba): Rgba {
  for (const { guid, type, fillPaints } of layerAndAncestors(ed, layerId)) {
    if (type === 'CANVAS') break
    if (guid === layerId) continue
    const fill = fillPaints?.findLast(
      ({ type, visible, opacity }) => type === 'SOLID' && visible !== false && (opacity ?? 1) > 0,
    )
    if (fill?.color) return { ...fill.color, a: 1 }
  }
  return { ...canvasColor, a: 1 }
}
