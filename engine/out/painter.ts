/** The engine's door for threads that paint or compress: they have the drawing library, and no engine. */
import { setKit } from '../look/kit.ts'
import { loadKit } from '../module/assets-page.ts'

export { compressPicture } from './compress.ts'
export { paintRecorded } from './recording.ts'

export const startPainter = (): Promise<void> => loadKit().then(setKit)
