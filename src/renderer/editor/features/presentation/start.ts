import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import { errorMessageOf } from '../../../load-and-run.ts'
import { openInNewTab, playerUrl } from '../../../present/link.ts'
import type { EditorController } from '../../controller/controller.ts'
import { handOverPlayerEngine } from './source.ts'

const MOST_ANCESTORS = 256

/**
 * Returns a layer and its ancestors, starting with the layer itself. The page isn't included. Null if the layer isn't
 * on the current page.
 */
function layerAndAncestorsOnPage(
  ed: EditorController,
  layerId: string | undefined,
): { id: string; section: boolean }[] | null {
  const chain: { id: string; section: boolean }[] = []
  for (let id = layerId; id !== undefined && chain.length < MOST_ANCESTORS; ) {
    if (id === ed.store.page) return chain
    const node = ed.engine.readNode(id, { fields: ['type', 'parentIndex'] })
    if (!node) return null
    chain.push({ id, section: node.type === 'SECTION' })
    id = node.parentIndex?.guid
  }
  return null
}

/**
 * Returns the screen that contains a layer. This is the outermost layer around it that isn't a section, or the layer
 * itself.
 */
export const screenContaining = (ed: EditorController, from = ed.selection[0]): string | undefined =>
  layerAndAncestorsOnPage(ed, from)?.findLast(({ section }) => !section)?.id

/**
 * Returns the layer with which a presentation starts: the screen that contains the selected layer, or the selected
 * section.
 */
export const presentationStartNode = (ed: EditorController, from = ed.selection[0]): string | undefined =>
  screenContaining(ed, from) ?? layerAndAncestorsOnPage(ed, from)?.find(({ section }) => section)?.id

/** Plays the prototype of the current page in a new tab or window, or over the editor if `inEditor` is true. */
export async function presentPrototype(
  ed: EditorController,
  { node = presentationStartNode(ed), here: inEditor = false } = {},
) {
  const { page } = ed.store
  const { fileKey, fileName } = ed.source
  const bridge = window.quorix
  const inShell = bridge?.role === 'editor'
  if (!inEditor && fileKey && (inShell || !bridge)) {
    try {
      if (inShell) {
        await ed.source.flush()
        const title = ed.ui.get().fileName || fileName
        await bridge.nav.openPrototype({ fileKey, pageId: page, startNodeId: node, title })
      } else
        await openInNewTab(async () => {
          // the new page reads the file from the store, so save all changes first
          await ed.source.flush()
          return playerUrl(fileKey, { page, node })
        })
    } catch (error) {
      showToast({ kind: 'error', message: t('Couldn’t present: {error}', { error: errorMessageOf(error) }) })
    }
    return
  }
  const { preview, previewKept } = ed.ui.get()
  // if the user has closed the preview window, continue its prototype here
  if (!preview && previewKept?.page === page) handOverPlayerEngine(ed, page)
  ed.ui.set({ presenting: { page, node: node ?? null }, ...(!preview && { previewKept: null }) })
}
