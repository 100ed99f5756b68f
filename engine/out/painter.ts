/** The engine's door for threads that paint films: they have the drawing library, and no engine. */
import { setKit } from '../look/kit.ts'
import { loadKit } from '../module/assets-page.ts'

export { paintRecorded } from './recording.ts'

export const startPainter = (): Promise<void> => loadKit().then(setKit)
