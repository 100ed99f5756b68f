import type { HandEvent } from '../../shared/hands.ts'
import { eventsForPage, isFilesKey, isPasteKey } from '../hands.ts'

const TYPES = ['keydown', 'keyup', 'pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const

/** The browser gives the window what it meant for a page's frame while another one comes to the front. */
const PAGES = 'html, body, iframe'

/** What reaches the window itself, and none of its boxes and menus, was done on a page that doesn't hear yet. */
export function hearForPages(take: (events: HandEvent[]) => void) {
  for (const type of TYPES)
    addEventListener(type, (event) => {
      const isOnPage = event.target instanceof Element && event.target.matches(PAGES)
      if (event.defaultPrevented || !isOnPage || document.querySelector('.scrim')) return
      if (!(event instanceof KeyboardEvent ? isFilesKey(event) : type !== 'pointermove' || event.buttons > 0))
        return
      // otherwise the browser pastes a second time if the page has the focus by then
      if (isPasteKey(event)) event.preventDefault()
      take(eventsForPage(event))
    })
}
