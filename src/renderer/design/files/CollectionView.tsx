/*
 * Moves the focus between items, draws the selection rectangle and reports both to the parent
 * through callbacks. Items are not registered: `itemsOf` reads them from the DOM at each use, so a
 * child takes part if it has `data-collection-item` and `data-id`. Keys go through `keys`, which
 * runs a command or asks `nextItemIndexForKey` for the item to focus. A press on empty space goes
 * through `press`, whose listeners stay until the pointer is released or cancelled. The only state
 * kept here is `box`, the rectangle that is drawn.
 */
import {
  type ComponentProps,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useRef,
  useState,
} from 'react'
import { capturePointer, isToggleModifier, releasePointer } from '../../../shared/design/interaction.ts'
import { toLatinKey } from '../../../shared/shortcuts/latin-key.ts'
import { cx } from '../cx.ts'
import type { Rect } from '../overlay/position.ts'
import { findIdsIntersectingRect, nextItemIndexForKey } from './collection.ts'
import './files.css'

/** How far the pointer must move to draw a selection rectangle, in pixels. With less movement, the press is a click. */
const MARQUEE_THRESHOLD = 3
/**
 * A press on one of these does not start a rectangle, so items and controls can handle it
 * themselves.
 */
const ITEMS_AND_CONTROLS = '[data-collection-item], [role="row"], [role="columnheader"], button, input'

export interface CollectionViewProps extends ComponentProps<'div'> {
  layout?: 'grid' | 'list'
  label: string
  /** The column headings above a list. */
  header?: ReactNode
  /**
   * Called after the focus has moved to the item. `shift` tells whether Shift was held.
   */
  onNavigate?: (id: string, shift: boolean) => void
  onSelectAll?: () => void
  onClearSelection?: () => void
  onDelete?: () => void
  /**
   * `ids` is the full set of items that the rectangle touches at that moment, not the change since
   * the last call, and can be empty. `final` is true for the one call that ends the drag.
   */
  onMarquee?: (ids: string[], how: { additive: boolean; final: boolean }) => void
}

/** Returns the items of a view: all elements with the attributes `data-collection-item` and `data-id`. */
const itemsOf = (view: Element) =>
  [...view.querySelectorAll<HTMLElement>('[data-collection-item][data-id]')].map((element) => ({
    element,
    id: element.dataset.id ?? '',
    rect: element.getBoundingClientRect() as Rect,
  }))

/**
 * A grid or list of items. The user can move through it with the arrow keys and select several items with a rectangle.
 * The parent component stores the selection.
 */
export function CollectionView({
  layout = 'grid',
  label,
  header,
  onNavigate,
  onSelectAll,
  onClearSelection,
  onDelete,
  onMarquee,
  onKeyDown,
  onPointerDown,
  className,
  children,
  ...rest
}: CollectionViewProps) {
  const view = useRef<HTMLDivElement>(null)
  const [box, setBox] = useState<Rect | null>(null)

  const keys = (event: KeyboardEvent<HTMLDivElement>) => {
    onKeyDown?.(event)
    const target = event.target as HTMLElement
    // The items' handlers and the parent's run first, and a key that they handled with
    // `preventDefault()` is skipped. Keys in text fields keep their meaning: Backspace there
    // deletes a character, not the selected items.
    if (event.defaultPrevented || target.closest('input, textarea, [contenteditable="true"]')) return
    const toggle = isToggleModifier(event)
    // If the parent passed no callback, the key is not consumed and keeps its browser default.
    const run = (action?: () => void) => {
      if (!action) return false
      event.preventDefault()
      action()
      return true
    }
    if (toggle && toLatinKey(event) === 'a' && run(onSelectAll)) return
    if (event.key === 'Escape' && run(onClearSelection)) return
    if ((event.key === 'Backspace' || event.key === 'Delete') && !toggle && run(onDelete)) return
    if (event.altKey || toggle) return
    const items = itemsOf(event.currentTarget)
    // This is -1 if the focus is not in an item. An arrow key then goes to the first or last item.
    const from = items.findIndex(({ element }) => element.contains(target))
    const next = nextItemIndexForKey(event.key, items, from, layout)
    const item = next === null ? undefined : items[next]
    if (!item) return
    event.preventDefault()
    item.element.focus()
    item.element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    onNavigate?.(item.id, event.shiftKey)
  }

  const press = (event: PointerEvent<HTMLDivElement>) => {
    onPointerDown?.(event)
    const element = view.current
    if (event.defaultPrevented || event.button !== 0 || !element) return
    if ((event.target as Element).closest(ITEMS_AND_CONTROLS)) return

    // relative to the scrolled content, so that the rectangle keeps its start when the user scrolls during the drag
    const inContent = (x: number, y: number) => {
      const at = element.getBoundingClientRect()
      return { x: x - at.left + element.scrollLeft, y: y - at.top + element.scrollTop }
    }
    const start = inContent(event.clientX, event.clientY)
    const at = { x: event.clientX, y: event.clientY }
    const additive = event.shiftKey || isToggleModifier(event)
    const { pointerId } = event
    let moved = false
    const report = (move: globalThis.PointerEvent, final: boolean) => {
      const end = inContent(move.clientX, move.clientY)
      const caught = {
        left: Math.min(start.x, end.x),
        top: Math.min(start.y, end.y),
        right: Math.max(start.x, end.x),
        bottom: Math.max(start.y, end.y),
      }
      // Item rectangles are relative to the window, and this offset converts them to the
      // coordinates of `start`. If the view's top is at 50 and it is scrolled by 200, the vertical
      // offset is 150, so an item at 80 gets 230.
      const offset = inContent(0, 0)
      const items = itemsOf(element).map(({ id, rect }) => ({
        id,
        rect: {
          left: rect.left + offset.x,
          right: rect.right + offset.x,
          top: rect.top + offset.y,
          bottom: rect.bottom + offset.y,
        },
      }))
      setBox(final ? null : caught)
      onMarquee?.(findIdsIntersectingRect(items, caught), { additive, final })
    }
    capturePointer(element, pointerId)
    const stop = new AbortController()
    const { signal } = stop
    element.addEventListener(
      'pointermove',
      (move) => {
        // Stays true once set, so moving back to the start does not turn the drag into a click. A
        // move by 2 and 2 pixels is a distance of about 2.8 and not enough; 2 and 3 give about
        // 3.6.
        moved ||= Math.hypot(move.clientX - at.x, move.clientY - at.y) >= MARQUEE_THRESHOLD
        if (moved) report(move, false)
      },
      { signal },
    )
    // Aborting removes all three listeners at once. A press without enough movement clears the
    // selection, unless Shift or the toggle modifier was held when it began.
    const end = (up: globalThis.PointerEvent) => {
      stop.abort()
      releasePointer(element, pointerId)
      if (moved) report(up, true)
      else if (!additive) onClearSelection?.()
    }
    element.addEventListener('pointerup', end, { signal })
    element.addEventListener('pointercancel', end, { signal })
  }
  return (
    <div
      ref={view}
      role={layout === 'grid' ? 'listbox' : 'grid'}
      data-ds="CollectionView"
      data-layout={layout}
      aria-multiselectable
      aria-label={label}
      className={cx('ds-collection', className)}
      onKeyDown={keys}
      onPointerDown={press}
      {...rest}
    >
      {layout === 'list' && header}
      {children}
      {box && (
        <div
          data-ds="Marquee"
          aria-hidden
          className="ds-marquee"
          style={{
            left: box.left,
            top: box.top,
            width: box.right - box.left,
            height: box.bottom - box.top,
          }}
        />
      )}
    </div>
  )
}
