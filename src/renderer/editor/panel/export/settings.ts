import { useMemo } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { valueOrDefault } from '../../../../shared/document/default-values.ts'
import { isText } from '../../../../shared/document/layer-kinds.ts'
import { isAnimatedSetting } from '../../../../shared/export/animated/settings.ts'
import type { Setting } from '../../../../shared/export/settings.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor } from '../../controller/hooks.ts'
import { writeLayerFields } from '../handlers.ts'

const NONE: readonly Setting[] = []

const exportSettingsOf = (node: Pick<NodeRecord, 'exportSettings'>): readonly Setting[] =>
  node.exportSettings ?? NONE

const stillsByList = new WeakMap<readonly Setting[], readonly Setting[]>()

/**
 * Returns a layer's export settings for still images. The result is cached, so the same record always returns the same
 * array.
 */
export function staticExportSettings(node: Pick<NodeRecord, 'exportSettings'>): readonly Setting[] {
  const all = exportSettingsOf(node)
  let list = stillsByList.get(all)
  if (!list)
    stillsByList.set(
      all,
      (list = all.some(isAnimatedSetting) ? all.filter((s) => !isAnimatedSetting(s)) : all),
    )
  return list
}

/**
 * Replaces the export settings for still images. Each layer keeps its setting for animations, at the end of its list.
 */
export function writeStaticExportSettings(
  ed: EditorController,
  layerIds: readonly string[],
  newSettings: readonly Setting[],
  undoLabel: string,
): void {
  const write = (node: NodeRecord) => {
    const animated = exportSettingsOf(node).filter(isAnimatedSetting)
    return { exportSettings: animated.length > 0 ? [...newSettings, ...animated] : newSettings }
  }
  ed.batch(undoLabel, () => writeLayerFields(ed, layerIds, write))
}

/** Returns the setting for exporting a layer's animation. A layer has at most one. */
export const animationExportSetting = (node: Pick<NodeRecord, 'exportSettings'>): Setting | undefined =>
  exportSettingsOf(node).find(isAnimatedSetting)

export function writeAnimationSetting(ed: EditorController, refs: readonly string[], setting: Setting): void {
  const write = (node: NodeRecord) => ({ exportSettings: [...staticExportSettings(node), setting] })
  ed.batch('Export settings', () => writeLayerFields(ed, refs, write))
}

/**
 * The maximum number of layers that are searched for text and strokes. Larger trees, such as a poster with plots, are
 * assumed to contain both.
 */
const MAX_EXAMINED_LAYERS = 5000

export interface ExportContent {
  text: boolean
  /**
   * Whether any visible stroke is inside or outside its path. SVG exports have a setting for such strokes, which can be
   * drawn as masked lines.
   */
  maskableStroke: boolean
}

const ALL_CONTENT: ExportContent = { text: true, maskableStroke: true }

/**
 * Returns whether layers contain text or strokes. Both have their own export settings, which the panel hides if they
 * would have no effect.
 */
export function useExportContentKinds(layerIds: readonly string[]): ExportContent {
  const ed = useEditor()
  const version = useDocumentVersion()
  return useMemo(() => {
    if (layerIds.length === 0 || ed.engine.destroyed || version < 0) return ALL_CONTENT
    const fields = ['strokePaints', 'strokeWeight', 'strokeAlign']
    const options = { fields, subtree: true, visibleOnly: true, limit: MAX_EXAMINED_LAYERS }
    const nodes = ed.engine.readNodes(layerIds, options).filter((node) => node !== null)
    if (nodes.length >= MAX_EXAMINED_LAYERS) return ALL_CONTENT
    return {
      text: nodes.some((node) => isText(node.type)),
      maskableStroke: nodes.some(
        (node) =>
          valueOrDefault(node, 'strokeWeight') > 0 &&
          valueOrDefault(node, 'strokeAlign') !== 'CENTER' &&
          node.strokePaints?.some(({ visible }) => visible !== false),
      ),
    }
  }, [ed, layerIds, version])
}
