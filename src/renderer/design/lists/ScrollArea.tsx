import {
  type ComponentProps,
  type PointerEvent,
  type UIEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { capturePointer } from '../../../shared/design/interaction.ts'
import { cx } from '../cx.ts'
import './ScrollArea.css'
import { scrollbarThumbGeometry } from './windowing.ts'

/** How long the scrollbars stay visible after the last scroll, in ms. */
const HIDE_DELAY_MS = 1000

type Axis = 'x' | 'y'
const AXIS_PROPERTIES = {
  y: { client: 'clientHeight', scroll: 'scrollHeight', at: 'scrollTop', pointer: 'clientY' },
  x: { client: 'clientWidth', scroll: 'scrollWidth', at: 'scrollLeft', pointer: 'clientX' },
} as const

export interface ScrollAreaProps extends Omit<ComponentProps<'div'>, 'onScroll'> {
  axis?: Axis | 'both'
  onScroll?: (event: UIEvent<HTMLDivElement>) => void
  viewportRef?: (viewport: HTMLDivElement | null) => void
  forceVisible?: boolean
}

/**
 * A scrollable area with scrollbars over its content. They show only while the user scrolls, drags them or has the
 * pointer over the area.
 */
export function ScrollArea({
  axis = 'y',
  children,
  onScroll,
  viewportRef,
  forceVisible = false,
  className,
  ...rest
}: ScrollAreaProps) {
  const viewport = useRef<HTMLDivElement | null>(null)
  const thumbs = useRef<Partial<Record<Axis, HTMLDivElement | null>>>({})
  const [awake, setAwake] = useState(false)
  const [dragged, setDragged] = useState<Axis | null>(null)
  const timer = useRef(0)
  const axes: readonly Axis[] = axis === 'both' ? ['y', 'x'] : [axis]

  /**
   * Measures the scrollbar thumbs, and returns a function that moves them to the measured positions. These are separate
   * steps, because measuring after a style has changed forces the browser to lay out the page again.
   */
  const measure = useCallback(() => {
    const places = (['y', 'x'] as const).flatMap((one) => {
      const thumb = thumbs.current[one]
      return thumb ? [{ thumb, geometry: measureThumb(viewport.current, one) }] : []
    })
    // Styles the thumbs directly, so that scrolling doesn't render the component again.
    return () => {
      for (const { thumb, geometry } of places) {
        thumb.parentElement?.toggleAttribute('data-idle', !geometry)
        if (!geometry) continue
        thumb.style.setProperty('--size', `${geometry.size}px`)
        thumb.style.setProperty('--offset', `${geometry.offset}px`)
      }
    }
  }, [])
  const update = useCallback(() => measure()(), [measure])

  const soon = useRef(() => {})
  useLayoutEffect(() => {
    const element = viewport.current
    if (!element || !axis) return
    update()
    const sizes = new ResizeObserver(update)
    sizes.observe(element)
    if (element.firstElementChild) sizes.observe(element.firstElementChild)
    // Update the scrollbars right after the next layout, when measuring doesn't force another one. Observing the
    // element again makes the observer call back at that moment.
    soon.current = () => {
      sizes.unobserve(element)
      sizes.observe(element)
    }
    const content = new MutationObserver(() => soon.current())
    content.observe(element, { childList: true, subtree: true })
    return () => {
      sizes.disconnect()
      content.disconnect()
    }
  }, [axis, update])
  useEffect(() => () => clearTimeout(timer.current), [])

  const attach = useCallback(
    (element: HTMLDivElement | null) => {
      viewport.current = element
      viewportRef?.(element)
    },
    [viewportRef],
  )

  // Use one timer for a whole series of scroll events instead of restarting it with each event. If it fires too early,
  // it is set again for the remaining time.
  const lastScroll = useRef(0)
  const stayAwake = () => {
    lastScroll.current = performance.now()
    if (timer.current) return
    setAwake(true)
    const look = () => {
      const left = lastScroll.current + HIDE_DELAY_MS - performance.now()
      timer.current = left > 0 ? window.setTimeout(look, left) : 0
      if (left <= 0) setAwake(false)
    }
    timer.current = window.setTimeout(look, HIDE_DELAY_MS)
  }

  const page = (event: PointerEvent<HTMLElement>, one: Axis) => {
    const element = viewport.current
    if (event.target !== event.currentTarget || !element) return
    const track = event.currentTarget.getBoundingClientRect()
    const at = one === 'y' ? event.clientY - track.top : event.clientX - track.left
    const back = at < (measureThumb(element, one)?.offset ?? 0)
    element[AXIS_PROPERTIES[one].at] += (back ? -0.9 : 0.9) * element[AXIS_PROPERTIES[one].client]
  }
  const drag = (event: PointerEvent<HTMLElement>, one: Axis) => {
    const element = viewport.current
    if (event.button !== 0 || !element) return
    event.preventDefault()
    event.stopPropagation()
    const { client, scroll, at, pointer } = AXIS_PROPERTIES[one]
    const thumb = event.currentTarget
    const start = { pointer: event[pointer], scroll: element[at] }
    const range = element[scroll] - element[client]
    const free = element[client] - 4 - (measureThumb(element, one)?.size ?? 0)
    capturePointer(thumb, event.pointerId)
    setDragged(one)
    const stop = new AbortController()
    const { signal } = stop
    thumb.addEventListener(
      'pointermove',
      (move: globalThis.PointerEvent) => {
        element[at] = start.scroll + (free > 0 ? ((move[pointer] - start.pointer) / free) * range : 0)
      },
      { signal },
    )
    const end = () => {
      stop.abort()
      setDragged(null)
    }
    thumb.addEventListener('pointerup', end, { signal })
    thumb.addEventListener('pointercancel', end, { signal })
  }

  const shown = forceVisible || awake || dragged !== null
  return (
    <div
      data-ds="ScrollArea"
      className={cx('ds-scroll', className)}
      onPointerEnter={() => {
        soon.current()
        setAwake(true)
      }}
      onPointerLeave={() => dragged === null && setAwake(false)}
      {...rest}
    >
      <div
        ref={attach}
        data-axis={axis}
        className="ds-scroll-viewport"
        onScroll={(event) => {
          // Measure the thumbs before calling the listener, which may change the page: measuring after a change would
          // force another layout.
          const place = measure()
          onScroll?.(event)
          place()
          stayAwake()
        }}
      >
        {children}
      </div>
      {axes.map((one) => (
        <div
          key={one}
          data-scrollbar={one}
          data-visible={shown ? '' : undefined}
          className="ds-scroll-track"
          onPointerDown={(event) => page(event, one)}
        >
          <div
            ref={(thumb) => {
              thumbs.current[one] = thumb
            }}
            data-dragging={dragged === one ? '' : undefined}
            className="ds-scroll-thumb"
            onPointerDown={(event) => drag(event, one)}
          />
        </div>
      ))}
    </div>
  )
}

function measureThumb(element: HTMLElement | null, axis: Axis) {
  const { client, scroll, at } = AXIS_PROPERTIES[axis]
  return element && scrollbarThumbGeometry(element[client], element[scroll], element[at], element[client] - 4)
}
