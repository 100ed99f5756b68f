import type { HandEvent } from '../shared/hands.ts'
import { latinKey } from '../shared/shortcuts/latin-key.ts'

const FIELDS = [
  ...['bubbles', 'cancelable', 'composed', 'detail', 'ctrlKey', 'shiftKey', 'altKey', 'metaKey'],
  ...[
    'clientX',
    'clientY',
    'screenX',
    'screenY',
    'button',
    'buttons',
    'pointerId',
    'pointerType',
    'isPrimary',
  ],
  ...['pressure', 'tiltX', 'tiltY', 'width', 'height', 'deltaX', 'deltaY', 'deltaMode'],
  ...['key', 'code', 'location', 'repeat', 'keyCode'],
]

export function handEvent(event: Event): HandEvent {
  const fields = event as unknown as Record<string, unknown>
  const { type, timeStamp } = event
  const init = Object.fromEntries(FIELDS.filter((name) => name in event).map((name) => [name, fields[name]]))
  const kept: HandEvent = { type, at: performance.timeOrigin + timeStamp, init }
  if (type === 'pointermove') kept.between = (event as PointerEvent).getCoalescedEvents().map(handEvent)
  return kept
}

/** With Control or Command the rest is the application's or the browser's: who waits in vain loads anew, or goes elsewhere. */
const FILES_WITH_CONTROL = /^[acdgvxyz]$/

/** Whether the key can mean the open file alone, whatever page has the keyboard. */
export function isFilesKey(event: KeyboardEvent): boolean {
  if (event.isComposing || /^F\d+$/.test(event.key)) return false
  return !(event.ctrlKey || event.metaKey) || FILES_WITH_CONTROL.test(latinKey(event))
}

/** A browser breaks a mouse's stroke off where its page is hidden; the hand goes on. */
export const isBrokenOff = (event: Event): boolean =>
  event instanceof PointerEvent && event.type === 'pointercancel' && event.pointerType === 'mouse'

/** Whether the browser pastes for this key, by a `paste` event with the clipboard's content. It doesn't if Alt is held, too. */
export const isPasteKey = (event: Event): boolean =>
  event instanceof KeyboardEvent &&
  (event.ctrlKey || event.metaKey) &&
  !event.altKey &&
  latinKey(event) === 'v'

/**
 * Returns the events that another page has to repeat for an event of this page. The browser pastes only in the page that got
 * the key, so a paste key comes with a `paste` event, for which the other page reads the system's clipboard.
 */
export function eventsForPage(event: Event): HandEvent[] {
  const done = handEvent(event)
  if (event.type !== 'keydown' || !isPasteKey(event)) return [done]
  return [done, { ...done, type: 'paste', init: { bubbles: true, cancelable: true } }]
}
