import type { EditorController } from '../../controller/controller.ts'
import { isEditable, isOffCanvas } from '../../input/targets.ts'
import type { EditorParts } from '../../registry.ts'
import { deleteRows } from './rows.ts'

/** Backspace takes selected rows of the panel out, until somebody turns to the canvas or to other layers. */
export function attachRowKeys(ed: EditorController, { canvas }: EditorParts) {
  const end = new AbortController()
  const { signal } = end
  const clear = () => {
    if (ed.ui.get().propertyRows) ed.ui.set({ propertyRows: null })
  }
  const onKey = (event: KeyboardEvent) => {
    const { key, target, metaKey, ctrlKey, altKey, shiftKey, isComposing } = event
    if ((key !== 'Backspace' && key !== 'Delete') || metaKey || ctrlKey || altKey || shiftKey || isComposing)
      return
    if (isEditable(target) || isOffCanvas(ed, target) || !deleteRows(ed)) return
    event.preventDefault()
    // the layers stay
    event.stopImmediatePropagation()
  }
  // after the timeline, whose chosen keyframes are meant while it has the hand
  document.addEventListener('keydown', onKey, { capture: true, signal })
  canvas.addEventListener('pointerdown', clear, { signal })
  let selection = ed.selection.join()
  const off = ed.engine.on('SELECTION_CHANGED', () => {
    const now = ed.selection.join()
    if (now !== selection) clear()
    selection = now
  })
  return () => {
    end.abort()
    off()
  }
}
