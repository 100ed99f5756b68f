/** The file browser's keyboard shortcuts, and checks that also apply to the application's menu bar. */
import { latinLetterOfKey } from '../../shared/shortcuts/latin-key.ts'
import { BESIDE_FILES, TYPED_IN } from '../design/overlay/keyboard.ts'
import type { Browser } from './browser.ts'
import { itemsMenu, run, runMenuCommand, trashSelected } from './commands.ts'
import { clickSelect, focusStart, isMoveKey, moveFocus } from './selection.ts'

/** Whether the user is typing or using a dialog or menu. Shortcuts for files must do nothing then. */
export const isElsewhere = (browser: Browser, target: EventTarget | null): boolean => {
  const { dialog, menu } = browser.state
  if (dialog || menu) return true
  return target instanceof Element && target.closest(BESIDE_FILES) !== null
}

const ITEM_KEYS = ['Backspace', 'Delete', 'F2', 'ContextMenu', 'F10']

/**
 * Whether a key such as Delete was pressed in the sidebar. It must not act on the files that are selected in the list.
 */
export const isForSidebar = ({ key, target }: KeyboardEvent): boolean =>
  ITEM_KEYS.includes(key) && target instanceof Element && target.closest('.home-sidebar') !== null

export function handleKey(browser: Browser, event: KeyboardEvent): void {
  if (event.defaultPrevented || isElsewhere(browser, event.target) || isForSidebar(event)) return
  const { ids, location, columns, items } = browser.shown
  const { selection } = browser.state
  const mod = event.metaKey || event.ctrlKey
  const chosen = selection.ids.length > 0
  const { key } = event

  if (mod && latinLetterOfKey(event) === 'a') {
    event.preventDefault()
    browser.select(ids)
  } else if (mod && latinLetterOfKey(event) === 'f') {
    event.preventDefault()
    document.querySelector<HTMLInputElement>('.home-search input')?.select()
  } else if (key === 'Escape') {
    if (chosen) browser.select([])
  } else if (key === 'Enter' && chosen && !isOnButton(event.target)) {
    event.preventDefault()
    browser.openSelection(browser.targets)
  } else if ((key === 'Backspace' || key === 'Delete') && chosen) {
    event.preventDefault()
    void trashSelected(browser)
  } else if (key === 'F2' && selection.ids.length === 1 && location.kind !== 'trash') {
    event.preventDefault()
    void run(browser, 'rename', browser.targets)
  } else if ((key === 'ContextMenu' || (key === 'F10' && event.shiftKey)) && chosen) {
    const id = browser.tabStop
    const item = items.find((each) => each.id === id)
    const box = document.querySelector(`[data-collection-item][data-id="${id}"]`)?.getBoundingClientRect()
    if (!item || !box) return
    const where = { clientX: box.left + 16, clientY: box.top + Math.min(32, box.height) }
    itemsMenu(browser, { ...where, preventDefault: () => event.preventDefault() }, item)
  } else if (isMoveKey(key) && !event.altKey && !mod && ids.length > 0) {
    event.preventDefault()
    const target = moveFocus(ids, focusStart(selection, event.shiftKey), key, columns)
    if (target === null) return
    browser.set({ selection: clickSelect(selection, ids, target, { shift: event.shiftKey }) })
    browser.focusItem(target)
  }
}

/** Moves the focus from the search field or the sidebar to the file list. */
export function enterList(browser: Browser): void {
  const id = browser.tabStop
  if (id === undefined) return
  if (!browser.isSelected(id)) browser.select([id])
  browser.focusItem(id)
}

/** Whether a button or link has the focus. It handles the Enter key itself. */
const isOnButton = (target: EventTarget | null) =>
  target instanceof Element && target.closest('button, a') !== null

/**
 * Runs a command of the application's menu bar. While a text field has the focus, "Select all" and "Delete" apply to
 * its text.
 */
export function onMenuCommand(browser: Browser, id: string): void {
  const focused = document.activeElement
  const edits = id === 'edit.select-all' || id === 'edit.delete'
  if (edits && focused?.matches(TYPED_IN)) {
    document.execCommand(id === 'edit.delete' ? 'delete' : 'selectAll')
  } else if (!isElsewhere(browser, focused)) void runMenuCommand(browser, id)
}
