import type { EditorController } from '../../../controller/controller.ts'
import { applyModeToEngine } from '../../../controller/modes.ts'
import { runCleanups } from '../../../run-cleanups.ts'
import { isAnimated, isBoardShown, postContainingSelection } from '../../../social/board.ts'
import { getFocusedPostId } from '../../../social/board-camera.ts'

/**
 * Whether to show the timeline, because the selected design is animated. On a board, this is only the case while a
 * single post is open.
 */
function shouldShowTimeline(ed: EditorController): boolean {
  const { engine } = ed
  if (engine.destroyed || ed.ui.get().mode !== 'social' || !ed.selection.length) return false
  if (isBoardShown(ed)) {
    const post = getFocusedPostId(ed) && postContainingSelection(ed)
    return !!post && isAnimated(ed, post.id)
  }
  try {
    const root = engine.motionTimeline(null)?.root
    return !!root && isAnimated(ed, root)
  } catch {
    return false
  }
}

/**
 * Shows the timeline while an animated post is selected. If the user selects an easing in it, the right panel switches
 * to the Design tab, where easings are edited.
 */
export function syncPostTimelineVisibility(ed: EditorController): () => void {
  const { ui, store } = ed
  let segments = ui.get().motion?.selectedSegments
  const follow = () => {
    const shown = shouldShowTimeline(ed)
    if (shown === (ui.get().socialTimeline === true)) return
    ui.set({ socialTimeline: shown })
    applyModeToEngine(ed)
  }
  let place = ''
  const followUi = () => {
    const { motion, mode, socialView, socialAsset } = ui.get()
    if (motion?.selectedSegments !== segments) {
      segments = motion?.selectedSegments
      if (mode === 'social' && segments?.length) ui.set({ socialSideTab: 'design', socialPanelTab: 'design' })
    }
    // ignore other changes to the UI state, because it also changes each time the playhead moves
    const now = [mode, socialView, socialAsset].join()
    if (now !== place) follow()
    place = now
  }
  const offs = [
    ...(['selection', 'structure', 'undo', 'page'] as const).map((topic) => store.subscribe(topic, follow)),
    ui.subscribe(followUi),
    () => ui.set({ socialTimeline: false }),
  ]
  return () => runCleanups(offs)
}
