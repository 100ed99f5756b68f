import type { BridgeStart } from '../../shared/wire.ts'
import type { Line } from './line.ts'

/**
 * A page behind another tab counts as hidden, as in any browser. The browser itself sees only frames of a
 * visible window and keeps them all running.
 */
export function tellVisibility(start: BridgeStart, line: Line) {
  let { shown } = start
  const own = Object.getOwnPropertyDescriptor(Document.prototype, 'visibilityState')!.get!
  const state = () => (shown ? own.call(document) : 'hidden')
  Object.defineProperties(document, {
    visibilityState: { get: state, configurable: true },
    hidden: { get: () => state() === 'hidden', configurable: true },
  })
  line.on('shown', ({ on }) => {
    if (on === shown) return
    shown = on
    document.dispatchEvent(new Event('visibilitychange', { bubbles: true }))
  })
}
