import type { UserInputEvent } from '../shared/early-input.ts'
import { toLatinKey } from '../shared/shortcuts/latin-key.ts'

const EVENT_FIELDS = [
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

export function serialiseInputEvent(event: Event): UserInputEvent {
  const fields = event as unknown as Record<string, unknown>
  const { type, timeStamp } = event
  const init = Object.fromEntries(
    EVENT_FIELDS.filter((name) => name in event).map((name) => [name, fields[name]]),
  )
  const kept: UserInputEvent = { type, at: performance.timeOrigin + timeStamp, init }
  if (type === 'pointermove')
    kept.between = (event as PointerEvent).getCoalescedEvents().map(serialiseInputEvent)
  return kept
}

/**
 * Letters that edit the file when they are pressed with Control or Command, such as C and V. All other combinations
 * belong to the application or the browser, for example to reload a page that doesn't respond.
 */
const EDITING_LETTERS = /^[acdgvxyz]$/

/** Whether a key press can only be meant for the open file, not for the application, the browser or an input method. */
export function isKeyForFile(event: KeyboardEvent): boolean {
  if (event.isComposing || /^F\d+$/.test(event.key)) return false
  return !(event.ctrlKey || event.metaKey) || EDITING_LETTERS.test(toLatinKey(event))
}

/**
 * Whether the browser has cancelled a mouse drag. Browsers do so when the page is hidden, although the button is still
 * held, so such a cancel doesn't end the drag.
 */
export const isCancelledMouseDrag = (event: Event): boolean =>
  event instanceof PointerEvent && event.type === 'pointercancel' && event.pointerType === 'mouse'

/**
 * Whether a key press makes the browser paste, as Ctrl+V and Command+V do. With Alt held down as well, the browser
 * doesn't paste.
 */
export const isPasteKey = (event: Event): boolean =>
  event instanceof KeyboardEvent &&
  (event.ctrlKey || event.metaKey) &&
  !event.altKey &&
  toLatinKey(event) === 'v'

/**
 * Converts an input event of this page to events that another page can replay. The browser itself pastes only in the
 * page that received the key press. For a paste key, a `paste` event is therefore added, which makes the other page
 * read the clipboard.
 */
export function eventsToReplay(event: Event): UserInputEvent[] {
  const done = serialiseInputEvent(event)
  if (event.type !== 'keydown' || !isPasteKey(event)) return [done]
  return [done, { ...done, type: 'paste', init: { bubbles: true, cancelable: true } }]
}
