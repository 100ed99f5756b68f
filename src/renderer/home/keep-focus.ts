import { type FocusEvent, useEffect, useRef } from 'react'
import type { FileBrowserModel } from './browser.ts'
import type { HomeItem } from './items.ts'

/**
 * Keeps the keyboard focus in the list when the focused item is removed: the next item gets the focus, but isn't
 * selected.
 */
export function useFocusAfterRemovalHandlers(browser: FileBrowserModel, items: readonly HomeItem[]) {
  const holder = useRef<string | null>(null)
  const before = useRef(items)
  useEffect(() => {
    const was = before.current
    before.current = items
    const holding = holder.current
    if (holding === null || was === items || document.activeElement !== document.body) return
    const left = new Set(items.map(({ id }) => id))
    if (left.has(holding)) return
    const at = was.findIndex(({ id }) => id === holding)
    const stays = ({ id }: HomeItem) => left.has(id)
    const next = was.slice(at).find(stays) ?? was.slice(0, at).findLast(stays)
    if (next) browser.focusItem(next.id)
  }, [browser, items])
  return {
    onFocus: (event: FocusEvent) => {
      holder.current = focusedItemId(event.target)
    },
    // This isn't called when the focused element is removed. `holder` then still has the id of the removed item.
    onBlur: () => {
      holder.current = null
    },
  }
}

/** Returns the id of the list item that has the focus, or that contains the focused button. */
const focusedItemId = (target: EventTarget | null): string | null =>
  (target instanceof Element && target.closest<HTMLElement>('[data-collection-item]')?.dataset.id) || null
