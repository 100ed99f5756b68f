import { type Engine, OK } from '../../../../../engine/index.ts'
import { type PresentationSource, subscribeToSource } from '../../../present/source.ts'
import type { EditorController } from '../../controller/controller.ts'
import { perFileService } from '../../file-services.ts'

interface ParkedEngine {
  page: string
  engine: Engine
  stop: () => void
}

/**
 * When a prototype player closes, passes its engine to the next player of the same page, so that the prototype
 * continues where it was. At most one engine is kept.
 */
class EngineHandover {
  parked: ParkedEngine | null = null
  /** The page whose player keeps its engine when it closes. Engines of other pages are destroyed. */
  pageToHandOver: string | null = null

  destroyParked() {
    const { parked } = this
    this.parked = null
    parked?.stop()
    if (parked && !parked.engine.destroyed) parked.engine.destroy()
  }
  dispose = () => this.destroyParked()
}
const engineHandoverOf = perFileService((_: EditorController) => new EngineHandover())

/**
 * Lets the next player of this page continue the prototype where the current one stops. Call this before the current
 * player closes.
 */
export const handOverPlayerEngine = (ed: EditorController, page: string) => {
  engineHandoverOf(ed).pageToHandOver = page
}
export const destroyParkedEngine = (ed: EditorController) => engineHandoverOf(ed).destroyParked()

/**
 * Provides a player with a page of the open file. The player has a separate engine, which copies the layers directly
 * from the editor's engine.
 */
export function createEditorPresentationSource(ed: EditorController, pageId: string): PresentationSource {
  const { source: document } = ed
  const source: PresentationSource = {
    fileName: ed.ui.get().fileName || document.fileName,
    stateKey: document.fileKey,
    loadInto(engine) {
      if (engine.loadPageOf(ed.engine, pageId) !== OK)
        throw new Error('The page could not be handed to the player')
    },
    subscribe: (apply) => {
      const own = ed.engine.on('DOCUMENT_CHANGED', ({ bytes }) => bytes && apply(bytes))
      const peers = ed.engine.on('PEER_CHANGED', ({ bytes }) => bytes && apply(bytes))
      return () => {
        own()
        peers()
      }
    },
    images: document.images && ((hash) => document.images!.get(hash)),
    partial: { has: (id) => !ed.engine.destroyed && ed.engine.readNode(id, { fields: ['type'] }) !== null },
    takeEngine() {
      const handover = engineHandoverOf(ed)
      const { parked } = handover
      if (!parked || parked.page !== pageId || parked.engine.destroyed) return null
      handover.parked = null
      parked.stop()
      return parked.engine
    },
    keepEngine(engine, back) {
      const handover = engineHandoverOf(ed)
      if (!back && handover.pageToHandOver !== pageId) return false
      handover.pageToHandOver = null
      handover.destroyParked()
      handover.parked = { page: pageId, engine, stop: subscribeToSource(engine, source, pageId) }
      return true
    },
  }
  return source
}
