import type { UserInputEvent } from '../../shared/early-input.ts'
import { eventsToReplay, isKeyForFile, isPasteKey } from '../input-events.ts'

const TYPES = ['keydown', 'keyup', 'pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/**
 * If input reaches one of these elements, it was meant for a page, which is shown in a frame of this window. The
 * browser sends such input to the window itself while a different page comes to the front.
 */
const PAGE_ELEMENTS = 'html, body, iframe'

/**
 * Forwards input that this window has received although it was meant for one of its pages, which couldn't receive it
 * yet. Input for the window's own dialogs and menus isn't forwarded.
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
      // the page pastes when it gets the forwarded event; the browser must not paste as well, which it would do if the
      // page has received the focus by then
      if (isPasteKey(event)) event.preventDefault()
      sendEvents(eventsToReplay(event))
    })
}
