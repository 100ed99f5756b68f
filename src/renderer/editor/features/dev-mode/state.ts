import { canHaveDevStatus } from '../../../../shared/dev/review/mark.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isViewOnly, setMode } from '../../controller/modes.ts'
import type { Place } from '../../controller/ui-state.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Whether the user has a seat for developers, but only view-only access to this file. */
    develops?: boolean
    /** Whether the dialog for the categories of annotations is open. */
    categoriesOpen?: boolean
    /** The design that is being compared with its earlier version. */
    compare?: { ref: string } | null
    /** Whether the list of all designs with a status is open. */
    readyOpen?: boolean
    readyFilter?: string
    readySort?: string
    /** The id of the component that is open in the playground. */
    playground?: string | null
    /**
     * Whether this page is a preview for people who have a link to the document. The editor's dialogs don't open in a
     * preview.
     */
    isPreview?: boolean
    /** The components that are being connected to code. */
    codeConnect?: { focus: readonly string[] } | null
  }
}

/**
 * Whether the user may add annotations and measurements, and set statuses. All users who can edit the file may do this,
 * even in Dev Mode.
 */
export const canAnnotate = (ed: EditorController): boolean => !isViewOnly(ed)

/**
 * Whether the user may add links to layers and connect components to code. These aren't stored in the document, so
 * developers may do it without being able to edit the file.
 */
export const canEditDevResources = (ed: EditorController): boolean =>
  canAnnotate(ed) || ed.ui.get().develops === true

export const boundsOfElement = (element: Element): Place => {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left, y: top, width, height }
}

export const openStatusMenu = (ed: EditorController, ref: string, place: Place): void =>
  ed.ui.set({ statusMenu: { ref, ...place } })

/** Whether a layer can have a status. This depends on its type, and on the types of its ancestors. */
export function canHaveStatus({ engine }: Pick<EditorController, 'engine'>, id: string): boolean {
  const layer = engine.readNode(id, { fields: ['type', 'resizeToFit', 'isStateGroup', 'parentIndex'] })
  if (!layer) return false
  const above: string[] = []
  for (let at = layer.parentIndex?.guid; at && above.length < 3; ) {
    const parent = engine.readNode(at, { fields: ['type', 'parentIndex'] })
    if (!parent || parent.type === 'DOCUMENT') break
    above.push(parent.type)
    at = parent.parentIndex?.guid
  }
  return canHaveDevStatus(layer, above)
}

/** Opens the focus view, which shows a single design. Switches to Dev Mode and to the design's page if necessary. */
export function openFocusView(ed: EditorController, designId: string): void {
  const page = pageIdOf(ed, designId)
  if (!page) return
  if (ed.ui.get().mode !== 'dev') setMode(ed, 'dev')
  if (page !== ed.store.page) ed.engine.setCurrentPage(page)
  ed.ui.set({ focus: designId, readyOpen: false })
  ed.engine.setFocus(designId)
  ed.engine.setSelection([designId])
  ed.engine.command('ZOOM_TO_FIT')
  ed.focusCanvas()
}

export function closeFocusView(ed: EditorController, { inspectOnPage = false } = {}): void {
  const { focus } = ed.ui.get()
  ed.ui.set({ focus: null })
  if (ed.engine.destroyed) return
  ed.engine.setFocus(null)
  if (!inspectOnPage || !focus) return
  ed.engine.setSelection([focus])
  ed.engine.command('ZOOM_TO_SELECTION')
  ed.focusCanvas()
}

export function pageIdOf({ engine }: Pick<EditorController, 'engine'>, id: string): string | null {
  for (let at: string | undefined = id; at; ) {
    const node = engine.readNode(at, { fields: ['type', 'parentIndex'] })
    if (node?.type === 'CANVAS') return at
    at = node?.parentIndex?.guid
  }
  return null
}
