import type { EditorController } from '../controller/controller.ts'
import { linkSelectedText } from '../links/paste-link.ts'
import { isCanvasCovered } from '../screen-slots.ts'
import { CanvasController } from './canvas-controller.ts'

export { CanvasController, type CanvasControllerOptions } from './canvas-controller.ts'
export { cssCursorFor, imageCursor, svgCursor } from './cursors.ts'
export { IS_MAC, IS_WINDOWS, modifierFlagsOf } from './keys.ts'
export { type CanvasShortcut, DEFAULT_CANVAS_SHORTCUTS, runCanvasShortcut } from './shortcuts.ts'
export { WheelNormalizer } from './wheel.ts'

/**
 * Connects the editor's canvas with pointers and keyboard. Keys that the engine doesn't handle go to the editor's
 * commands. Returns a function that disconnects them.
 */
export function attachCanvasInput(
  ed: EditorController,
  canvas: HTMLCanvasElement,
  onTextKey?: (event: KeyboardEvent) => boolean,
): () => void {
  const onTextPaste = (text: string) => linkSelectedText(ed, text)
  const isCovered = () => isCanvasCovered(ed.ui.get())
  return new CanvasController(canvas, ed.engine, {
    shortcuts: [],
    onTextKey,
    onTextPaste,
    fileKey: () => ed.source.fileKey ?? null,
    isCovered,
  }).attach()
}
