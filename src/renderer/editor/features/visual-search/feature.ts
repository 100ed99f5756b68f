import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { editorBridge } from '../../route/spare-page.ts'
import { attachSearchIndexer } from '../../search/attach-indexer.ts'
import { VisualSearchHost } from './VisualSearchWindow.tsx'

function openVisualSearch(ed: EditorController, layer?: { nodeId: string; name: string } | null) {
  const count = (ed.ui.get().visualSearch?.count ?? 0) + 1
  ed.ui.set({ visualSearch: { count, ...(layer !== undefined && { layer }) } })
}

/** Whether this page runs in the desktop app. Only the desktop app has the search index and its models. */
const isDesktopApp = typeof window !== 'undefined' && editorBridge() !== null

/** Visual search, which finds designs in all files by their appearance. */
export const feature: Feature = !isDesktopApp
  ? {}
  : {
      places: { 'over.visual-search': VisualSearchHost },
      commands: [
        {
          id: 'canvas.find-similar',
          label: 'Find more like this',
          enabled: (ed) => ed.selection.length > 0,
          run(ed) {
            const [nodeId] = ed.selection
            openVisualSearch(ed, nodeId ? { nodeId, name: ed.store.readNode(nodeId)?.name ?? '' } : null)
          },
        },
        { id: 'view.visual-search', label: 'Visual search', run: (ed) => openVisualSearch(ed) },
      ],
      attach: attachSearchIndexer,
    }
