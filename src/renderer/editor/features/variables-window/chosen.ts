/*
 * Makes the delete command act on the selected variables for as long as the user works with them.
 * A flag in the editor's UI state records this: selecting or pressing inside the window sets it,
 * and pressing elsewhere clears it. The registered choice reads that flag and the latest model.
 */
import { type RefObject, useEffect, useRef } from 'react'
import { type Choice, choicesOf } from '../../commands/index.ts'
import { inOverlay } from '../../input/targets.ts'
import type { WindowModel } from './window-model.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Variables are selected in their window, and the person didn't work elsewhere since. */
    variablesChosen?: boolean
  }
}

/** "Delete" means the selected variables, from menus too, until somebody works elsewhere. */
export function useChosen(root: RefObject<HTMLElement | null>, model: WindowModel) {
  const { ed, selection } = model
  const { selected } = selection
  const latest = useRef(model)
  latest.current = model
  // The joined ids are compared as text, so a new array with the same ids doesn't set the flag
  // again after it was cleared.
  const ids = selected.join()
  useEffect(() => ed.ui.set({ variablesChosen: ids !== '' }), [ed, ids])
  useEffect(() => {
    const choice: Choice = {
      isChosen: () => ed.ui.get().variablesChosen === true,
      canDelete: () => !latest.current.locked,
      delete: () => latest.current.remove(latest.current.selection.selected),
      leave: () => ed.ui.set({ variablesChosen: false }),
    }
    // Overlays and menu buttons don't count as elsewhere, or opening a menu to delete would drop
    // the choice first.
    const press = ({ target }: PointerEvent) => {
      if (!(target instanceof Element)) return
      if (root.current?.contains(target))
        ed.ui.set({ variablesChosen: latest.current.selection.selected.length > 0 })
      else if (!inOverlay(target) && !target.closest('[aria-haspopup=menu]')) choice.leave()
    }
    choicesOf(ed).add(choice)
    window.addEventListener('pointerdown', press, { capture: true })
    return () => {
      choicesOf(ed).delete(choice)
      window.removeEventListener('pointerdown', press, { capture: true })
      choice.leave()
    }
  }, [ed, root])
}
