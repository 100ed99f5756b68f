import { type Engine, OK, type Status } from '../../../../engine/index.ts'
import { choosePageForLostLayers } from '../../../shared/document/index.ts'
import { isInChildList } from '../../../shared/document/layer-kinds.ts'
import { DOCUMENT_GUID, guidKey } from '../../../shared/schema/index.ts'
import type { SharedFileState } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { writeWithoutUndo } from '../libraries/published-marks.ts'

const DOCUMENT = guidKey(DOCUMENT_GUID)
/** Types of nodes that belong directly under the document's root instead of on a page. */
const NOT_ON_PAGES = /^(?:CANVAS|VARIABLE|BRUSH)/

/**
 * Moves layers that are outside all pages, and therefore invisible, to the first page. Earlier versions left a layer
 * there if one person had drawn it on a page while another deleted the page.
 */
export function moveLostLayersToPage(
  engine: Pick<Engine, 'readNode' | 'readNodes' | 'pages' | 'applyChanges'>,
): Status {
  const { childIds = [] } = engine.readNode(DOCUMENT, { fields: [], childIds: true }) ?? {}
  const fields = ['type', 'parentIndex', 'styleType', 'isSoftDeleted'] as const
  const lost = engine
    .readNodes(childIds, { fields: [...fields], rough: true })
    .filter(
      (node) =>
        isInChildList(node.type) && !NOT_ON_PAGES.test(node.type) && !node.styleType && !node.isSoftDeleted,
    )
  const page = choosePageForLostLayers(engine.pages().map(({ guid }) => guid))
  if (lost.length === 0 || !page) return OK
  return writeWithoutUndo(
    engine,
    // Keep the order of the layers. Several editors may repair the file at the same time, and all of them must write
    // exactly the same change.
    lost.map(({ guid, parentIndex }) => ({ guid, parentIndex: { ...parentIndex, guid: page } })),
  )
}

/**
 * Repairs the file with `moveLostLayersToPage` as soon as its document is up to date with the room. A repair before
 * that could undo a move that another person has made in the meantime.
 */
export function repairLostLayersWhenSynced(ed: EditorController): () => void {
  const { fileKey } = ed.source
  if (!fileKey) return () => {}
  const { multiplayer } = getStoreClient()
  let off = () => {}
  const whenInStep = ({ shared, connection, role, limited }: Partial<SharedFileState>) => {
    // viewers can't change the shared file, so their local copy must not differ from it
    if (shared && (connection !== 'live' || role === 'viewer' || limited)) return
    off()
    void ed.whenFree().then((isOpen) => isOpen && moveLostLayersToPage(ed.engine))
  }
  off = multiplayer.watch((event) => event.fileKey === fileKey && whenInStep(event.state))
  multiplayer.fileState(fileKey).then(whenInStep, () => whenInStep({}))
  return () => off()
}
