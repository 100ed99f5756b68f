import { toLatinKey } from '../../shared/shortcuts/latin-key.ts'

const TEXT_INPUT_TYPES = ['', 'text', 'search', 'email', 'url', 'tel', 'password', 'number']

type Field = HTMLInputElement | HTMLTextAreaElement

function textFieldOf(target: EventTarget | null): Field | HTMLElement | null {
  if (!(target instanceof HTMLElement) || target.closest('[data-canvas-text]')) return null
  if (target instanceof HTMLTextAreaElement) return target
  if (target instanceof HTMLInputElement)
    return TEXT_INPUT_TYPES.includes(target.getAttribute('type')?.toLowerCase() ?? '') ? target : null
  return target.isContentEditable ? target : null
}

/**
 * Whether the user hasn't typed in a field, although its value may have changed, for example by dragging. Undo must
 * then revert this change in the document, not typing in the field.
 */
export const isUneditedField = (target: EventTarget | null): boolean =>
  target instanceof Element &&
  target.matches('[data-ds=NumericInput] input:not([data-typed]), input[data-resting]')

const FOCUS_EVENTS = ['focus', 'blur', 'focusin', 'focusout'] as const

/**
 * Undoes or redoes typing in one field. The browser has a single undo history for all fields. If its command changes
 * another field, that change is reverted immediately, without the page noticing.
 */
export function undoOrRedoInField(field: HTMLElement, command: 'undo' | 'redo'): void {
  const { ownerDocument: document } = field
  let changed: EventTarget | null = field
  const onInput = (event: Event) => {
    changed = event.target
    if (changed !== field) event.stopImmediatePropagation()
  }
  const hush = (event: Event) => event.stopImmediatePropagation()
  document.addEventListener('input', onInput, true)
  for (const type of FOCUS_EVENTS) document.addEventListener(type, hush, true)
  document.execCommand(command)
  if (changed !== field) {
    document.execCommand(command === 'undo' ? 'redo' : 'undo')
    field.focus({ preventScroll: true })
  }
  document.removeEventListener('input', onInput, true)
  for (const type of FOCUS_EVENTS) document.removeEventListener(type, hush, true)
}

/**
 * Makes the shortcuts for "Select all", "Undo" and "Redo" work in text fields. The application's menu takes these keys,
 * so the browser doesn't handle them.
 */
export function installTextFieldShortcuts(win: Window = window): () => void {
  const mac = /Mac|iPhone|iPad/.test(win.navigator.platform)
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.isComposing) return
    const field = textFieldOf(event.target)
    if (!field || event.altKey) return
    if (mac ? !event.metaKey || event.ctrlKey : !event.ctrlKey || event.metaKey) return
    const key = toLatinKey(event)
    const command =
      key === 'a' && !event.shiftKey
        ? 'selectAll'
        : key === 'z'
          ? event.shiftKey
            ? 'redo'
            : 'undo'
          : key === 'y' && !mac && !event.shiftKey
            ? 'redo'
            : null
    if (!command || (command !== 'selectAll' && isUneditedField(field))) return
    event.preventDefault()
    if (command === 'selectAll' && 'select' in field) field.select()
    else if (command === 'selectAll') win.document.execCommand(command)
    else undoOrRedoInField(field, command)
  }
  win.addEventListener('keydown', onKeyDown, true)
  return () => win.removeEventListener('keydown', onKeyDown, true)
}
