import { FOCUS_KEEPERS, KEEPS_FOCUS_ON_PRESS, OVERLAYS_AND_MENUS } from './focus-selectors.ts'

/** Whether an element can't have the focus anymore, because it was removed, disabled or hidden. */
const cannotHaveFocus = (element: HTMLElement): boolean =>
  !element.isConnected || element.matches(':disabled') || element.getClientRects().length === 0

/**
 * Returns the element that gets the focus for a window: the element marked `data-focus-home`, or else the window
 * itself. Marked elements of nested windows are ignored.
 */
const focusTargetOf = (windowElement: HTMLElement): HTMLElement =>
  [...windowElement.querySelectorAll<HTMLElement>('[data-focus-home]')].find(
    (home) => home.closest(FOCUS_KEEPERS) === windowElement,
  ) ?? windowElement

function makeFocusable(element: HTMLElement): void {
  if (!element.matches('[tabindex], textarea')) element.tabIndex = -1
}

function focusFloatingWindow(windowElement: HTMLElement): void {
  const home = focusTargetOf(windowElement)
  makeFocusable(home)
  home.focus({ preventScroll: true })
}

/**
 * Takes the focus from a field. If the field is in a floating window, the window gets the focus, so that the next keys
 * don't reach the page behind it.
 */
export function moveFocusOutOfField(field: HTMLElement): void {
  const holder = field.closest<HTMLElement>(FOCUS_KEEPERS)
  if (holder) focusFloatingWindow(holder)
  else field.blur()
}

/**
 * Keeps the keyboard focus in a floating window when the user presses its text, when its focused button or field
 * disappears, or when a menu over it closes. Otherwise the next key would reach the page behind the window, where
 * Delete removes the selected layers. Call this once per page.
 */
export function keepFocusInFloatingWindows(win: Window & typeof globalThis = window): () => void {
  const doc = win.document
  /** The windows that the user has worked in since last using the page behind them, the most recent one last. */
  let holders: HTMLElement[] = []
  /** The element that is being pressed, until the browser has moved the focus. */
  let pressed: Element | null = null

  const follow = ({ target }: Event) => {
    if (!(target instanceof win.Element)) return
    const around: HTMLElement[] = []
    for (
      let at = target.closest<HTMLElement>(FOCUS_KEEPERS);
      at;
      at = at.parentElement?.closest(FOCUS_KEEPERS) ?? null
    )
      around.unshift(at)
    if (around.length > 0) holders = [...holders.filter((each) => !around.includes(each)), ...around]
    else if (!target.closest(OVERLAYS_AND_MENUS)) holders = []
  }
  const press = (event: Event) => {
    follow(event)
    const { target } = event
    if (!(target instanceof win.Element)) return
    // Browsers focus the nearest focusable element around the press, so make the window focusable.
    const holder = target.closest<HTMLElement>(FOCUS_KEEPERS)
    if (holder) makeFocusable(holder)
    pressed = target
    setTimeout(() => {
      pressed = null
      // Some presses don't move the focus, for example a press that starts a drag on the window's edge. Focus the
      // window then, unless the user is typing somewhere. Chats aren't windows: their buttons leave the focus on the
      // canvas.
      const isWindow = holder?.isConnected && holder.matches('[role="dialog"]')
      if (isWindow && !doc.activeElement?.closest(KEEPS_FOCUS_ON_PRESS)) focusFloatingWindow(holder)
    })
  }
  /**
   * Gives the focus to a floating window after the element `left` has lost it. Returns false if `left` could still have
   * the focus. It may be about to be removed, so try again then.
   */
  const giveBack = (left: HTMLElement): boolean => {
    if (doc.activeElement !== doc.body || doc.visibilityState === 'hidden') return true
    if (pressed?.isConnected === false && !cannotHaveFocus(left)) {
      left.focus({ preventScroll: true })
      return true
    }
    const isModal = left.closest('[aria-modal="true"]') !== null
    if (!isModal && !cannotHaveFocus(left)) return false
    holders = holders.filter((each) => !cannotHaveFocus(each))
    const holder = holders.at(-1)
    if (!holder) return true
    focusFloatingWindow(holder)
    return true
  }
  const hold = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget || !(target instanceof win.HTMLElement)) return
    // Use a microtask instead of a timeout: the next key press may already be waiting, and must find the focus in the
    // right place.
    queueMicrotask(() => {
      // When the user finishes renaming something, the text field first loses the focus and is removed only after that.
      // So try again.
      if (!giveBack(target)) queueMicrotask(() => giveBack(target))
    })
  }
  const stop = new AbortController()
  const options = { capture: true, signal: stop.signal }
  win.addEventListener('pointerdown', press, options)
  win.addEventListener('focusin', follow, options)
  win.addEventListener('focusout', hold, options)
  return () => stop.abort()
}
