import type { BridgeStart } from '../../shared/page-messages.ts'
import type { MainConnection } from './main-connection.ts'

/**
 * Makes the pages of background tabs count as hidden, as in any browser. To the browser they are frames in a visible
 * window, so it would report all of them as visible.
 */
export function overrideVisibility(start: BridgeStart, connection: MainConnection) {
  let { shown } = start
  const own = Object.getOwnPropertyDescriptor(Document.prototype, 'visibilityState')!.get!
  const state = () => (shown ? own.call(document) : 'hidden')
  Object.defineProperties(document, {
    visibilityState: { get: state, configurable: true },
    hidden: { get: () => state() === 'hidden', configurable: true },
  })
  connection.on('shown', ({ on }) => {
    if (on === shown) return
    shown = on
    document.dispatchEvent(new Event('visibilitychange', { bubbles: true }))
  })
}
