import type { Line } from './line.ts'

/** A frame that loses the focus forgets which of its elements had it. */
export function keepFocus(line: Line) {
  let last: HTMLElement | null = null
  /** Main has given this page the keyboard. */
  let wanted = false
  /** The last element is losing the focus just now. */
  let leaving = false
  /** It lost the focus together with the frame, and no hand has chosen another place since. */
  let parted = false

  const { focus } = HTMLElement.prototype
  const restore = () => {
    wanted = false
    // a busy page may not know yet that it is shown again
    if (last?.isConnected && document.activeElement !== last) focus.call(last, { preventScroll: true })
  }
  // behind another tab it would take letters from whoever types there: the element gets the focus with its page
  HTMLElement.prototype.focus = function (options) {
    if (!document.hidden || document.hasFocus()) return focus.call(this, options)
    last = this
    wanted = true
  }
  const first = <K extends keyof WindowEventMap>(type: K, run: (event: WindowEventMap[K]) => void) =>
    addEventListener(type, run, true)

  addEventListener('focus', () => {
    if (wanted || parted) restore()
    line.send({ t: 'focus' })
  })
  addEventListener('blur', () => {
    parted ||= leaving
    line.send({ t: 'blur' })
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
  // a busy page is given its keys first, and hears only afterwards that it has the focus again
  first('keydown', (event) => {
    if (!parted || event.target !== document.body) return
    restore()
    if (!last || document.activeElement !== last) return
    event.stopImmediatePropagation()
    // what the browser does for the key, typing or pasting, goes to the element by itself
    if (!last.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault()
  })
  line.on('focus', () => {
    // an element that takes the focus now would cross the window's page, which is just giving it to this one
    wanted = true
    if (document.hasFocus()) restore()
  })
}
