import type { MainConnection } from './main-connection.ts'

/**
 * Restores the focused element when the page gets the keyboard focus again. The browser forgets this element when the
 * page's frame loses the focus.
 */
export function installFocusRestoration(connection: MainConnection) {
  let last: HTMLElement | null = null
  /** Whether an element must be focused as soon as this page has the keyboard focus. */
  let wanted = false
  /** Whether the focused element is losing the focus right now. */
  let leaving = false
  /**
   * Whether the element lost the focus only because the whole frame did. False again once the user focuses something
   * else.
   */
  let parted = false

  const { focus } = HTMLElement.prototype
  const restore = () => {
    wanted = false
    // call the browser's own `focus`, because a busy page may still count as hidden
    if (last?.isConnected && document.activeElement !== last) focus.call(last, { preventScroll: true })
  }
  // a hidden page must not take the focus from the page in which the user is typing, so the element is focused when its
  // page is shown
  HTMLElement.prototype.focus = function (options) {
    if (!document.hidden || document.hasFocus()) return focus.call(this, options)
    last = this
    wanted = true
  }
  const first = <K extends keyof WindowEventMap>(type: K, run: (event: WindowEventMap[K]) => void) =>
    addEventListener(type, run, true)

  addEventListener('focus', () => {
    if (wanted || parted) restore()
    connection.send({ t: 'focus' })
  })
  addEventListener('blur', () => {
    parted ||= leaving
    connection.send({ t: 'blur' })
  })
  first('focusin', ({ target }) => {
    parted = false
    if (target instanceof HTMLElement) last = target
  })
  first('focusout', () => {
    leaving = true
    setTimeout(() => {
      leaving = false
    })
  })
  first('pointerdown', () => {
    parted = false
  })
  // a busy page may receive key presses before the event that gives it the focus
  first('keydown', (event) => {
    if (!parted || event.target !== document.body) return
    restore()
    if (!last || document.activeElement !== last) return
    event.stopImmediatePropagation()
    // only the event has to be repeated: the browser itself types or pastes into the focused element
    if (!last.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault()
  })
  connection.on('focus', () => {
    // wait until the window has given this page the focus: focusing an element earlier would interfere
    wanted = true
    if (document.hasFocus()) restore()
  })
}
