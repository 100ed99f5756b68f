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
   * Whether the element lost the focus only because the whole frame lost it. Reset when the user focuses another
   * element.
   */
  let parted = false

  const { focus } = HTMLElement.prototype
  const restore = () => {
    wanted = false
    // call the browser's original `focus`. The replacement below would only remember the element if a busy page still
    // counts as hidden
    if (last?.isConnected && document.activeElement !== last) focus.call(last, { preventScroll: true })
  }
  // a hidden page must not take the focus from the page in which the user is typing. Remember the element, and focus it
  // when this page is shown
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
  // restore the focus on a key press too, because a busy page may receive it before the `focus` event
  first('keydown', (event) => {
    if (!parted || event.target !== document.body) return
    restore()
    if (!last || document.activeElement !== last) return
    event.stopImmediatePropagation()
    // dispatch only the event again: the browser itself then types or pastes into the focused element
    if (!last.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault()
  })
  connection.on('focus', () => {
    // focus the element only once the window has given this page the focus, because doing it earlier would interfere
    // with that
    wanted = true
    if (document.hasFocus()) restore()
  })
}
