import { intentFromLink, type LinkedPlace } from '../../../../shared/shared-link.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { playerAddress } from '../../../present/link.ts'
import { runEditorCommand } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { land } from '../../links/follow.ts'
import { editorBridge } from '../../route/adoption.ts'
import { followsAddress } from '../../route/shared-address.ts'
import { branchingOf } from '../branching/state.ts'
import { showThread } from '../comments/service.ts'

/** Shows what the link asked for by which somebody opened the file; the window has led to its layer by now. */
export async function followIntent(ed: EditorController, fileKey: string): Promise<void> {
  const { multiplayer } = getStoreClient()
  const taken = await multiplayer.takeOpenIntent(fileKey).catch(() => null)
  // a browser's page has its link in its address, and no window that leads to the layer
  const own = editorBridge() || !followsAddress() ? null : intentFromLink(location.href)
  const intent = taken ?? own
  if (!intent || ed.engine.destroyed) return
  if (own?.nodeId) land(ed, own.nodeId)
  const ready = intent.devMode === 'ready'
  if (ready || intent.mode === 'dev') runEditorCommand(ed, 'view.dev-mode')
  else if (intent.mode === 'proto') {
    // browsers open no window unasked
    if (editorBridge()) runEditorCommand(ed, 'view.present')
    else return location.replace(await playerAddress(fileKey, { 'node-id': intent.nodeId }))
  }
  if (ready) ed.ui.set({ readyOpen: true })
  if (intent.review) await branchingOf(ed)?.showReview()
  await showPlace(ed, { ...intent, nodeId: undefined })
}

/** Leads to what a link names in the open file. */
export async function showPlace(
  ed: EditorController,
  { nodeId, commentId, versionId }: LinkedPlace,
): Promise<void> {
  if (nodeId) land(ed, nodeId)
  if (versionId && ed.source.openVersion)
    ed.ui.set({ versionDialog: 'history', historyVersion: versionId, uiHidden: false, uiMinimized: false })
  if (commentId) await showThread(ed, commentId)
}
