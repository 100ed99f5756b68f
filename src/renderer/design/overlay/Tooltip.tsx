/*
 * Shows tooltips by delegation: elements carry their tooltip as data attributes, and one manager
 * listens on the whole document instead of each element handling its own events. When the pointer
 * or the keyboard focus reaches such an element, the manager reads the attributes into state,
 * usually after a delay, and a floating box renders that state through a portal. While the box is
 * shown, changes to the element's text or disabled state are read again. The box measures itself
 * and its element to find its place before it becomes visible.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { timing } from '../../../shared/design/tokens.ts'
import { cx } from '../cx.ts'
import { Portal, useOverlayWindow } from './portal.tsx'
import { type Align, positionBeside, type Side, windowSizeOf } from './position.ts'
import './Tooltip.css'

/** Returns the attributes that give an element a tooltip. Spread them onto the element. */
export function tooltipProps(
  label?: string,
  shortcut?: string,
  placement?: Side,
  align?: Align,
  badge?: string,
) {
  // Empty strings become undefined so that the attribute is left out. An empty `data-tooltip`
  // would still match `[data-tooltip]` and hide the tooltip of an element further out.
  return {
    'data-tooltip': label || undefined,
    'data-tooltip-shortcut': shortcut || undefined,
    'data-tooltip-placement': placement,
    'data-tooltip-align': align,
    'data-tooltip-badge': badge || undefined,
  }
}

interface TooltipContent {
  text: string
  shortcut?: string
  badge?: string
}
interface ShownTooltip extends TooltipContent {
  element: HTMLElement
  side: Side
  align: Align
}

/**
 * Attribute values are plain strings, so they are checked against these lists before the casts;
 * anything else falls back to bottom and center.
 */
const SIDES: readonly string[] = ['top', 'bottom', 'left', 'right']
const ALIGNS: readonly string[] = ['start', 'center', 'end']

function readTooltip(element: HTMLElement): ShownTooltip | null {
  const data = element.dataset
  if (!data.tooltip || data.tooltipDisabled !== undefined || element.matches(':disabled')) return null
  return {
    element,
    text: data.tooltip,
    shortcut: data.tooltipShortcut,
    badge: data.tooltipBadge,
    side: SIDES.includes(data.tooltipPlacement ?? '') ? (data.tooltipPlacement as Side) : 'bottom',
    align: ALIGNS.includes(data.tooltipAlign ?? '') ? (data.tooltipAlign as Align) : 'center',
  }
}

/** Shows the tooltips that elements declare with `tooltipProps`. Every page has one `TooltipManager` at its root. */
export function TooltipManager() {
  const doc = useOverlayWindow().document
  const [shown, setShown] = useState<ShownTooltip | null>(null)
  // The listeners below are attached once per document and would keep seeing the `shown` of that
  // render, so they read this ref instead.
  const latest = useRef(shown)
  latest.current = shown

  useEffect(() => {
    let current: HTMLElement | null = null
    let showTimer = 0
    let hideTimer = 0
    // Sets the ref at once, because another event can arrive before the next render updates it.
    const put = (next: ShownTooltip | null) => {
      latest.current = next
      setShown(next)
    }
    const menuOpen = () => doc.querySelector('[data-ds="Menu"]:not([data-static])') !== null
    const declared = (target: EventTarget | null) =>
      target instanceof Element ? target.closest<HTMLElement>('[data-tooltip]') : null

    const hideNow = () => {
      clearTimeout(showTimer)
      clearTimeout(hideTimer)
      current = null
      if (latest.current) put(null)
    }
    // Cancels a pending tooltip, but lets a visible one stay for `timing.tooltipHide`. During that
    // time, `show` can switch to a neighbour without delay.
    const leave = () => {
      clearTimeout(showTimer)
      const left = current
      current = null
      if (!latest.current) return
      clearTimeout(hideTimer)
      if (left?.dataset.tooltipHideImmediately !== undefined) put(null)
      else hideTimer = window.setTimeout(() => put(null), timing.tooltipHide)
    }
    const show = (element: HTMLElement) => {
      const next = readTooltip(element)
      if (!next || menuOpen()) return
      clearTimeout(showTimer)
      current = element
      // A missing, zero or unreadable delay falls back to `timing.tooltip`, so only
      // `data-tooltip-show-immediately` gives a delay of 0.
      const delay =
        element.dataset.tooltipShowImmediately !== undefined
          ? 0
          : Number(element.dataset.tooltipDelay) || timing.tooltip
      // If the pointer goes from one button to the next while the first tooltip is still up, the
      // second replaces it immediately, and the pending hide must not remove it.
      if (latest.current || delay === 0) {
        clearTimeout(hideTimer)
        return put(next)
      }
      showTimer = window.setTimeout(() => {
        // The element's tooltip may have changed during the delay.
        if (current === element && !menuOpen()) put(readTooltip(element))
      }, delay)
    }

    const onOver = (event: PointerEvent) => {
      // Touch and pen don't open tooltips, nor does a mouse that moves with a button held, as in a
      // drag.
      if (event.pointerType !== 'mouse' || event.buttons !== 0) return
      const element = declared(event.target)
      if (element && element === current) return
      if (menuOpen()) return hideNow()
      if (!element) return current ? leave() : undefined
      // The pointer came back before the hide timer ran out, so the tooltip simply stays.
      if (latest.current?.element === element) {
        clearTimeout(hideTimer)
        current = element
        return
      }
      if (!readTooltip(element)) return leave()
      show(element)
    }
    const onOut = (event: PointerEvent) => {
      // Moving between an element's children also fires `pointerout`. Leaving the page gives a
      // null `relatedTarget`, which counts as leaving the element.
      if (current && !current.contains(event.relatedTarget as Node | null)) leave()
    }
    const onFocus = (event: FocusEvent) => {
      const element = declared(event.target)
      if (element && (event.target as Element).matches(':focus-visible')) show(element)
    }
    const stop = new AbortController()
    const options = { capture: true, signal: stop.signal }
    doc.addEventListener('pointerover', onOver, options)
    doc.addEventListener('pointerout', onOut, options)
    doc.addEventListener('pointerdown', hideNow, options)
    doc.addEventListener('focusout', hideNow, options)
    doc.addEventListener('wheel', hideNow, { ...options, passive: true })
    doc.addEventListener('focusin', onFocus, options)
    doc.addEventListener('keydown', hideNow, options)
    doc.defaultView?.addEventListener('blur', hideNow, { signal: stop.signal })
    return () => {
      // Removes all the listeners at once; the timers aren't tied to the signal and need clearing
      // separately.
      stop.abort()
      clearTimeout(showTimer)
      clearTimeout(hideTimer)
    }
  }, [doc])

  // Update the tooltip when its element changes, for example from "Send" to "Stop".
  useEffect(() => {
    if (!shown) return
    // If the element has become disabled or lost its text, `readTooltip` returns null and the
    // tooltip disappears.
    const watcher = new MutationObserver(() => setShown(readTooltip(shown.element)))
    watcher.observe(shown.element, { attributeFilter: ['data-tooltip', 'disabled'] })
    return () => watcher.disconnect()
  }, [shown])

  // A new text remounts the box, so it stays hidden until its new size has been measured.
  return shown && <FloatingTooltip key={shown.text} {...shown} />
}

function FloatingTooltip({ element, side, align, ...content }: ShownTooltip) {
  const win = useOverlayWindow()
  const box = useRef<HTMLDivElement>(null)
  const [at, setAt] = useState<{ x: number; y: number } | null>(null)
  // Runs before the browser paints. The box is hidden with `visibility`, which keeps its layout,
  // so it can be measured at 0, 0 without being seen there.
  useLayoutEffect(() => {
    if (!box.current || !element.isConnected) return
    const { width, height } = box.current.getBoundingClientRect()
    setAt(positionBeside(element.getBoundingClientRect(), { width, height }, windowSizeOf(win), side, align))
  }, [element, side, align, win])
  return (
    <Portal theme="dark">
      <div
        ref={box}
        role="tooltip"
        data-ds="Tooltip"
        className="ds-tooltip ds-tooltip-floating"
        style={{ left: at?.x ?? 0, top: at?.y ?? 0, visibility: at ? undefined : 'hidden' }}
      >
        <TooltipText {...content} />
      </div>
    </Portal>
  )
}

const TooltipText = ({ text, badge, shortcut }: TooltipContent) => (
  <>
    <span className="ds-tooltip-text">{text}</span>
    {badge && <span className="ds-tooltip-badge">{badge}</span>}
    {shortcut && <span className="ds-tooltip-shortcut">{shortcut}</span>}
  </>
)

/** The box of a tooltip as an ordinary part of the page. */
export function TooltipBubble({ className, ...content }: TooltipContent & { className?: string }) {
  return (
    <div
      role="tooltip"
      data-ds="Tooltip"
      data-theme="dark"
      data-theme-forced=""
      className={cx('ds-tooltip', className)}
    >
      <TooltipText {...content} />
    </div>
  )
}
