import type { EditorController } from '../controller/controller.ts'
import { pasteLinkOnText } from '../links/paste.ts'
import { isCanvasCovered } from '../places.ts'
import { CanvasController } from './canvas-controller.ts'

export { CanvasController, type CanvasControllerOptions } from './canvas-controller.ts'
export { cssCursor, pictureCursor, svgCursor } from './cursors.ts'
export { IS_MAC, IS_WINDOWS, modifiersOf } from './keys.ts'
export { DEFAULT_SHORTCUTS, runShortcut, type Shortcut } from './shortcuts.ts'
export { WheelNormalizer } from './wheel.ts'

/** Lets hands and keys reach the editor's canvas. Keys that the engine leaves go to the editor's commands. */
export function attachCanvasInput(
  ed: EditorController,
  canvas: HTMLCanvasElement,
  onTextKey?: (event: KeyboardEvent) => boolean,
): () => void {
  const onTextPaste = (text: string) => pasteLinkOnText(ed, text)
  const isCovered = () => isCanvasCovered(ed.ui.get())
  return new CanvasController(canvas, ed.engine, {
    shortcuts: [],
    onTextKey,
    onTextPaste,
    fileKey: () => ed.source.fileKey ?? null,
    isCovered,
  }).attach()
}
