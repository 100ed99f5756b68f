import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import { openBeside, playerAddress } from '../../../present/link.ts'
import { messageOf } from '../../../reads.ts'
import type { EditorController } from '../../controller/controller.ts'
import { handOverPresentation } from './source.ts'

const MOST_ANCESTORS = 256

/** The layer and what holds it, the innermost first, up to its page; null for one that isn't on the shown page. */
function chainOf(ed: EditorController, from: string | undefined): { id: string; section: boolean }[] | null {
  const chain: { id: string; section: boolean }[] = []
  for (let id = from; id !== undefined && chain.length < MOST_ANCESTORS; ) {
    if (id === ed.store.page) return chain
    const node = ed.engine.readNode(id, { fields: ['type', 'parentIndex'] })
    if (!node) return null
    chain.push({ id, section: node.type === 'SECTION' })
    id = node.parentIndex?.guid
  }
  return null
}

/** The screen that holds a layer: the outermost that isn't a section. */
export const presentStart = (ed: EditorController, from = ed.selection[0]): string | undefined =>
  chainOf(ed, from)?.findLast(({ section }) => !section)?.id

/** Where a presentation begins: the selected layer's screen, else the innermost selected section. */
export const presentNode = (ed: EditorController, from = ed.selection[0]): string | undefined =>
  presentStart(ed, from) ?? chainOf(ed, from)?.find(({ section }) => section)?.id

/** Plays the shown page: in a tab or window of its own, or with `here` over the editor. */
export async function present(ed: EditorController, { node = presentNode(ed), here = false } = {}) {
  const { page } = ed.store
  const { fileKey, fileName } = ed.source
  const bridge = window.quorix
  const inShell = bridge?.role === 'editor'
  if (!here && fileKey && (inShell || !bridge)) {
    try {
      if (inShell) {
        await ed.source.flush()
        const title = ed.ui.get().fileName || fileName
        await bridge.nav.openPrototype({ fileKey, pageId: page, startNodeId: node, title })
      } else
        await openBeside(async () => {
          // the other page reads the file as it is stored
          await ed.source.flush()
          return playerAddress(fileKey, { page, node })
        })
    } catch (error) {
      showToast({ kind: 'error', message: t('Couldn’t present: {error}', { error: messageOf(error) }) })
    }
    return
  }
  const { preview, previewKept } = ed.ui.get()
  // what has played beside the canvas goes on in full
  if (!preview && previewKept?.page === page) handOverPresentation(ed, page)
  ed.ui.set({ presenting: { page, node: node ?? null }, ...(!preview && { previewKept: null }) })
}
