import type { EditorController } from '../controller/controller.ts'
import { perFile } from '../per-file.ts'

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

/** What is chosen last is meant: on the canvas, in the layer list, or here. */
export function followChoices(ed: EditorController): () => void {
  let latest: Choice | undefined
  const settle = () => {
    const all = [...choicesOf(ed)].filter((choice) => choice.isChosen())
    const next = all.find((choice) => choice !== latest) ?? latest
    if (all.length > 1) latest?.leave()
    latest = all.length > 0 ? next : undefined
  }
  const leave = (refs?: readonly string[]) => {
    for (const choice of choicesOf(ed))
      if (choice.isChosen() && !(refs && choice.goesWith?.(refs))) choice.leave()
  }
  const press = ({ target }: PointerEvent) => {
    if (target === ed.canvas || (target instanceof Element && target.closest('.layers'))) leave()
  }
  window.addEventListener('pointerdown', press, { capture: true })
  let selected = ed.selection.join()
  const off = ed.engine.on('SELECTION_CHANGED', ({ refs }) => {
    if (refs.join() === selected) return
    selected = refs.join()
    leave(refs)
  })
  const unfollow = ed.ui.subscribe(settle)
  return () => {
    unfollow()
    window.removeEventListener('pointerdown', press, { capture: true })
    off()
  }
}
