import { eventsToReplay, isCancelledMouseDrag, isKeyForFile } from '../input-events.ts'
import type { MainConnection } from './main-connection.ts'

const TYPES = ['keydown', 'keyup', 'pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/**
 * How long to wait for the next page to appear after a switch, in ms. If it doesn't appear, the user can continue in
 * this page.
 */
const MAX_SWITCH_MS = 5000

/** How long `whole` waits at most for input that other pages have received for this one, in ms. */
const MAX_INPUT_WAIT_MS = 2000

/**
 * Input that arrives within this time after the page was hidden is still sent to the next page, in ms. Later, the page
 * may already be visible again, which a busy page notices late.
 */
const LATE_INPUT_MS = 1000

/**
 * Sends the user's input to the page that it was meant for. After a switch to another page, a slow device may still
 * deliver key presses and drags to the previous page. That page ignores them, and sends them to the new page through
 * the main process.
 * - `leave` must be called when a key press switches to another page.
 * - `whole` resolves when this page has received all input that was delivered to other pages by mistake.
 */
export function forwardMisdirectedInput(connection: MainConnection): {
  leave(): void
  whole(): Promise<void>
} {
  /** Number of switches to another page that haven't finished. */
  let coming = 0
  let leavingUntil = 0
  let leftAt = Number.NEGATIVE_INFINITY
  /** Keys and pointers that were pressed after the user left the page, until they are released. */
  const pressed = new Set<string | number>()

  const leave = () => {
    coming++
    leavingUntil = performance.now() + MAX_SWITCH_MS
  }
  connection.on('leaving', leave)
  connection.on('left', () => {
    coming = Math.max(0, coming - 1)
    if (coming === 0) leavingUntil = 0
    leftAt = performance.now()
  })

  const isMeantElsewhere = (event: KeyboardEvent | PointerEvent) => {
    const by = event instanceof KeyboardEvent ? event.code : event.pointerId
    const isPress = event.type === 'keydown' || event.type === 'pointerdown'
    const isLate = document.hidden && event.timeStamp < leftAt + LATE_INPUT_MS
    const isAway = isLate || performance.now() < leavingUntil
    // forget an earlier press of the same key or pointer, because its release may have gone to another page
    if (isPress) pressed.delete(by)
    if (isPress && isAway && !(event instanceof KeyboardEvent && !isKeyForFile(event))) pressed.add(by)
    const isPassing = event.type === 'pointermove' && (event as PointerEvent).buttons === 0
    const isMeant = pressed.has(by) && !isPassing
    if (!isPress && event.type !== 'pointermove') pressed.delete(by)
    return isMeant
  }
  for (const type of TYPES)
    addEventListener(
      type,
      (event) => {
        // events that a script creates are meant for this page
        if (!event.isTrusted || isCancelledMouseDrag(event) || !isMeantElsewhere(event)) return
        event.preventDefault()
        event.stopImmediatePropagation()
        connection.send({ t: 'hands', events: eventsToReplay(event) })
      },
      true,
    )
  /** Functions that resolve the pending calls of `whole`, oldest first. The main process responds in the same order. */
  const asking: (() => void)[] = []
  connection.on('whole', () => asking.shift()?.())
  const whole = () =>
    new Promise<void>((done) => {
      asking.push(done)
      // if the main process has stopped, go on without its response, so that the user can still draw
      setTimeout(done, MAX_INPUT_WAIT_MS)
      connection.send({ t: 'whole' })
    })
  return { leave, whole }
}
