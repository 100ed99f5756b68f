import { size } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/**
 * Minimum width of the canvas between the panels, in px. With less, users can't draw, and the tools don't fit in one
 * row.
 */
const MIN_CANVAS_WIDTH = 360

/**
 * Minimises the panels when the window becomes too narrow for them, for example in a split view, and restores them when
 * there is enough space again. In between, the user can still open or close them.
 */
export function minimizePanelsInNarrowWindow(ed: EditorController): () => void {
  let cramped = false
  let minimizedHere = false
  const follow = () => {
    const { leftWidth, rightWidth, uiMinimized } = ed.ui.get()
    const now = innerWidth - size.rail - leftWidth - rightWidth < MIN_CANVAS_WIDTH
    if (now === cramped) return
    cramped = now
    if (cramped) minimizedHere = !uiMinimized
    if (minimizedHere) ed.ui.set({ uiMinimized: cramped })
  }
  follow()
  addEventListener('resize', follow)
  return () => removeEventListener('resize', follow)
}
