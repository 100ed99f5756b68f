import { eventsForPage, isBrokenOff, isFilesKey } from '../hands.ts'
import type { Line } from './line.ts'

const TYPES = ['keydown', 'keyup', 'pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/** Main answers sooner. If it doesn't, this is still a page to work in. */
const MOST_LEAVING_MS = 5000

const MOST_WHOLE_MS = 2000

/** Keys may come so long after the page was left. A busy one that is in front again hears late that it is shown. */
const LATE_MS = 1000

/**
 * Hands are quicker than a busy computer: what they do in a page that they have left is meant for the one that comes. It
 * goes there by way of main, and changes nothing here. `leave` is called when a key was pressed that leads elsewhere.
 */
export function carryInput(line: Line): { leave(): void; whole(): Promise<void> } {
  /** Pages that are on their way to the front. */
  let coming = 0
  let leavingUntil = 0
  let leftAt = Number.NEGATIVE_INFINITY
  /** Keys and pointers that were pressed since, until they are let go. */
  const pressed = new Set<string | number>()

  const leave = () => {
    coming++
    leavingUntil = performance.now() + MOST_LEAVING_MS
  }
  line.on('leaving', leave)
  line.on('left', () => {
    coming = Math.max(0, coming - 1)
    if (coming === 0) leavingUntil = 0
    leftAt = performance.now()
  })

  const isMeantElsewhere = (event: KeyboardEvent | PointerEvent) => {
    const by = event instanceof KeyboardEvent ? event.code : event.pointerId
    const isPress = event.type === 'keydown' || event.type === 'pointerdown'
    const isLate = document.hidden && event.timeStamp < leftAt + LATE_MS
    const isAway = isLate || performance.now() < leavingUntil
    // the last time it may have been let go in another page
    if (isPress) pressed.delete(by)
    if (isPress && isAway && !(event instanceof KeyboardEvent && !isFilesKey(event))) pressed.add(by)
    const isPassing = event.type === 'pointermove' && (event as PointerEvent).buttons === 0
    const isMeant = pressed.has(by) && !isPassing
    if (!isPress && event.type !== 'pointermove') pressed.delete(by)
    return isMeant
  }
  for (const type of TYPES)
    addEventListener(
      type,
      (event) => {
        // a script's event is for this page
        if (!event.isTrusted || isBrokenOff(event) || !isMeantElsewhere(event)) return
        event.preventDefault()
        event.stopImmediatePropagation()
        line.send({ t: 'hands', events: eventsForPage(event) })
      },
      true,
    )
  /** Main answers each that asks, in turn. */
  const asking: (() => void)[] = []
  line.on('whole', () => asking.shift()?.())
  const whole = () =>
    new Promise<void>((done) => {
      asking.push(done)
      // with main gone the file can still be drawn in
      setTimeout(done, MOST_WHOLE_MS)
      line.send({ t: 'whole' })
    })
  return { leave, whole }
}
