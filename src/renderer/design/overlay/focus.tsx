import { createContext, type ReactNode, type RefObject, useContext, useEffect, useRef, useState } from 'react'
import { CANVAS_TEXT_BOX, RETURNS_FOCUS_TO_BUTTON } from './focus-selectors.ts'

const FOCUSABLE =
  'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"], [contenteditable=""]'

/** Matches the button that submits a form. */
export const SUBMIT_BUTTON = 'button[type="submit"]'

/** Returns the elements in a container that Tab can reach, in order. */
export const focusableElements = (container: Element): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled, [inert] *') &&
      element.getClientRects().length > 0,
  )

/**
 * Takes the focus from a text field in the container, which makes the field apply its text. Call this before the
 * container is removed, because a removed field gets no blur event.
 */
export function blurFieldIn(container: Element | null): void {
  const active = container?.ownerDocument.activeElement as HTMLElement | null
  if (active?.matches('input, textarea, [contenteditable]') && container?.contains(active)) active.blur()
}

/** Whether a field is in a modal dialog. If the field has no text to revert, Escape then closes the dialog. */
export const isInModalDialog = (field: Element): boolean =>
  field.closest('[role="dialog"][aria-modal="true"]') !== null

/**
 * Returns a function that puts the focus back into a text field that has lost it because Enter was pressed. Also
 * restores the caret, because fields select all their text when they get the focus.
 */
export function createFocusRestorer(field: HTMLInputElement): () => void {
  const caret = field.selectionEnd
  return () => {
    field.focus({ preventScroll: true })
    if (caret !== null) field.setSelectionRange(caret, caret)
  }
}

/** Matches menus and the buttons that open them. */
const MENU = '[data-ds="Menu"], [aria-haspopup="menu"]'

/**
 * Returns the focus to the element that opened a menu, unless the chosen command has moved it, for example to the
 * canvas.
 */
export function restoreFocusIfLost(opener: HTMLElement | null): void {
  if (!opener) return
  const { activeElement, body } = opener.ownerDocument
  if (!activeElement || activeElement === body || activeElement.closest(MENU))
    opener.focus({ preventScroll: true })
}

/** Matches a canvas, and the text box for editing a text layer on it. */
const CANVAS = `canvas, ${CANVAS_TEXT_BOX}`

/**
 * Manages the focus for a button that opens a menu. When the menu closes, the button gets the focus back. But if the
 * user came from the canvas by mouse, the canvas gets it, so that the next Enter doesn't open the menu again.
 */
export function useMenuFocusReturn() {
  const button = useRef<HTMLButtonElement>(null)
  const canvas = useRef<HTMLElement | null>(null)
  return {
    button,
    onPointerDown: () => {
      const active = document.activeElement as HTMLElement | null
      const isFromCanvas = active?.matches(CANVAS) && !button.current?.closest(RETURNS_FOCUS_TO_BUTTON)
      canvas.current = isFromCanvas ? active : null
    },
    giveBack: () => {
      restoreFocusIfLost(canvas.current ?? button.current)
      canvas.current = null
    },
  }
}

/** Keeps the focus inside a container when the user presses Tab: the first element follows the last one. */
export function trapTabKey(event: KeyboardEvent, container: HTMLElement): void {
  if (event.key !== 'Tab' || event.defaultPrevented) return
  const stops = focusableElements(container)
  const last = stops.at(-1)
  if (!stops[0] || !last) return event.preventDefault()
  const at = container.ownerDocument.activeElement
  if (event.shiftKey ? at === stops[0] || at === container : at === last) {
    event.preventDefault()
    ;(event.shiftKey ? last : stops[0]).focus()
  }
}

interface FocusScopeOptions {
  /** Keeps Tab inside the container. */
  trap?: boolean
  initialFocus?: RefObject<HTMLElement | null>
  enabled?: boolean
}

/** Moves the focus into a container while it is shown, and back to the previous element afterwards. */
export function useFocusScope(
  container: RefObject<HTMLElement | null>,
  { trap = false, initialFocus, enabled = true }: FocusScopeOptions = {},
): void {
  // Remember the focused element while rendering. When the effect runs, a field in the container may have taken the
  // focus already.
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
    // If the browser window isn't in front yet, the container would lose the focus again. Wait until the window is in
    // front.
    if (doc.hasFocus()) enter()
    else window.addEventListener('focus', enter, { once: true })

    const onKeyDown = (event: KeyboardEvent) => trapTabKey(event, element)
    if (trap) element.addEventListener('keydown', onKeyDown)
    return () => {
      window.removeEventListener('focus', enter)
      element.removeEventListener('keydown', onKeyDown)
      if (before?.isConnected) before.focus({ preventScroll: true })
    }
  }, [container, enabled, trap, initialFocus, opener])
}

/** Keeps the focus inside `container` while the children are shown. */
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

/** Sets where the focus goes when the user leaves a field with Enter or Escape. In the editor, that is the canvas. */
export function ReturnFocusProvider({ value, children }: { value: () => void; children: ReactNode }) {
  return <ReturnFocus value={value}>{children}</ReturnFocus>
}

export const useReturnFocus = (): (() => void) | undefined => useContext(ReturnFocus)
