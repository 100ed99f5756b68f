import type { AgentEvent } from '../../../shared/agents/turns.ts'

/**
 * Maximum length of a response, in characters. No model writes that much at once, so a longer response is stopped as
 * endless.
 */
export const MAX_RESPONSE_LENGTH = 500_000
const PAUSE_MS = 40
/**
 * The pause before the next piece of text is sent grows by 1 ms per this many characters of the response, because the
 * page takes longer to draw a long response.
 */
const CHARACTERS_PER_MS = 5000

/**
 * Joins the pieces of a response on their way to the page. Fast servers send thousands of pieces a second, and a page
 * that draws each of them can't do anything else. The first piece is sent at once. `onTooLong` is called if the
 * response exceeds the maximum length.
 */
export function joinTextEvents(
  send: (event: AgentEvent) => void,
  onTooLong: () => void,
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
    timer = setTimeout(() => flush() && pause(), PAUSE_MS + said / CHARACTERS_PER_MS).unref()
  }
  return (event) => {
    if (event.type !== 'text') {
      flush()
      return send(event)
    }
    const isOver = said > MAX_RESPONSE_LENGTH
    said += event.delta.length
    if (isOver) return
    waiting += event.delta.slice(0, MAX_RESPONSE_LENGTH)
    if (said > MAX_RESPONSE_LENGTH) return onTooLong()
    if (timer) return
    flush()
    pause()
  }
}
