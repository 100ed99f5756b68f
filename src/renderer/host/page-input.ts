import type { UserInputEvent } from '../../shared/early-input.ts'
import { eventsToReplay, isKeyForFile, isPasteKey } from '../input-events.ts'

const TYPES = ['keydown', 'keyup', 'pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/**
 * Elements that receive input meant for a page. The browser sends such input to the window while another page's frame
 * comes to the front.
 */
const PAGE_ELEMENTS = 'html, body, iframe'

/**
 * Forwards input that the window has received for a page that can't receive input yet. Input for the window's own
 * dialogs and menus isn't forwarded.
 */
export function forwardPageInput(sendEvents: (events: UserInputEvent[]) => void) {
  for (const type of TYPES)
    addEventListener(type, (event) => {
      const isOnPage = event.target instanceof Element && event.target.matches(PAGE_ELEMENTS)
      if (event.defaultPrevented || !isOnPage || document.querySelector('.scrim')) return
      if (
        !(event instanceof KeyboardEvent ? isKeyForFile(event) : type !== 'pointermove' || event.buttons > 0)
      )
        return
      // the page will paste when it gets the event; the browser would paste a second time if the page has the focus by
      // then
      if (isPasteKey(event)) event.preventDefault()
      sendEvents(eventsToReplay(event))
    })
}
