import type { LinkTarget } from '../../../../shared/links.ts'

interface Rect {
  x: number
  y: number
  width: number
  height: number
}

/**
 * UI state of fields, chips and menus that are shown at a position on the canvas. Coordinates are in px, relative to
 * the window.
 */
declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** The frame whose title is being edited on the canvas. */
    titleRename?: { ref: string; name: string; x: number; y: number; height: number } | null
    /** The gap or padding that is being typed on the canvas. */
    inlineValueEdit?: (Rect & { ref: string; field: string; value: number }) | null
    /** The chip with the target of the text link under the pointer. */
    canvasLink?: (Rect & { target: LinkTarget; label: string }) | null
    /** The menu with the links of a button that was clicked, at the pointer's position. */
    buttonMenu?: { x: number; y: number; button: string } | null
  }
}
