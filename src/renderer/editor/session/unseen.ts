import { type Engine, OK, type Status } from '../../../../engine/index.ts'
import { pageForLost } from '../../../shared/document/index.ts'
import { isListed } from '../../../shared/document/kinds.ts'
import { DOCUMENT_GUID, guidKey } from '../../../shared/schema/index.ts'
import type { Together } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { writeSystem } from '../libraries/reconcile.ts'

const DOCUMENT = guidKey(DOCUMENT_GUID)
/** What a document may hold beside its pages without being seen. */
const UNSEEN = /^(?:CANVAS|VARIABLE|BRUSH)/

/**
 * Puts layers that lie beside the pages, where nobody sees them, onto the first page: earlier builds left there what somebody
 * drew on a page while a colleague deleted it.
 */
export function bringToLight(
  engine: Pick<Engine, 'readNode' | 'readNodes' | 'pages' | 'applyChanges'>,
): Status {
  const { childIds = [] } = engine.readNode(DOCUMENT, { fields: [], childIds: true }) ?? {}
  const fields = ['type', 'parentIndex', 'styleType', 'isSoftDeleted'] as const
  const lost = engine
    .readNodes(childIds, { fields: [...fields], rough: true })
    .filter(
      (node) => isListed(node.type) && !UNSEEN.test(node.type) && !node.styleType && !node.isSoftDeleted,
    )
  const page = pageForLost(engine.pages().map(({ guid }) => guid))
  if (lost.length === 0 || !page) return OK
  return writeSystem(
    engine,
    // with the place that they had among each other: every editor that does it says the very same
    lost.map(({ guid, parentIndex }) => ({ guid, parentIndex: { ...parentIndex, guid: page } })),
  )
}

/** Does so once the document is as its room has it: before, a colleague's later move would be taken back. */
export function showUnseen(ed: EditorController): () => void {
  const { fileKey } = ed.source
  if (!fileKey) return () => {}
  const { multiplayer } = getStoreClient()
  let off = () => {}
  const whenInStep = ({ shared, connection, role, limited }: Partial<Together>) => {
    // whoever may only look has a copy that says nothing of its own
    if (shared && (connection !== 'live' || role === 'viewer' || limited)) return
    off()
    void ed.whenFree().then((isOpen) => isOpen && bringToLight(ed.engine))
  }
  off = multiplayer.watch((event) => event.fileKey === fileKey && whenInStep(event.state))
  multiplayer.fileState(fileKey).then(whenInStep, () => whenInStep({}))
  return () => off()
}
