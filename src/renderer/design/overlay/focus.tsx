import { createContext, type ReactNode, type RefObject, useContext, useEffect, useRef, useState } from 'react'
import { AROUND_OPENERS, CANVAS_TEXT } from './keyboard.ts'

const FOCUSABLE =
  'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"], [contenteditable=""]'

/** What sends a form. */
export const SUBMIT = 'button[type="submit"]'

/** What Tab reaches inside a container, in order. */
export const focusables = (container: Element): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled, [inert] *') &&
      element.getClientRects().length > 0,
  )

/** Lets a field inside commit what was typed: one that is taken away together with its surroundings never loses the focus. */
export function leaveField(container: Element | null): void {
  const active = container?.ownerDocument.activeElement as HTMLElement | null
  if (active?.matches('input, textarea, [contenteditable]') && container?.contains(active)) active.blur()
}

/** Whether Escape, where a field has nothing to take back, closes what is around it. */
export const isInDialog = (field: Element): boolean =>
  field.closest('[role="dialog"][aria-modal="true"]') !== null

/** Brings the focus back into a field that Enter is about to end, with the caret where it is: entered, fields select all. */
export function backInto(field: HTMLInputElement): () => void {
  const caret = field.selectionEnd
  return () => {
    field.focus({ preventScroll: true })
    if (caret !== null) field.setSelectionRange(caret, caret)
  }
}

/** A menu, or the button that closes it as well. */
const MENU = '[data-ds="Menu"], [aria-haspopup="menu"]'

/** Gives the focus back to what opened a menu, unless the choice took it elsewhere: a tool, to the canvas. */
export function focusOpener(opener: HTMLElement | null): void {
  if (!opener) return
  const { activeElement, body } = opener.ownerDocument
  if (!activeElement || activeElement === body || activeElement.closest(MENU))
    opener.focus({ preventScroll: true })
}

/** A canvas, or the text that is written on one. */
const CANVAS = `canvas, ${CANVAS_TEXT}`

/**
 * A menu's button, which has the keyboard again when the menu closes. Whoever came from a canvas by mouse goes on there:
 * their next Enter isn't for the menu.
 */
export function useMenuOpener() {
  const button = useRef<HTMLButtonElement>(null)
  const canvas = useRef<HTMLElement | null>(null)
  return {
    button,
    onPointerDown: () => {
      const active = document.activeElement as HTMLElement | null
      const isFromCanvas = active?.matches(CANVAS) && !button.current?.closest(AROUND_OPENERS)
      canvas.current = isFromCanvas ? active : null
    },
    giveBack: () => {
      focusOpener(canvas.current ?? button.current)
      canvas.current = null
    },
  }
}

/** Lets Tab go round inside a container: what stands behind it in the page is not what follows. */
export function cycleTab(event: KeyboardEvent, container: HTMLElement): void {
  if (event.key !== 'Tab' || event.defaultPrevented) return
  const stops = focusables(container)
  const last = stops.at(-1)
  if (!stops[0] || !last) return event.preventDefault()
  const at = container.ownerDocument.activeElement
  if (event.shiftKey ? at === stops[0] || at === container : at === last) {
    event.preventDefault()
    ;(event.shiftKey ? last : stops[0]).focus()
  }
}

interface FocusScopeOptions {
  /** Tab stays inside. */
  trap?: boolean
  initialFocus?: RefObject<HTMLElement | null>
  enabled?: boolean
}

/** Moves the focus into a container while it is shown, and back to where it was afterwards. */
export function useFocusScope(
  container: RefObject<HTMLElement | null>,
  { trap = false, initialFocus, enabled = true }: FocusScopeOptions = {},
): void {
  // a field inside that focuses itself does so before this scope looks
  const [opener] = useState(() => document.activeElement as HTMLElement | null)
  useEffect(() => {
    const element = container.current
    if (!enabled || !element) return
    const doc = element.ownerDocument
    const active = doc.activeElement as HTMLElement | null
    const before = element.contains(active) ? opener : active
    const first =
      initialFocus?.current ??
      element.querySelector<HTMLElement>('[data-autofocus]') ??
      element.querySelector<HTMLElement>('input:not(:disabled), textarea:not(:disabled)') ??
      element
    const enter = () => first.focus({ preventScroll: true })
    // a page that is only coming to the front would lose again what it takes now
    if (doc.hasFocus()) enter()
    else window.addEventListener('focus', enter, { once: true })

    const onKeyDown = (event: KeyboardEvent) => cycleTab(event, element)
    if (trap) element.addEventListener('keydown', onKeyDown)
    return () => {
      window.removeEventListener('focus', enter)
      element.removeEventListener('keydown', onKeyDown)
      if (before?.isConnected) before.focus({ preventScroll: true })
    }
  }, [container, enabled, trap, initialFocus, opener])
}

/** Keeps the focus inside its children while they are shown. */
export function FocusTrap({
  container,
  children,
}: {
  container: RefObject<HTMLElement | null>
  children: ReactNode
}) {
  useFocusScope(container, { trap: true })
  return children
}

const ReturnFocus = createContext<(() => void) | undefined>(undefined)

/** Names where Enter and Escape in a field send the focus: in the editor, to the canvas. */
export function ReturnFocusProvider({ value, children }: { value: () => void; children: ReactNode }) {
  return <ReturnFocus value={value}>{children}</ReturnFocus>
}

export const useReturnFocus = (): (() => void) | undefined => useContext(ReturnFocus)
