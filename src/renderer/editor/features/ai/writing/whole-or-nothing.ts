import { onUserChange } from '../banners.ts'
import type { AiRunner } from '../runner.ts'

/** Writes texts or names to the document while a model's answer is still arriving. */
interface AnswerStream {
  /**
   * Whether the user has changed the document since the first write. Later writes can't be added to the first undo step
   * then, because the user's own step comes after it.
   */
  isCrossed: boolean
  /** Stops writing. Texts or names that haven't been written yet are discarded. */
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
 * Writes a model's answer to the document either completely or not at all. If the user changes something while the
 * answer is still arriving, the action is cancelled. A complete answer has been paid for, so later changes by the user
 * don't cancel it. It is written as soon as the user isn't dragging anything.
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
    // if the file has been closed, the original values are restored when it is opened again
    if (await ed.whenFree()) stream.restore()
    throw error
  } finally {
    off()
  }
}
