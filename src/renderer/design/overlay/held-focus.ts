import { FLOATS, HOLDERS, WORKED_IN } from './keyboard.ts'

/** Whether it can't have the keyboard any more: it was taken away, switched off or hidden. */
const isGone = (element: HTMLElement): boolean =>
  !element.isConnected || element.matches(':disabled') || element.getClientRects().length === 0

/** Where a holder's keys begin: at its own place for them, not at that of a holder within it. */
const homeOf = (holder: HTMLElement): HTMLElement =>
  [...holder.querySelectorAll<HTMLElement>('[data-focus-home]')].find(
    (home) => home.closest(HOLDERS) === holder,
  ) ?? holder

function letFocus(element: HTMLElement): void {
  if (!element.matches('[tabindex], textarea')) element.tabIndex = -1
}

function focusHome(holder: HTMLElement): void {
  const home = homeOf(holder)
  letFocus(home)
  home.focus({ preventScroll: true })
}

/** Ends the work in a field. The next keys are for the window that it stands in, if any, not for what lies behind. */
export function quitField(field: HTMLElement): void {
  const holder = field.closest<HTMLElement>(HOLDERS)
  if (holder) focusHome(holder)
  else field.blur()
}

/**
 * Lets each window keep the keyboard when its words are pressed, when the button or field in it that had the keyboard
 * goes, and when a press closes what floated over it: the next key would reach what lies behind, where Delete takes
 * whatever is selected. Once for a whole page.
 */
export function installHeldFocus(win: Window & typeof globalThis = window): () => void {
  const doc = win.document
  /** The windows that somebody worked in since they did elsewhere, the last one at the end. */
  let holders: HTMLElement[] = []
  /** What is being pressed, until the browser has moved the focus there. */
  let pressed: Element | null = null

  const follow = ({ target }: Event) => {
    if (!(target instanceof win.Element)) return
    const around: HTMLElement[] = []
    for (let at = target.closest<HTMLElement>(HOLDERS); at; at = at.parentElement?.closest(HOLDERS) ?? null)
      around.unshift(at)
    if (around.length > 0) holders = [...holders.filter((each) => !around.includes(each)), ...around]
    else if (!target.closest(FLOATS)) holders = []
  }
  const press = (event: Event) => {
    follow(event)
    const { target } = event
    if (!(target instanceof win.Element)) return
    // the focus goes to the nearest element around the press that can have it
    const holder = target.closest<HTMLElement>(HOLDERS)
    if (holder) letFocus(holder)
    pressed = target
    setTimeout(() => {
      pressed = null
      // a press that begins a drag, as on a window's edge, moves no focus; nor does one beside a text that is written,
      // and a chat's buttons leave the keyboard to the canvas
      const isWindow = holder?.isConnected && holder.matches('[role="dialog"]')
      if (isWindow && !doc.activeElement?.closest(WORKED_IN)) focusHome(holder)
    })
  }
  /** True when nobody is left without the keyboard. */
  const giveBack = (left: HTMLElement): boolean => {
    if (doc.activeElement !== doc.body || doc.visibilityState === 'hidden') return true
    if (pressed?.isConnected === false && !isGone(left)) {
      left.focus({ preventScroll: true })
      return true
    }
    const isModal = left.closest('[aria-modal="true"]') !== null
    if (!isModal && !isGone(left)) return false
    holders = holders.filter((each) => !isGone(each))
    const holder = holders.at(-1)
    if (!holder) return true
    focusHome(holder)
    return true
  }
  const hold = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget || !(target instanceof win.HTMLElement)) return
    // within this task, when the page is done with it: the next key may already be waiting
    queueMicrotask(() => {
      // a name that was typed leaves its field first, which is then taken away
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
