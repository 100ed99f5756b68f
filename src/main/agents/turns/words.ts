import type { AgentEvent } from '../../../shared/agents/turns.ts'

/** Longer than any model answers at once. */
export const MOST_WORDS = 500_000
const PAUSE_MS = 40
/** The longer an answer is, the longer its page takes to draw it. */
const CHARS_A_MS = 5000

/**
 * Joins an answer's words on their way to the page: a fast server says thousands a second, and a page that draws each of
 * them does nothing else any more. The first goes at once.
 */
export function joinWords(
  send: (event: AgentEvent) => void,
  endless: () => void,
): (event: AgentEvent) => void {
  let [waiting, said] = ['', 0]
  let timer: NodeJS.Timeout | undefined
  const flush = () => {
    clearTimeout(timer)
    timer = undefined
    const delta = waiting
    waiting = ''
    if (delta) send({ type: 'text', delta })
    return delta !== ''
  }
  const pause = () => {
    timer = setTimeout(() => flush() && pause(), PAUSE_MS + said / CHARS_A_MS).unref()
  }
  return (event) => {
    if (event.type !== 'text') {
      flush()
      return send(event)
    }
    const isOver = said > MOST_WORDS
    said += event.delta.length
    if (isOver) return
    waiting += event.delta.slice(0, MOST_WORDS)
    if (said > MOST_WORDS) return endless()
    if (timer) return
    flush()
    pause()
  }
}
