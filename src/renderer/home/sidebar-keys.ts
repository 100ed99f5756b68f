import type { KeyboardEvent } from 'react'

/**
 * Handles the arrow keys in the sidebar. Up and Down move between entries, Right and Left open and close folders. Right
 * moves to the file list if there is no folder to open.
 */
export function handleSidebarArrowKey(event: KeyboardEvent<HTMLElement>, focusFileList: () => void): void {
  // browsers use Alt with the arrow keys to go back and forward
  if (event.altKey) return
  const focused = event.target as HTMLElement
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-ds="SidebarItem"]')]
  const at = entries.indexOf(focused)
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    const down = event.key === 'ArrowDown'
    const isBelow = (entry: Element) =>
      (focused.compareDocumentPosition(entry) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0
    // if the focus isn't on an entry but on a heading or button, go to the nearest entry
    const below = entries.findIndex(isBelow)
    const next = at >= 0 ? at + (down ? 1 : -1) : (below < 0 ? entries.length : below) - (down ? 0 : 1)
    entries[Math.max(0, Math.min(next, entries.length - 1))]?.focus()
  } else if (event.key === 'ArrowRight' || event.key === 'ArrowLeft') {
    const branch = focused.closest('[role="treeitem"]')
    const disclosure = branch?.querySelector<HTMLElement>(':scope > .home-branch > .home-disclosure')
    const isOpen = disclosure?.getAttribute('aria-expanded') === 'true'
    if (disclosure && isOpen !== (event.key === 'ArrowRight')) disclosure.click()
    else if (event.key === 'ArrowRight') focusFileList()
    else
      branch?.parentElement
        ?.closest('[role="treeitem"]')
        ?.querySelector<HTMLElement>('[data-ds="SidebarItem"]')
        ?.focus()
  } else return
  event.preventDefault()
}
