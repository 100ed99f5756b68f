import { type FocusEvent, type PointerEvent, useEffect, useRef } from 'react'

/** How long the pointer must rest on a tab before its card appears, in ms. */
const SHOW_DELAY_MS = 500
/**
 * How long a card stays after the pointer has left its tab, in ms. This prevents flickering when the pointer moves on
 * to the next tab.
 */
const HIDE_DELAY_MS = 120

type OnHover = (id: string, at: { x: number; keyboard: boolean }) => void

const closestTab = (target: EventTarget) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-tab-id]') : null

/**
 * Calls `onHover` when the card of a tab should appear or disappear. The card appears after the pointer has rested on a
 * tab, or at once if another card is visible or the tab was focused by keyboard. `joinedTabIds` contains the ids of all
 * tabs; when it changes, the card disappears.
 */
export function useTabHoverCard(onHover: OnHover | undefined, isDisabled: boolean, joinedTabIds: string) {
  const timer = useRef(0)
  const state = useRef({ id: '', shown: false })

  const show = (tab: HTMLElement, keyboard: boolean) => {
    state.current = { id: tab.dataset.tabId!, shown: true }
    onHover?.(state.current.id, { x: tab.getBoundingClientRect().left, keyboard })
  }
  /**
   * Hides the card. `pressed` is the id of a tab that the user has pressed. It gets no new card until the pointer has
   * left it.
   */
  const hide = (pressed = '') => {
    clearTimeout(timer.current)
    if (state.current.shown) onHover?.('', { x: 0, keyboard: false })
    state.current = { id: pressed, shown: false }
  }
  const later = (run: () => void, ms: number) => {
    clearTimeout(timer.current)
    timer.current = window.setTimeout(run, ms)
  }
  const latest = useRef(hide)
  latest.current = hide
  useEffect(() => () => latest.current(), [joinedTabIds])
  // A tab that is closed under the pointer gets no leave event, so also hide the card when the pointer leaves the page.
  useEffect(() => {
    const leave = () => latest.current()
    document.documentElement.addEventListener('mouseleave', leave)
    window.addEventListener('blur', leave)
    return () => {
      document.documentElement.removeEventListener('mouseleave', leave)
      window.removeEventListener('blur', leave)
      clearTimeout(timer.current)
    }
  }, [])

  const over = (event: PointerEvent) => {
    if (isDisabled || !onHover) return
    const tab = closestTab(event.target)
    const id = tab?.dataset.tabId ?? ''
    if (id === state.current.id) return state.current.shown ? clearTimeout(timer.current) : undefined
    state.current.id = id
    if (!tab) return later(() => hide(), HIDE_DELAY_MS)
    later(() => show(tab, false), state.current.shown ? 0 : SHOW_DELAY_MS)
  }
  return {
    hide,
    listeners: {
      onPointerOver: over,
      onPointerLeave: () => {
        state.current.id = ''
        later(() => hide(), HIDE_DELAY_MS)
      },
      onFocus: (event: FocusEvent) => {
        const tab = closestTab(event.target)
        if (tab?.matches(':focus-visible')) show(tab, true)
      },
      onBlur: () => hide(),
    },
  }
}
