import { onUserChange } from '../banners.ts'
import type { AiRunner } from '../runner.ts'

/** Writes texts or names to the document while a model's answer is still arriving. */
interface AnswerStream {
  /**
   * Whether the user has changed the document since the first write. Later writes then can't join the first undo step,
   * because the user's step is in between.
   */
  isCrossed: boolean
  /** Stops writing. Whatever hasn't been written yet is dropped. */
  end(): void
  /**
   * Writes everything that is left and returns how many layers have changed. May only be called while the user isn't
   * dragging anything.
   */
  finishAndCountChanges(): number
  /** Restores the original values of the layers. May only be called while the user isn't dragging anything. */
  restore(): void
}

/**
 * Makes sure that an answer is written to the document either completely or not at all. If the user changes something
 * while the answer is arriving, the action is cancelled. A complete answer, which has been paid for, is always written,
 * but only after the user has finished a drag.
 */
export async function writeAnswerAtomically(
  ai: AiRunner,
  stream: AnswerStream,
  signal: AbortSignal,
  requestAnswer: () => Promise<void>,
): Promise<number> {
  const { ed } = ai
  let isWhole = false
  const off = onUserChange(ed, () => {
    stream.isCrossed = true
    if (!isWhole) ai.stop()
  })
  try {
    await requestAnswer()
    isWhole = true
    if (!(await ed.whenFree())) throw new Error('The file was closed')
    signal.throwIfAborted()
    return stream.finishAndCountChanges()
  } catch (error) {
    stream.end()
    // if the file was closed meanwhile, the original values are restored when it is opened again
    if (await ed.whenFree()) stream.restore()
    throw error
  } finally {
    off()
  }
}
