import { type FocusEvent, useEffect, useRef } from 'react'
import type { Browser } from './browser.ts'
import type { HomeItem } from './items.ts'

/** Keeps the keyboard in the list when the item that has it goes: the next one takes it, unselected. */
export function useKeptFocus(browser: Browser, items: readonly HomeItem[]) {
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
      holder.current = focusedItem(event.target)
    },
    // an element that is taken away while it has the focus doesn't tell
    onBlur: () => {
      holder.current = null
    },
  }
}

/** The item that has the keyboard, or a button on it. */
const focusedItem = (target: EventTarget | null): string | null =>
  (target instanceof Element && target.closest<HTMLElement>('[data-collection-item]')?.dataset.id) || null
