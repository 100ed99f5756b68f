import { eventsToReplay, isCancelledMouseDrag, isKeyForFile } from '../input-events.ts'
import type { MainConnection } from './main-connection.ts'

const TYPES = ['keydown', 'keyup', 'pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/** How long this page waits for the next one to appear. If it doesn't, the user can go on working in this page. */
const MAX_SWITCH_MS = 5000

/** How long `whole` waits for input that other pages have received for this one. */
const MAX_INPUT_WAIT_MS = 2000

/**
 * For this long after the page was hidden, its input is still sent to the next page. Not longer, because the page may
 * be visible again by then, and a busy page learns about that late.
 */
const LATE_INPUT_MS = 1000

/**
 * Sends input to the page it was meant for. When the user switches to another page, a slow device may still deliver the
 * next key presses and drags to the old one. They are sent to the new page through the main process, and have no effect
 * here. Call `leave` when a key switches pages. `whole` resolves when all input that other pages received for this one
 * has arrived.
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
    // the key or pointer may have been released in another page before this press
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
  /** Resolves the pending calls of `whole`. The main process responds to them in order. */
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
