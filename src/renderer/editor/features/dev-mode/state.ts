import { canBeMarked } from '../../../../shared/dev/review/mark.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isViewOnly, setMode } from '../../controller/modes.ts'
import type { Place } from '../../controller/ui-state.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** This person only looks at the file, from a seat for developers. */
    develops?: boolean
    /** The kinds of notes are being edited. */
    categoriesOpen?: boolean
    /** The design whose changes are listed. */
    compare?: { ref: string } | null
    /** The list of all designs with a status. */
    readyOpen?: boolean
    readyFilter?: string
    readySort?: string
    /** The component that is being tried out. */
    playground?: string | null
    /** The document is shown by itself, for whoever has its address: no window of the editor opens over it. */
    isPreview?: boolean
    /** The components whose code is being named. */
    codeConnect?: { focus: readonly string[] } | null
  }
}

/** Whoever may edit the file may note, measure and mark in it, in Dev Mode too. */
export const mayMark = (ed: EditorController): boolean => !isViewOnly(ed)

/** Links on layers and the code of components lie beside the document: developers keep them too. */
export const mayHandOff = (ed: EditorController): boolean => mayMark(ed) || ed.ui.get().develops === true

export const placeOf = (element: Element): Place => {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left, y: top, width, height }
}

export const askStatus = (ed: EditorController, ref: string, place: Place): void =>
  ed.ui.set({ statusMenu: { ref, ...place } })

/** Whether a layer can have a status, by its kind and its place. */
export function isMarkable({ engine }: Pick<EditorController, 'engine'>, id: string): boolean {
  const layer = engine.readNode(id, { fields: ['type', 'resizeToFit', 'isStateGroup', 'parentIndex'] })
  if (!layer) return false
  const above: string[] = []
  for (let at = layer.parentIndex?.guid; at && above.length < 3; ) {
    const parent = engine.readNode(at, { fields: ['type', 'parentIndex'] })
    if (!parent || parent.type === 'DOCUMENT') break
    above.push(parent.type)
    at = parent.parentIndex?.guid
  }
  return canBeMarked(layer, above)
}

/** Shows one design alone, wherever it lies. */
export function openFocus(ed: EditorController, design: string): void {
  const page = pageAround(ed, design)
  if (!page) return
  if (ed.ui.get().mode !== 'dev') setMode(ed, 'dev')
  if (page !== ed.store.page) ed.engine.setCurrentPage(page)
  ed.ui.set({ focus: design, readyOpen: false })
  ed.engine.setFocus(design)
  ed.engine.setSelection([design])
  ed.engine.command('ZOOM_TO_FIT')
  ed.focusCanvas()
}

export function closeFocus(ed: EditorController, { inspectOnPage = false } = {}): void {
  const { focus } = ed.ui.get()
  ed.ui.set({ focus: null })
  if (ed.engine.destroyed) return
  ed.engine.setFocus(null)
  if (!inspectOnPage || !focus) return
  ed.engine.setSelection([focus])
  ed.engine.command('ZOOM_TO_SELECTION')
  ed.focusCanvas()
}

export function pageAround({ engine }: Pick<EditorController, 'engine'>, id: string): string | null {
  for (let at: string | undefined = id; at; ) {
    const node = engine.readNode(at, { fields: ['type', 'parentIndex'] })
    if (node?.type === 'CANVAS') return at
    at = node?.parentIndex?.guid
  }
  return null
}
