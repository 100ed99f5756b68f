import type { EditorController } from '../controller/controller.ts'
import { perFile } from '../per-file.ts'

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /** "Delete" isn't for the layers that are still selected, until something is chosen or the comment tool is left. */
    layersLeft?: 'until-chosen' | 'commenting' | null
  }
}

/** Something that people choose beside layers, such as keyframes or a row of a panel: "Delete" means it then. */
export interface Choice {
  /** Whether something is chosen here now. */
  isChosen(): boolean
  /** False for what can't go, such as an easing: nothing else goes in its place. */
  canDelete(): boolean
  delete(): void
  /** The person turned to the canvas or to layers. */
  leave(): void
  /** Whether it stays chosen while these layers are selected; it doesn't, when absent. */
  goesWith?(refs: readonly string[]): boolean
}

/** Whoever has something to choose adds it here. What is chosen stands in the editor's UI state. */
export const choicesOf = perFile((_: EditorController) => new Set<Choice>())

/** What is chosen beside layers. Agents never mean it. */
export function chosenBeside(ed: EditorController): Choice | undefined {
  if (ed.store.aside) return undefined
  return [...choicesOf(ed)].find((choice) => choice.isChosen())
}

/** Whether a person who deletes or cuts now means neither the selected layers nor anything else. */
export const meansNothing = (ed: EditorController): boolean =>
  !ed.store.aside && !!ed.ui.get().layersLeft && !chosenBeside(ed)

/** Takes away what is chosen beside layers, if anything is. The same key again isn't for the layers either. */
export function deleteBeside(ed: EditorController): boolean {
  const choice = chosenBeside(ed)
  if (!choice) return false
  choice.delete()
  leaveLayers(ed)
  return true
}

/** Something beside the layers was just deleted. */
export const leaveLayers = (ed: EditorController) => ed.ui.set({ layersLeft: 'until-chosen' })

/** The person chose layers, perhaps those that were selected before. */
export function turnToLayers(ed: EditorController): void {
  for (const choice of choicesOf(ed)) if (choice.isChosen()) choice.leave()
  ed.ui.set({ layersLeft: null })
}

/** Whoever comments means nothing that was chosen before. */
function beginComment(ed: EditorController) {
  const wasBeside = chosenBeside(ed) !== undefined
  const { layersLeft } = ed.ui.get()
  turnToLayers(ed)
  ed.ui.set({ layersLeft: wasBeside ? 'until-chosen' : (layersLeft ?? 'commenting') })
}

/** Cursors of presses that move the view or pick a colour: what is chosen stays so. */
const CHOOSING_NOTHING = ['HAND', 'GRABBING', 'EYEDROPPER']

/** What is chosen last is meant: on the canvas, in the layer list, or here. */
export function followChoices(ed: EditorController): () => void {
  let latest: Choice | undefined
  const settle = () => {
    const all = [...choicesOf(ed)].filter((choice) => choice.isChosen())
    const next = all.find((choice) => choice !== latest) ?? latest
    if (all.length > 1) {
      latest?.leave()
      leaveLayers(ed)
    }
    latest = all.length > 0 ? next : undefined
  }
  let cursor = ''
  const press = ({ target, button }: PointerEvent) => {
    if (!(target instanceof Element)) return
    if (target.closest('.layers, .pages-list, .posts-table')) turnToLayers(ed)
    // a page brings back what was selected on it, and whoever wants to delete the page doesn't mean that;
    // nor does who works in a table's cells mean the post that is selected, unless they press its name
    if (target.closest('.pages-list, .posts-table') && !target.closest('.posts-row > button')) leaveLayers(ed)
    if (target !== ed.canvas || button === 1 || CHOOSING_NOTHING.includes(cursor)) return
    if (button === 0 && ed.store.tool === 'COMMENT') beginComment(ed)
    else turnToLayers(ed)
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
      for (const choice of choicesOf(ed)) if (choice.isChosen() && !choice.goesWith?.(refs)) choice.leave()
      // what colleagues delete leaves the selection, too
      if (isNew) ed.ui.set({ layersLeft: null })
    }),
    ed.store.subscribe('tool', () => {
      const before = tool
      tool = ed.store.tool
      if (tool === 'COMMENT') beginComment(ed)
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
