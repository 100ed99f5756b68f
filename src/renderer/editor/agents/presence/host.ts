/*
 * Connects the agent presence of one file to its editor and wraps it as a per-file service. The
 * presence logic calls the host's functions to read pages, layer boxes and the camera, to move the
 * view, and to hand over the peers to draw. Activity can be recorded before `start()`, but no
 * frame is requested until then. Disposing of the service stops the presence.
 */
import type { EditorController } from '../../controller/controller.ts'
import { preferenceValue } from '../../controller/preferences.ts'
import { perFileService } from '../../file-services.ts'
import { presenceOf, presenceSinkOf } from '../../presence/service.ts'
import { pageIdOfLayer } from './page-of-layer.ts'
import { AgentPresence, type AgentPresenceHost, type View } from './presence.ts'

const NO_VIEW: View = { x: 0, y: 0, zoom: 1 }

/** Returns the part of the canvas that no panel covers, in window coordinates. */
export const visibleCanvasRect = (): DOMRect | null =>
  document.querySelector('[data-canvas-view]')?.getBoundingClientRect() ?? null

function createPresenceHost(ed: EditorController): AgentPresenceHost {
  const { engine, store, ui } = ed
  return {
    page: () => store.page,
    setPage: (page) => void engine.setCurrentPage(page),
    // With a destroyed engine, null makes `recordActivity` return before it asks for `bounds`.
    pageOf: (id) => (engine.destroyed ? null : pageIdOfLayer(engine, id)),
    pageName: (page) => store.pages.find(({ guid }) => guid === page)?.name ?? null,
    bounds(id) {
      // Null for a page lets `recordActivity` keep the agent's former box if the agent is still on
      // that page.
      const isLayer = engine.readNode(id, { fields: [] })?.type !== 'CANVAS'
      return isLayer ? engine.pageBox([id]) : null
    },
    view: () => (engine.destroyed ? NO_VIEW : { ...engine.viewCenter(), zoom: engine.getCamera().zoom }),
    centerOn(x, y, zoom) {
      if (!engine.destroyed) engine.centerOn(x, y, zoom)
    },
    viewport() {
      const view = visibleCanvasRect()
      return view ? { w: view.width, h: view.height } : { w: 800, h: 600 }
    },
    draw: (peers) => presenceSinkOf(ed).set('agents', peers),
    // An undefined setting counts as on; only `false` hides the cursors.
    cursorsOn: () => ui.get().multiplayerCursors !== false,
    stopFollowingColleague: () => presenceOf(ed)?.stopFollowing(),
    isAgentsShown: () => preferenceValue(ui.get(), 'showAgents'),
  }
}

export const agentPresenceOf = perFileService((ed: EditorController) => {
  const presence = new AgentPresence(createPresenceHost(ed))
  return Object.assign(presence, { dispose: () => presence.stop() })
})
