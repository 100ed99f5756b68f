/*
 * Renders a slider that is moved with the pointer or the keyboard. A pointer press starts a drag,
 * whose state is kept in a ref; each move reports a new value with `final: false`, and `end`
 * closes the drag with a final value or cancels it. Key presses report final values directly. Both
 * ways round through nearestSliderValue, and the parent must pass the value back for the slider to
 * move.
 */
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useEffect, useRef } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import {
  type ChangeInfo,
  capturePointer,
  isMixed,
  type Mixed,
  releasePointer,
} from '../../../shared/design/interaction.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import './Slider.css'

export interface SliderProps {
  label: string
  /**
   * With null or a mixed value, the slider has no thumb, and the keyboard starts from `min`.
   */
  value: number | Mixed | null
  min: number
  max: number
  step?: number
  onChange: (value: number, info: ChangeInfo) => void
  /** Called when the user cancels a drag. Without it, `onChange` receives the original value again. */
  onCancel?: () => void
  disabled?: boolean
  className?: string
  style?: CSSProperties
}

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))

/** Returns the nearest value that the slider can have: `min` plus a multiple of `step`, without rounding errors. */
export function nearestSliderValue(value: number, min: number, max: number, step = 1): number {
  const inside = clamp(value, min, max)
  // Also catches NaN. Without a usable step, the value is only limited to the range.
  if (!(step > 0)) return inside
  const [mantissa = '', exponent = '0'] = String(step).split('e')
  // Counts the decimals of the step, including steps that print with an exponent: "1e-7" would
  // give 7, which is limited to 6. With step 0.1, three steps make 0.30000000000000004, and
  // rounding to one decimal returns 0.3.
  const decimals = Math.min(6, Math.max(0, (mantissa.split('.')[1]?.length ?? 0) - Number(exponent)))
  // Steps are counted from `min`, not from 0. Rounding can pass the end, so the result is clamped
  // again: for 10 in the range 0 to 10 with step 4, three steps make 12, which becomes 10.
  const steps = Math.round((inside - min) / step)
  return Number(clamp(min + steps * step, min, max).toFixed(decimals))
}

/**
 * Returns the position as 0 to 1, such as 0.25 for 5 between 0 and 20. An empty range gives 0
 * instead of a division by zero.
 */
export const sliderFraction = (value: number, min: number, max: number): number =>
  max > min ? clamp((value - min) / (max - min), 0, 1) : 0

export function Slider({
  label,
  value,
  min,
  max,
  step = 1,
  onChange,
  onCancel,
  disabled = false,
  className,
  style,
}: SliderProps) {
  const t = useT()
  const slider = useRef<HTMLDivElement>(null)
  // Null means that no drag is active. `first` is the value before the drag, or null if there was
  // no single number, and `last` is the value reported most recently.
  const drag = useRef<{ pointerId: number; first: number | null; last: number } | null>(null)
  const number = isMixed(value) ? null : value
  // Holds the callbacks of the latest render, because `end` can also be called from the effect
  // below, which is set up only once.
  const latest = useRef({ onChange, onCancel })
  latest.current = { onChange, onCancel }

  const report = (event: PointerEvent<HTMLElement>) => {
    const track = event.currentTarget.getBoundingClientRect()
    const fraction = track.width > 0 ? (event.clientX - track.left) / track.width : 0
    // On a track 100 pixels wide with the range 0 to 200 and step 10, a pointer at 33 pixels gives
    // 66, which is rounded to 70.
    const next = nearestSliderValue(min + clamp(fraction, 0, 1) * (max - min), min, max, step)
    if (!drag.current || next === drag.current.last) return
    drag.current.last = next
    onChange(next, { final: false, source: 'drag' })
  }
  const end = (cancelled: boolean) => {
    const gesture = drag.current
    if (!gesture) return
    // Cleared before the pointer is released and the callbacks run, so that a second call finds no
    // drag and does nothing.
    drag.current = null
    if (slider.current) releasePointer(slider.current, gesture.pointerId)
    const { onChange, onCancel } = latest.current
    if (cancelled && onCancel) return onCancel()
    // A cancelled drag without onCancel restores the first value. If that was null, there is no
    // number to restore and nothing is reported.
    const value = cancelled ? gesture.first : gesture.last
    if (value !== null) onChange(value, { final: true, source: 'drag' })
  }
  // if the slider is removed during a drag, cancel the drag, so that the caller doesn't wait for its end
  const endOnRemoval = useRef(end)
  endOnRemoval.current = end
  useEffect(() => {
    const win = slider.current?.ownerDocument.defaultView
    // handle Escape before a popover that contains the slider receives it, so that it only cancels the drag
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape' || !drag.current) return
      event.preventDefault()
      event.stopImmediatePropagation()
      endOnRemoval.current(true)
    }
    win?.addEventListener('keydown', onKeyDown, { capture: true })
    return () => {
      win?.removeEventListener('keydown', onKeyDown, { capture: true })
      endOnRemoval.current(true)
    }
  }, [])

  const onKeyDown = (event: KeyboardEvent) => {
    if (disabled) return
    // Shift makes the arrow keys move ten steps at once.
    const by = step * (event.shiftKey ? 10 : 1)
    const from = number ?? min
    const wanted = {
      ArrowRight: from + by,
      ArrowUp: from + by,
      ArrowLeft: from - by,
      ArrowDown: from - by,
      Home: min,
      End: max,
    }[event.key]
    if (wanted === undefined) return
    event.preventDefault()
    event.stopPropagation()
    const next = nearestSliderValue(wanted, min, max, step)
    // If the value is mixed or null, `number` is null, so even Home reports `min` as a change.
    if (next !== number) onChange(next, { final: true, source: 'step' })
  }
  return (
    <div
      ref={slider}
      data-ds="Slider"
      data-mixed={isMixed(value) ? '' : undefined}
      role="slider"
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={number ?? undefined}
      aria-valuetext={isMixed(value) ? t(STRINGS.mixed) : undefined}
      aria-disabled={disabled || undefined}
      tabIndex={disabled ? undefined : 0}
      className={cx('ds-slider', className)}
      style={{
        ...style,
        ['--slider-fraction' as string]: number === null ? 0 : sliderFraction(number, min, max),
        // if the slider has negative values, its bar starts at 0 and not at the left end
        ['--slider-origin' as string]: number === null || min >= 0 ? 0 : sliderFraction(0, min, max),
      }}
      onPointerDown={(event) => {
        if (disabled || event.button !== 0) return
        event.preventDefault()
        event.currentTarget.focus({ preventScroll: true })
        capturePointer(event.currentTarget, event.pointerId)
        // NaN equals no number, so the press itself is reported even if it hits the current value.
        drag.current = { pointerId: event.pointerId, first: number, last: Number.NaN }
        report(event)
      }}
      onPointerMove={(event) => drag.current && report(event)}
      onPointerUp={() => end(false)}
      onPointerCancel={() => end(true)}
      onKeyDown={onKeyDown}
    >
      <span className="ds-slider-fill" />
      {number !== null && <span className="ds-slider-thumb" />}
    </div>
  )
}
