import type { EditorController } from '../controller/controller.ts'
import type { ToolHooks } from './hooks.ts'
import type { ImageIO } from './io.ts'
import type { AskPictures } from './pictures.ts'
import { type ImageTarget, placementOf } from './target.ts'
import type { PlacedFile } from './worker/tasks.ts'

/**
 * What all image tools need: the editor, its images, the application's AI functions and the worker that processes
 * images.
 */
export interface ToolEnv {
  ed: EditorController
  io: ImageIO
  hooks: ToolHooks
  pictures: AskPictures
}

export interface Run {
  signal: AbortSignal
  /** Reports the finished share of the work, from 0 to 1. */
  onProgress(share: number): void
}

export const placedFile = async ({ io }: Pick<ToolEnv, 'io'>, target: ImageTarget): Promise<PlacedFile> => ({
  file: await io.read(target.hash),
  placement: placementOf(target),
})

/**
 * Changes the document in a single undo step called `undoLabel`. Throws without changing anything if the run has been
 * cancelled.
 */
export async function writeStep<Result>(
  { ed }: Pick<ToolEnv, 'ed'>,
  undoLabel: string,
  { signal }: Pick<Run, 'signal'>,
  write: () => Result,
): Promise<Result> {
  await ed.whenFree()
  signal.throwIfAborted()
  return ed.batch(undoLabel, write)
}
