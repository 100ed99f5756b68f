import { useMemo } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { effective } from '../../../../shared/document/absent.ts'
import { isText } from '../../../../shared/document/kinds.ts'
import { isAnimatedSetting } from '../../../../shared/export/animated/settings.ts'
import type { Setting } from '../../../../shared/export/settings.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor } from '../../controller/hooks.ts'
import { writeEach } from '../handlers.ts'

const NONE: readonly Setting[] = []

const listOf = (node: Pick<NodeRecord, 'exportSettings'>): readonly Setting[] => node.exportSettings ?? NONE

const stills = new WeakMap<readonly Setting[], readonly Setting[]>()

/** The layer's still exports: the same list for the same record. */
export function stillsOf(node: Pick<NodeRecord, 'exportSettings'>): readonly Setting[] {
  const all = listOf(node)
  let list = stills.get(all)
  if (!list)
    stills.set(all, (list = all.some(isAnimatedSetting) ? all.filter((s) => !isAnimatedSetting(s)) : all))
  return list
}

/** Writes the still exports of layers; each keeps its export of motion, which stands last. */
export function writeKeepingAnimated(
  ed: EditorController,
  refs: readonly string[],
  list: readonly Setting[],
  label: string,
): void {
  const write = (node: NodeRecord) => {
    const animated = listOf(node).filter(isAnimatedSetting)
    return { exportSettings: animated.length > 0 ? [...list, ...animated] : list }
  }
  ed.batch(label, () => writeEach(ed, refs, write))
}

/** A layer has one export of motion. */
export const animatedSettingOf = (node: Pick<NodeRecord, 'exportSettings'>): Setting | undefined =>
  listOf(node).find(isAnimatedSetting)

export function writeAnimated(ed: EditorController, refs: readonly string[], setting: Setting): void {
  const write = (node: NodeRecord) => ({ exportSettings: [...stillsOf(node), setting] })
  ed.batch('Export settings', () => writeEach(ed, refs, write))
}

/** In larger trees, such as a poster with plots, there may be anything further on. */
const MOST_ROWS = 5000

export interface ExportContent {
  text: boolean
  /** A stroke that only a mask can draw on one side of its path. */
  maskableStroke: boolean
}

const ANYTHING: ExportContent = { text: true, maskableStroke: true }

/** What the layers hold decides which settings mean anything to them. */
export function useExportContent(refs: readonly string[]): ExportContent {
  const ed = useEditor()
  const version = useDocumentVersion()
  return useMemo(() => {
    if (refs.length === 0 || ed.engine.destroyed || version < 0) return ANYTHING
    const fields = ['strokePaints', 'strokeWeight', 'strokeAlign']
    const options = { fields, subtree: true, visibleOnly: true, limit: MOST_ROWS }
    const nodes = ed.engine.readNodes(refs, options).filter((node) => node !== null)
    if (nodes.length >= MOST_ROWS) return ANYTHING
    return {
      text: nodes.some((node) => isText(node.type)),
      maskableStroke: nodes.some(
        (node) =>
          effective(node, 'strokeWeight') > 0 &&
          effective(node, 'strokeAlign') !== 'CENTER' &&
          node.strokePaints?.some(({ visible }) => visible !== false),
      ),
    }
  }, [ed, refs, version])
}
