import type { EditorController } from '../controller/controller.ts'
import { perFileService } from '../file-services.ts'

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /**
     * Set while "Delete" must not remove the selected layers. `until-chosen` lasts until the user selects something on
     * the canvas or in the list of layers. `commenting` also ends when the user leaves the comment tool.
     */
    layersLeft?: 'until-chosen' | 'commenting' | null
  }
}

/**
 * A kind of item other than layers that the user can select, such as keyframes or a row in a panel. While such an item
 * is selected, "Delete" applies to it and not to the selected layers.
 */
export interface NonLayerSelection {
  /** Whether an item of this kind is selected now. */
  isSelected(): boolean
  /**
   * Whether the selected item can be deleted. If it can't, "Delete" does nothing. An easing, for example, can't be
   * deleted.
   */
  canDelete(): boolean
  delete(): void
  /** Called when the user presses the canvas or selects layers. Must deselect the item. */
  deselect(): void
  /**
   * Whether the item stays selected when the layer selection changes to `refs`. Without this function, it is
   * deselected.
   */
  goesWith?(refs: readonly string[]): boolean
}

/**
 * The kinds of items other than layers that can be selected in a file. Features register their kinds here. The selected
 * items are stored in the editor's UI state.
 */
export const nonLayerSelectionsOf = perFileService((_: EditorController) => new Set<NonLayerSelection>())

/**
 * Returns the kind of item that is selected, if it isn't layers. Always undefined while an agent runs a command,
 * because agents only delete layers.
 */
export function activeNonLayerSelection(ed: EditorController): NonLayerSelection | undefined {
  if (ed.store.isAgentWriting) return undefined
  return [...nonLayerSelectionsOf(ed)].find((choice) => choice.isSelected())
}

/**
 * Whether "Delete" and "Cut" must do nothing now. Layers are still selected, but the user has since worked with
 * something else.
 */
export const isDeleteDisabled = (ed: EditorController): boolean =>
  !ed.store.isAgentWriting && !!ed.ui.get().layersLeft && !activeNonLayerSelection(ed)

/**
 * Deletes the selected item that isn't a layer. Returns false if there is none. Pressing "Delete" again afterwards
 * doesn't remove the selected layers.
 */
export function deleteNonLayerSelection(ed: EditorController): boolean {
  const choice = activeNonLayerSelection(ed)
  if (!choice) return false
  choice.delete()
  protectSelectedLayers(ed)
  return true
}

/** Call this after deleting something other than layers, so that "Delete" doesn't remove the selected layers next. */
export const protectSelectedLayers = (ed: EditorController) => ed.ui.set({ layersLeft: 'until-chosen' })

/**
 * Call this when the user selects layers, even if they were already selected. "Delete" then applies to the layers
 * again.
 */
export function onLayersChosen(ed: EditorController): void {
  for (const choice of nonLayerSelectionsOf(ed)) if (choice.isSelected()) choice.deselect()
  ed.ui.set({ layersLeft: null })
}

/** Called before the user adds a comment. "Delete" then no longer applies to anything that was selected before. */
function clearDeleteTarget(ed: EditorController) {
  const wasBeside = activeNonLayerSelection(ed) !== undefined
  const { layersLeft } = ed.ui.get()
  onLayersChosen(ed)
  ed.ui.set({ layersLeft: wasBeside ? 'until-chosen' : (layersLeft ?? 'commenting') })
}

/** Cursors with which a press selects nothing, because it moves the view or picks a colour. */
const NON_SELECTING_CURSORS = ['HAND', 'GRABBING', 'EYEDROPPER']

/**
 * Keeps track of what the user has last selected, because "Delete" applies to that: layers, or another item such as a
 * keyframe. Returns a function that ends this.
 */
export function trackDeleteTarget(ed: EditorController): () => void {
  let latest: NonLayerSelection | undefined
  const settle = () => {
    const all = [...nonLayerSelectionsOf(ed)].filter((choice) => choice.isSelected())
    const next = all.find((choice) => choice !== latest) ?? latest
    if (all.length > 1) {
      latest?.deselect()
      protectSelectedLayers(ed)
    }
    latest = all.length > 0 ? next : undefined
  }
  let cursor = ''
  const press = ({ target, button }: PointerEvent) => {
    if (!(target instanceof Element)) return
    if (target.closest('.layers, .pages-list, .posts-table')) onLayersChosen(ed)
    // A press in these lists doesn't mean the selected layers. Opening a page restores the selection on it, but the
    // user may want to delete the page. Likewise, a user who edits cells in the table of posts doesn't mean the
    // selected post, unless they press its name.
    if (target.closest('.pages-list, .posts-table') && !target.closest('.posts-row > button'))
      protectSelectedLayers(ed)
    if (target !== ed.canvas || button === 1 || NON_SELECTING_CURSORS.includes(cursor)) return
    if (button === 0 && ed.store.tool === 'COMMENT') clearDeleteTarget(ed)
    else onLayersChosen(ed)
  }
  window.addEventListener('pointerdown', press, { capture: true })
  let { selection } = ed
  let { page, tool } = ed.store
  const offs = [
    ed.engine.onCursor((kind) => {
      cursor = kind
    }),
    ed.engine.on('SELECTION_CHANGED', ({ pageId, refs }) => {
      const isNew = pageId === page && refs.some((ref) => !selection.includes(ref))
      page = pageId
      if (refs.join() === selection.join()) return
      selection = refs
      for (const choice of nonLayerSelectionsOf(ed))
        if (choice.isSelected() && !choice.goesWith?.(refs)) choice.deselect()
      // The selection also changes when colleagues delete selected layers. "Delete" applies to layers again only if a
      // layer was added to the selection.
      if (isNew) ed.ui.set({ layersLeft: null })
    }),
    ed.store.subscribe('tool', () => {
      const before = tool
      tool = ed.store.tool
      if (tool === 'COMMENT') clearDeleteTarget(ed)
      else if (before === 'COMMENT' && ed.ui.get().layersLeft === 'commenting')
        ed.ui.set({ layersLeft: null })
    }),
    ed.ui.subscribe(settle),
  ]
  return () => {
    for (const off of offs) off()
    window.removeEventListener('pointerdown', press, { capture: true })
  }
}
