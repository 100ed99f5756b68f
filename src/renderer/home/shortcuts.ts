/** The file browser's keyboard shortcuts, and checks that also apply to the application's menu bar. */
import { toLatinKey } from '../../shared/shortcuts/latin-key.ts'
import { OUTSIDE_FILE_LIST, TEXT_FIELDS } from '../design/overlay/focus-selectors.ts'
import type { FileBrowserModel } from './browser.ts'
import { openListItemMenu, runCommand, runMenuCommand, trashOrDeleteSelected } from './commands.ts'
import { isMoveKey, itemIdAfterMoveKey, keyboardMoveStartId, selectionAfterClick } from './selection.ts'

/** Whether the user is typing or using a dialog or menu. Shortcuts for files must do nothing then. */
export const isUsingOtherControl = (browser: FileBrowserModel, target: EventTarget | null): boolean => {
  const { dialog, menu } = browser.state
  if (dialog || menu) return true
  return target instanceof Element && target.closest(OUTSIDE_FILE_LIST) !== null
}

const ITEM_KEYS = ['Backspace', 'Delete', 'F2', 'ContextMenu', 'F10']

/**
 * Whether a key such as Delete was pressed in the sidebar. It must not act on the files that are selected in the list.
 */
export const isItemKeyInSidebar = ({ key, target }: KeyboardEvent): boolean =>
  ITEM_KEYS.includes(key) && target instanceof Element && target.closest('.home-sidebar') !== null

export function handleFileListKey(browser: FileBrowserModel, event: KeyboardEvent): void {
  if (event.defaultPrevented || isUsingOtherControl(browser, event.target) || isItemKeyInSidebar(event))
    return
  const { ids, location, columns, items } = browser.shown
  const { selection } = browser.state
  const mod = event.metaKey || event.ctrlKey
  const chosen = selection.ids.length > 0
  const { key } = event

  if (mod && toLatinKey(event) === 'a') {
    event.preventDefault()
    browser.select(ids)
  } else if (mod && toLatinKey(event) === 'f') {
    event.preventDefault()
    document.querySelector<HTMLInputElement>('.home-search input')?.select()
  } else if (key === 'Escape') {
    if (chosen) browser.select([])
  } else if (key === 'Enter' && chosen && !isOnButton(event.target)) {
    event.preventDefault()
    browser.openFilesOrFolder(browser.selectedItems)
  } else if ((key === 'Backspace' || key === 'Delete') && chosen) {
    event.preventDefault()
    void trashOrDeleteSelected(browser)
  } else if (key === 'F2' && selection.ids.length === 1 && location.kind !== 'trash') {
    event.preventDefault()
    void runCommand(browser, 'rename', browser.selectedItems)
  } else if ((key === 'ContextMenu' || (key === 'F10' && event.shiftKey)) && chosen) {
    const id = browser.tabStopItemId
    const item = items.find((each) => each.id === id)
    const box = document.querySelector(`[data-collection-item][data-id="${id}"]`)?.getBoundingClientRect()
    if (!item || !box) return
    const where = { clientX: box.left + 16, clientY: box.top + Math.min(32, box.height) }
    openListItemMenu(browser, { ...where, preventDefault: () => event.preventDefault() }, item)
  } else if (isMoveKey(key) && !event.altKey && !mod && ids.length > 0) {
    event.preventDefault()
    const target = itemIdAfterMoveKey(ids, keyboardMoveStartId(selection, event.shiftKey), key, columns)
    if (target === null) return
    browser.set({ selection: selectionAfterClick(selection, ids, target, { shift: event.shiftKey }) })
    browser.focusItem(target)
  }
}

/** Moves the focus from the search field or the sidebar to the file list. */
export function focusFileList(browser: FileBrowserModel): void {
  const id = browser.tabStopItemId
  if (id === undefined) return
  if (!browser.isSelected(id)) browser.select([id])
  browser.focusItem(id)
}

/** Whether a button or link has the focus. Enter then presses it, and must not open the selected files. */
const isOnButton = (target: EventTarget | null) =>
  target instanceof Element && target.closest('button, a') !== null

/**
 * Runs a command of the application's menu bar. While a text field has the focus, "Select all" and "Delete" apply to
 * its text.
 */
export function handleMenuCommand(browser: FileBrowserModel, commandId: string): void {
  const focused = document.activeElement
  const edits = commandId === 'edit.select-all' || commandId === 'edit.delete'
  if (edits && focused?.matches(TEXT_FIELDS)) {
    document.execCommand(commandId === 'edit.delete' ? 'delete' : 'selectAll')
  } else if (!isUsingOtherControl(browser, focused)) void runMenuCommand(browser, commandId)
}
