import { type LinkedPosition, parseOpenIntent } from '../../../../shared/shared-link.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { playerUrl } from '../../../present/link.ts'
import { runEditorCommand } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { modeOf } from '../../controller/modes.ts'
import { selectAndZoomToLayer } from '../../links/follow-link.ts'
import { noteUrlFollowed, shouldFollowUrl } from '../../route/shared-url.ts'
import { editorBridge } from '../../route/spare-page.ts'
import { branchingOf } from '../branching/state.ts'
import { openLinkedThread } from '../comments/service.ts'

const WORK_EVENTS = ['pointerdown', 'wheel', 'keydown']

/**
 * Shows what the link that opened this file refers to, for example a comment, Dev Mode or the prototype. In the desktop
 * app, a linked layer is already shown before this is called.
 */
export async function applyOpenIntent(ed: EditorController, fileKey: string): Promise<void> {
  const { multiplayer } = getStoreClient()
  const taken = await multiplayer.takeOpenIntent(fileKey).catch(() => null)
  // in a browser, the link is the page's URL, and the layer must be shown here
  const own = editorBridge() || !shouldFollowUrl() ? null : parseOpenIntent(location.href)
  const intent = taken ?? own
  if (!intent || ed.engine.destroyed) return
  if (own?.nodeId) showLayerOnceLoaded(ed, own.nodeId, noteUrlFollowed)
  else if (own) noteUrlFollowed()
  const ready = intent.devMode === 'ready'
  if (ready || intent.mode === 'dev') {
    if (modeOf(ed) !== 'dev') runEditorCommand(ed, 'view.dev-mode')
  } else if (intent.mode === 'proto') {
    // browsers block windows that open without a click, so show the prototype in this page instead
    if (editorBridge()) runEditorCommand(ed, 'view.present')
    else return location.replace(await playerUrl(fileKey, { 'node-id': intent.nodeId }))
  }
  if (ready) ed.ui.set({ readyOpen: true })
  if (intent.review) await branchingOf(ed)?.showReview()
  await openLinkedItem(ed, { ...intent, nodeId: undefined })
}

/**
 * Shows the layer that a link refers to. If another user has only just created the layer, it may arrive a moment later.
 * Then it's shown on arrival, unless the user has started to work in the meantime.
 */
function showLayerOnceLoaded(ed: EditorController, nodeId: string, onShown = () => {}) {
  const { engine } = ed
  const go = () => {
    if (!engine.readNode(nodeId)) return false
    selectAndZoomToLayer(ed, nodeId)
    onShown()
    return true
  }
  if (go()) return
  const arrivals = ['PEER_CHANGED', 'PAGES_CHANGED'] as const
  const offs = arrivals.map((type) => engine.on(type, () => go() && stop()))
  const stop = () => {
    for (const off of offs) off()
    for (const type of WORK_EVENTS) window.removeEventListener(type, stop, { capture: true })
  }
  for (const type of WORK_EVENTS) window.addEventListener(type, stop, { capture: true })
}

/** Shows the layer, version and comment that a link refers to. */
export async function openLinkedItem(
  ed: EditorController,
  { nodeId, commentId, versionId }: LinkedPosition,
): Promise<void> {
  if (nodeId) showLayerOnceLoaded(ed, nodeId)
  if (versionId && ed.source.openVersion)
    ed.ui.set({ versionDialog: 'history', historyVersion: versionId, uiHidden: false, uiMinimized: false })
  if (commentId) await openLinkedThread(ed, commentId)
}
