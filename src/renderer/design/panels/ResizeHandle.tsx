/*
 * Turns drags at a panel's edge into new sizes for that panel. The caller owns the size: it gets
 * each one through `onChange` and passes the current one back as `value`. Pressing the pointer
 * stores the gesture in `drag`, moving it reports sizes that aren't final, and releasing it,
 * cancelling or removing the handle reports the last size as final.
 */
import { type ComponentProps, useEffect, useRef } from 'react'
import { type ChangeInfo, capturePointer, releasePointer } from '../../../shared/design/interaction.ts'
import { size } from '../../../shared/design/tokens.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import './panels.css'

export interface ResizeHandleProps extends Omit<ComponentProps<'div'>, 'onChange' | 'defaultValue'> {
  /** The edge of the panel at which the handle is. */
  side: 'left' | 'right' | 'bottom'
  /** The panel's current width in px, or its height for a handle at the bottom. */
  value: number
  min?: number
  max?: number
  /** The panel's size after a double click on the handle; null if a double click does nothing. */
  defaultValue?: number | null
  onChange: (value: number, info: ChangeInfo) => void
}

export function ResizeHandle({
  side,
  value,
  min = size['panel-min'],
  max = size['panel-max'],
  defaultValue = size.panel,
  onChange,
  className,
  ...rest
}: ResizeHandleProps) {
  const t = useT()
  const handle = useRef<HTMLDivElement>(null)
  // Null while nothing is dragged. `at` and `start` stay fixed during a drag, so each size is
  // computed from its beginning and rounding errors don't add up.
  const drag = useRef<{ at: number; start: number; last: number; pointerId: number } | null>(null)
  const latest = useRef(onChange)
  latest.current = onChange
  const end = () => {
    const gesture = drag.current
    if (!gesture) return
    // Cleared before the calls below, so that a repeated call of `end` reports nothing.
    drag.current = null
    if (handle.current) releasePointer(handle.current, gesture.pointerId)
    // A press without movement also arrives here and reports the unchanged size.
    latest.current(gesture.last, { final: true, source: 'drag' })
  }
  const endOnRemoval = useRef(end)
  endOnRemoval.current = end
  // If the handle is removed during a drag, the caller still gets a final size.
  useEffect(() => () => endOnRemoval.current(), [])

  const upright = side === 'bottom'
  return (
    <div
      ref={handle}
      data-ds="ResizeHandle"
      data-side={side}
      role="slider"
      aria-label={t('Resize handle')}
      aria-orientation={upright ? 'vertical' : 'horizontal'}
      aria-valuenow={value}
      aria-valuemin={min}
      aria-valuemax={max}
      className={cx('ds-resize', className)}
      onPointerDown={(event) => {
        if (event.button !== 0) return
        event.preventDefault()
        capturePointer(event.currentTarget, event.pointerId)
        const at = upright ? event.clientY : event.clientX
        drag.current = { at, start: value, last: value, pointerId: event.pointerId }
      }}
      onPointerMove={(event) => {
        const gesture = drag.current
        if (!gesture) return
        const travel = (upright ? event.clientY : event.clientX) - gesture.at
        // At the left edge, moving left enlarges the panel: from 240, a travel of -30 gives 270,
        // but 210 at the right edge.
        const wanted = Math.round(gesture.start + (side === 'left' ? -travel : travel))
        const next = Math.min(max, Math.max(min, wanted))
        if (next === gesture.last) return
        gesture.last = next
        onChange(next, { final: false, source: 'drag' })
      }}
      onPointerUp={end}
      onPointerCancel={end}
      onDoubleClick={() => {
        if (defaultValue !== null) onChange(defaultValue, { final: true, source: 'drag' })
      }}
      {...rest}
    />
  )
}
