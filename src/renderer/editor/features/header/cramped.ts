import { size } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/** With less between the panels nobody can draw, and the tools don't fit in one row; in px. */
const LEAST_CANVAS = 360

/**
 * Minimises the panels when the page gets too narrow for them, as the half of a split often is, and brings
 * them back with the room. In between, the user's own choice stands.
 */
export function minimizeWhenCramped(ed: EditorController): () => void {
  let cramped = false
  let minimizedHere = false
  const follow = () => {
    const { leftWidth, rightWidth, uiMinimized } = ed.ui.get()
    const now = innerWidth - size.rail - leftWidth - rightWidth < LEAST_CANVAS
    if (now === cramped) return
    cramped = now
    if (cramped) minimizedHere = !uiMinimized
    if (minimizedHere) ed.ui.set({ uiMinimized: cramped })
  }
  follow()
  addEventListener('resize', follow)
  return () => removeEventListener('resize', follow)
}
