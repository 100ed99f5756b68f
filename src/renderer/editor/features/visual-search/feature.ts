import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { editorBridge } from '../../route/adoption.ts'
import { attachSearchIndexer } from '../../search/attach.ts'
import { VisualSearchHost } from './VisualSearch.tsx'

function open(ed: EditorController, layer?: { nodeId: string; name: string } | null) {
  const count = (ed.ui.get().visualSearch?.count ?? 0) + 1
  ed.ui.set({ visualSearch: { count, ...(layer !== undefined && { layer }) } })
}

/** The index and the models are the desktop application's: elsewhere nothing of this is offered. */
const isHere = typeof window !== 'undefined' && editorBridge() !== null

/** Designs of all files by what they show. */
export const feature: Feature = !isHere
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
            open(ed, nodeId ? { nodeId, name: ed.store.readNode(nodeId)?.name ?? '' } : null)
          },
        },
        { id: 'view.visual-search', label: 'Visual search', run: (ed) => open(ed) },
      ],
      attach: attachSearchIndexer,
    }
