import { onPersonsChange } from '../banners.ts'
import type { AiRunner } from '../runner.ts'

/** What is written into layers while the model still says it. */
interface Stream {
  /** The person has changed something since: what is written now is a step above theirs. */
  isCrossed: boolean
  /** Nothing more comes, and nothing more may be written. */
  end(): void
  /** Writes what is left and answers how many layers have changed. The hand must be free. */
  finish(): number
  /** Gives the layers back what they had. The hand must be free. */
  restore(): void
}

/**
 * Lets an answer into the file whole, or not at all. As long as it comes, the person's own change ends it. Once it is
 * whole it is paid for: then it waits until their hand is free, and is written beside what they did.
 */
export async function wholeOrNothing(
  ai: AiRunner,
  stream: Stream,
  signal: AbortSignal,
  ask: () => Promise<void>,
): Promise<number> {
  const { ed } = ai
  let isWhole = false
  const off = onPersonsChange(ed, () => {
    stream.isCrossed = true
    if (!isWhole) ai.stop()
  })
  try {
    await ask()
    isWhole = true
    if (!(await ed.whenFree())) throw new Error('The file was closed')
    signal.throwIfAborted()
    return stream.finish()
  } catch (error) {
    stream.end()
    // of a file that was closed meanwhile the next opening puts it back
    if (await ed.whenFree()) stream.restore()
    throw error
  } finally {
    off()
  }
}
