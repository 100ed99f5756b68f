import { type RefObject, useEffect, useRef } from 'react'
import { type NonLayerSelection, nonLayerSelectionsOf } from '../../commands/index.ts'
import { isInOverlay } from '../../input/key-targets.ts'
import type { WindowModel } from './window-model.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /**
     * Whether the user last worked in the variables window. "Delete" then removes the variables selected there, not
     * layers.
     */
    variablesChosen?: boolean
  }
}

/**
 * Makes the "Delete" command remove the selected variables instead of layers. This ends when the user clicks outside
 * the variables window.
 */
export function useVariablesForDeleteCommand(windowRef: RefObject<HTMLElement | null>, model: WindowModel) {
  const { ed, selection } = model
  const { selected } = selection
  const latest = useRef(model)
  latest.current = model
  const ids = selected.join()
  useEffect(() => {
    if (ids) ed.ui.set({ variablesChosen: true })
  }, [ed, ids])
  useEffect(() => {
    const choice: NonLayerSelection = {
      isSelected: () => ed.ui.get().variablesChosen === true,
      canDelete: () => !latest.current.locked && latest.current.selection.selected.length > 0,
      delete: () => latest.current.remove(latest.current.selection.selected),
      deselect: () => ed.ui.set({ variablesChosen: false }),
    }
    const press = ({ target }: PointerEvent) => {
      if (!(target instanceof Element)) return
      if (windowRef.current?.contains(target)) ed.ui.set({ variablesChosen: true })
      else if (!isInOverlay(target) && !target.closest('[aria-haspopup=menu]')) choice.deselect()
    }
    nonLayerSelectionsOf(ed).add(choice)
    window.addEventListener('pointerdown', press, { capture: true })
    return () => {
      nonLayerSelectionsOf(ed).delete(choice)
      window.removeEventListener('pointerdown', press, { capture: true })
      choice.deselect()
    }
  }, [ed, windowRef])
}
