/** Entry point for worker threads that paint or compress images. They load the drawing library, but not the engine. */
import { setKit } from '../look/kit.ts'
import { loadCanvasKit } from '../module/assets-page.ts'

export { compressImage } from './compress.ts'
export { paintRecordedFrame } from './recording.ts'

export const startPainter = (): Promise<void> => loadCanvasKit().then(setKit)
