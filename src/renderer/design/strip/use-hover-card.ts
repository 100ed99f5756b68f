import { type FocusEvent, type PointerEvent, useEffect, useRef } from 'react'

/** The pointer rests: it isn't on its way to something else. */
const REST_MS = 500
/** Between two tabs the card stays. */
const LEAVE_MS = 120

type OnHover = (id: string, at: { x: number; keyboard: boolean }) => void

const tabAt = (target: EventTarget) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-tab-id]') : null

/**
 * Tells when the card of a tab is wanted: after a rest, at once while one is up, and for the keyboard. `tabs` names
 * those that there are: with another one it goes.
 */
export function useHoverCard(onHover: OnHover | undefined, off: boolean, tabs: string) {
  const timer = useRef(0)
  const state = useRef({ id: '', shown: false })

  const show = (tab: HTMLElement, keyboard: boolean) => {
    state.current = { id: tab.dataset.tabId!, shown: true }
    onHover?.(state.current.id, { x: tab.getBoundingClientRect().left, keyboard })
  }
  /** Away with the card; the tab that was pressed gets none until the pointer has left it. */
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
  useEffect(() => () => latest.current(), [tabs])
  // a tab that was closed under the pointer hears nothing of where that went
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
    if (off || !onHover) return
    const tab = tabAt(event.target)
    const id = tab?.dataset.tabId ?? ''
    if (id === state.current.id) return state.current.shown ? clearTimeout(timer.current) : undefined
    state.current.id = id
    if (!tab) return later(() => hide(), LEAVE_MS)
    later(() => show(tab, false), state.current.shown ? 0 : REST_MS)
  }
  return {
    hide,
    listeners: {
      onPointerOver: over,
      onPointerLeave: () => {
        state.current.id = ''
        later(() => hide(), LEAVE_MS)
      },
      onFocus: (event: FocusEvent) => {
        const tab = tabAt(event.target)
        if (tab?.matches(':focus-visible')) show(tab, true)
      },
      onBlur: () => hide(),
    },
  }
}
