import { type RefObject, useEffect, useRef } from 'react'
import { blurFieldIn } from './focus.tsx'
import { useOverlayWindow } from './portal.tsx'

type ElementRef = RefObject<Element | null>

interface DismissOptions {
  enabled?: boolean
  /**
   * Pressing this element doesn't count as a press outside. Usually it is the button that opened the floating element.
   */
  ignore?: Element | ElementRef | null
  wheel?: boolean
  escape?: boolean
  blur?: boolean
  resize?: boolean
  /** Also closes on a press in the floating panel from which this element was opened. */
  menu?: boolean
}

const PRECEDING = 2 // Node.DOCUMENT_POSITION_PRECEDING

/**
 * Calls `onClose` when the user presses Escape or somewhere outside a floating element. Presses and keys in another
 * overlay, such as a menu that it opened, don't count.
 */
export function useDismiss(container: ElementRef, onClose: () => void, options: DismissOptions = {}): void {
  const { enabled = true, wheel = false, escape = true, blur = false, resize = false, menu = false } = options
  const win = useOverlayWindow()
  const latest = useRef({ onClose, ignore: options.ignore })
  latest.current = { onClose, ignore: options.ignore }

  useEffect(() => {
    if (!enabled) return
    const doc = win.document
    const overlays = () => doc.getElementById('ds-overlays')
    const close = () => latest.current.onClose()
    const outside = (event: Event) => {
      const target = event.target
      const { ignore } = latest.current
      const opener = ignore && 'current' in ignore ? ignore.current : ignore
      if (!(target instanceof (win as Window & typeof globalThis).Node)) return false
      return !container.current?.contains(target) && !opener?.contains(target)
    }
    const inOtherOverlay = (event: Event) => {
      const root = overlays()
      return Boolean(
        root?.contains(event.target as Node) && !container.current?.contains(event.target as Node),
      )
    }
    /**
     * Whether the event happened in an overlay that was opened before this one. Overlays are in the DOM in the order in
     * which they were opened.
     */
    const isUnder = ({ target }: Event) =>
      Boolean(container.current && container.current.compareDocumentPosition(target as Node) & PRECEDING)
    const onPress = (event: Event) => {
      if (!outside(event)) return
      // A press in another overlay doesn't close this one, because it may be a picker or menu that was opened from
      // here.
      const belongs = inOtherOverlay(event) && overlays()?.contains(container.current)
      if (belongs && !(menu && isUnder(event))) return
      blurFieldIn(container.current)
      close()
    }
    const onWheel = (event: Event) => {
      if (outside(event)) close()
    }
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || inOtherOverlay(event)) return
      // In a field with unfinished text, Escape only reverts that text.
      if (event.isComposing || (event.target as Element).matches?.('[data-typed]')) return
      event.stopPropagation()
      close()
    }
    const stop = new AbortController()
    const { signal } = stop
    doc.addEventListener('pointerdown', onPress, { capture: true, signal })
    if (wheel) doc.addEventListener('wheel', onWheel, { capture: true, passive: true, signal })
    if (escape) doc.addEventListener('keydown', onKeyDown, { capture: true, signal })
    if (blur) win.addEventListener('blur', close, { signal })
    if (resize) win.addEventListener('resize', close, { signal })
    return () => stop.abort()
  }, [enabled, wheel, escape, blur, resize, menu, win, container])
}
