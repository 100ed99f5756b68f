import {
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { useT } from '../../boot/locale.ts'
import { IconButton } from '../basic/Button.tsx'
import { cx } from '../cx.ts'
import { trapTabKey } from './focus.tsx'
import { startHeaderDrag } from './header-drag.ts'
import { type Align, positionBeside, type Rect, type Side, windowSizeOf } from './position.ts'
import { useDismiss } from './use-dismiss.ts'
import './Popover.css'
import { Portal, useOverlayWindow } from './portal.tsx'

export type Placement = Side | `${Side}-${Align}` | 'left-of-panel'

export interface PopoverProps {
  /** The element that the popover belongs to, or its rectangle on the screen. */
  anchor?: Element | Rect | RefObject<Element | null> | null
  /**
   * `left-of-panel` opens the popover to the left of the panel marked `data-panel="right"`, or of the popover that
   * contains the anchor.
   */
  placement?: Placement
  gap?: number
  offsetX?: number
  width?: number
  /** Shown at the top, and read by screen readers unless `label` is given. */
  title?: string
  label?: string
  /** Shown at the top instead of the title. */
  header?: ReactNode
  headerActions?: ReactNode
  /**
   * The popover is positioned as if it were at least this high, in px, so that it still fits into the window when its
   * content grows.
   */
  reserveHeight?: number
  arrow?: boolean
  /** Pressing this element doesn't close the popover. By default, this is the anchor. */
  ignore?: Element | null
  /** Renders the popover as an ordinary part of the page. */
  static?: boolean
  onClose?: () => void
  children?: ReactNode
  className?: string
}

const isRect = (value: object): value is Rect => 'left' in value && 'top' in value

function resolveAnchor(anchor: PopoverProps['anchor']): { rect: Rect | null; element: Element | null } {
  if (!anchor) return { rect: null, element: null }
  if ('current' in anchor) return resolveAnchor(anchor.current)
  if (isRect(anchor)) return { rect: anchor, element: null }
  return { rect: anchor.getBoundingClientRect(), element: anchor }
}

/**
 * A floating panel next to the element that it belongs to. It closes on a press outside, on Escape and with its close
 * button.
 */
export function Popover(props: PopoverProps) {
  if (props.static) return <PopoverFrame {...props} />
  const { element } = resolveAnchor(props.anchor)
  return (
    <Portal anchor={element}>
      <PopoverFrame {...props} ignore={props.ignore ?? element} />
    </Portal>
  )
}

/**
 * Like a popover, but it stays open while the user works elsewhere. Only its close button, or Escape while it has the
 * focus, closes it.
 */
export const FloatingPanel = (props: PopoverProps) => (
  <Portal>
    <PopoverFrame {...props} stays name="FloatingPanel" />
  </Portal>
)

interface FrameProps extends PopoverProps {
  stays?: boolean
  name?: string
}

function PopoverFrame({
  anchor,
  title,
  label,
  header,
  headerActions,
  onClose,
  children,
  ...props
}: FrameProps) {
  const t = useT()
  const win = useOverlayWindow()
  const panel = useRef<HTMLDivElement>(null)
  const dragged = useRef(false)
  useDismiss(panel, () => onClose?.(), {
    enabled: !props.static && !props.stays && onClose !== undefined,
    ignore: props.ignore,
  })

  const moveTo = (x: number, y: number) => {
    if (panel.current) Object.assign(panel.current.style, { left: `${x}px`, top: `${y}px` })
  }
  const latest = useRef({ anchor, props })
  latest.current = { anchor, props }
  useLayoutEffect(() => {
    const element = panel.current
    if (!element || latest.current.props.static) return
    let tallest = 0
    const put = () => {
      if (dragged.current) return
      const { anchor, props } = latest.current
      // Position the popover for its greatest height so far. Its header then stays under the pointer when the user
      // opens a shorter tab in it.
      if (/^(left|right)/.test(props.placement ?? '')) tallest = Math.max(tallest, element.offsetHeight)
      const at = popoverPosition(element, anchor, props, win, tallest)
      moveTo(at.x, at.y)
      element.dataset.side = at.side
      element.style.visibility = ''
    }
    put()
    // Update the position when the content grows or shrinks.
    const sizes = new ResizeObserver(put)
    sizes.observe(element)
    win.addEventListener('resize', put)
    return () => {
      sizes.disconnect()
      win.removeEventListener('resize', put)
    }
  }, [win])
  useFocusTrap(panel, win, !props.static)

  const closeByKey = (event: ReactKeyboardEvent) => {
    // In a field with unfinished text, Escape only reverts that text.
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
    if ((event.target as Element).matches('[data-typed]')) return
    event.stopPropagation()
    onClose?.()
  }

  const named = label ?? title
  return (
    <div
      ref={panel}
      onKeyDownCapture={props.stays ? closeByKey : undefined}
      role="dialog"
      aria-label={named}
      data-ds={props.name ?? 'Popover'}
      data-static={props.static ? '' : undefined}
      data-arrow={props.arrow ? '' : undefined}
      tabIndex={-1}
      className={cx('ds-popover', props.className)}
      style={{ width: props.width, visibility: props.static ? undefined : 'hidden' }}
    >
      {(title || header || headerActions) && (
        <header
          className="ds-popover-header"
          onPointerDown={(event) => {
            if (!props.static) startHeaderDrag(event, panel.current, moveTo, () => (dragged.current = true))
          }}
        >
          {header ?? <h2>{title}</h2>}
          <span className="ds-popover-actions">
            {headerActions}
            {onClose && (
              <IconButton icon="24.close.small" label={t(STRINGS.close)} tooltip={false} onClick={onClose} />
            )}
          </span>
        </header>
      )}
      {children}
    </div>
  )
}

function popoverPosition(
  popover: HTMLElement,
  anchor: PopoverProps['anchor'],
  props: PopoverProps,
  win: Window,
  minHeight: number,
) {
  const view = windowSizeOf(win)
  const box = {
    width: popover.offsetWidth,
    height: Math.max(popover.offsetHeight, props.reserveHeight ?? 0, minHeight),
  }
  const { placement = 'bottom', gap = props.arrow ? 10 : 6, offsetX = 0 } = props
  const found = resolveAnchor(anchor).rect
  if (!found) {
    const middle = {
      left: view.width / 2,
      right: view.width / 2,
      top: view.height / 3,
      bottom: view.height / 3,
    }
    return positionBeside(middle, box, view, 'bottom', 'center', 0)
  }
  if (placement === 'left-of-panel') {
    const side =
      findEnclosingPopoverRect(found, popover) ??
      win.document.querySelector('[data-panel="right"]')?.getBoundingClientRect()
    const rect = { left: side?.left ?? found.left, right: found.right, top: found.top, bottom: found.bottom }
    const at = positionBeside(rect, box, view, 'left', 'start', gap)
    return { ...at, x: at.x + offsetX }
  }
  const [side, align] = placement.split('-') as [Side, Align | undefined]
  const upright = side === 'top' || side === 'bottom'
  const at = positionBeside(found, box, view, side, align ?? (upright ? 'center' : 'start'), gap)
  return { ...at, x: at.x + offsetX }
}

/**
 * Returns the rectangle of the popover that contains the anchor, if any. It compares positions, because an anchor can
 * be a rectangle without an element.
 */
function findEnclosingPopoverRect(anchor: Rect, ownPopover: HTMLElement): Rect | undefined {
  const [x, y] = [(anchor.left + anchor.right) / 2, (anchor.top + anchor.bottom) / 2]
  return [...ownPopover.ownerDocument.querySelectorAll('.ds-popover, [data-floating]')]
    .filter((other) => other !== ownPopover)
    .map((other) => other.getBoundingClientRect())
    .findLast(({ left, top, right, bottom }) => x > left && x < right && y > top && y < bottom)
}

/**
 * Moves the focus into the panel unless it is there already, keeps Tab inside, and returns the focus when the panel
 * closes.
 */
function useFocusTrap(panel: RefObject<HTMLElement | null>, { document }: Window, enabled: boolean): void {
  // Remember the focused element while rendering. When the effect runs, a field in the panel may have taken the focus
  // already.
  const [before] = useState(() => document.activeElement as HTMLElement | null)
  useEffect(() => {
    const element = panel.current
    if (!enabled || !element) return
    if (!element.contains(document.activeElement))
      (element.querySelector<HTMLElement>('[data-autofocus]') ?? element).focus({ preventScroll: true })
    const onKeyDown = (event: KeyboardEvent) => trapTabKey(event, element)
    element.addEventListener('keydown', onKeyDown)
    return () => {
      element.removeEventListener('keydown', onKeyDown)
      const { activeElement } = document
      const lost = activeElement === document.body || element.contains(activeElement)
      if (lost && before?.isConnected) before.focus({ preventScroll: true })
    }
  }, [panel, document, before, enabled])
}
