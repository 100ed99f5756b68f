import type { EditorController } from '../controller/controller.ts'
import type { ToolHooks } from './app-hooks.ts'
import { type ImageTarget, imagePlacementOf } from './image-target.ts'
import type { RunImageTask } from './image-worker.ts'
import type { ImageAccess } from './io.ts'
import type { PlacedFile } from './worker/task-types.ts'

/**
 * What all image tools need: the editor, its images, the application's AI functions and the worker that processes
 * images.
 */
export interface ImageToolEnv {
  ed: EditorController
  io: ImageAccess
  hooks: ToolHooks
  pictures: RunImageTask
}

export interface ToolRun {
  signal: AbortSignal
  /** Reports the finished share of the work, from 0 to 1. */
  onProgress(share: number): void
}

export const readImageAndPlacement = async (
  { io }: Pick<ImageToolEnv, 'io'>,
  target: ImageTarget,
): Promise<PlacedFile> => ({
  file: await io.read(target.hash),
  placement: imagePlacementOf(target),
})

/**
 * Changes the document in a single undo step called `undoLabel`. Throws without changing anything if the run has been
 * cancelled.
 */
export async function writeInOneStep<Result>(
  { ed }: Pick<ImageToolEnv, 'ed'>,
  undoLabel: string,
  { signal }: Pick<ToolRun, 'signal'>,
  write: () => Result,
): Promise<Result> {
  await ed.whenFree()
  signal.throwIfAborted()
  return ed.batch(undoLabel, write)
}
