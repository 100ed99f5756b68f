import type { LinkTarget } from '../../../../shared/links.ts'

interface Rect {
  x: number
  y: number
  width: number
  height: number
}

/** What lies over the canvas at a place of the document; in the page's pixels, gone when the camera moves. */
declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** The frame whose title is a field now. */
    titleRename?: { ref: string; name: string; x: number; y: number; height: number } | null
    /** A gap or a padding being typed where it lies. */
    inlineValueEdit?: (Rect & { ref: string; field: string; value: number }) | null
    /** The chip under a link of a text. */
    canvasLink?: (Rect & { target: LinkTarget; label: string }) | null
    /** The links of a button that has several, where it was pressed. */
    buttonMenu?: { x: number; y: number; button: string } | null
  }
}
