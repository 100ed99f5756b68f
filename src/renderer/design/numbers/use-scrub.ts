import { useEffect, useRef, useState } from 'react'
import {
  type ChangeInfo,
  capturePointer,
  releasePointer,
  SCRUB_THRESHOLD,
  WHEEL_BATCH_MS,
} from '../../../shared/design/interaction.ts'
import { hapticTick } from './haptic.ts'
import { ScrubPointerLock } from './pointer-lock.ts'
import {
  type Steps,
  scrubSpeedAt,
  upwardWheelDistance,
  valueAfterScrub,
  valueAfterWheel,
} from './stepping.ts'

export interface ScrubOptions extends Steps {
  /** The value at the start of a drag, or 0 when the selected items have different values. */
  base: number
  /**
   * Whether the selected items have different values. Changes are then reported as offsets, which `min` and `max` don't
   * limit.
   */
  relative: boolean
  scrubMultiplier?: number
  wheelMultiplier?: number
  report: (value: number, relative: boolean, info: ChangeInfo) => void
  /** Called when a drag is cancelled. Without this function, the original value is reported instead. */
  onCancel?: () => void
  onFocusChange?: (active: boolean) => void
  /** Called when the handle was pressed and released without a drag. */
  onClick: () => void
}

interface Scrub {
  press: { x: number; y: number }
  /** Horizontal position of the pointer when the drag started or last changed its speed, in page pixels. */
  origin: number
  first: number
  start: number
  last: number
  moved: boolean
  rate: number
  shift: boolean
  relative: boolean
  pointerId: number
  handle: HTMLElement
  lock: ScrubPointerLock
  listening: AbortController
  finish: () => void
}
interface WheelRun {
  start: number
  last: number
  distance: number
  relative: boolean
  timer: number
  finish: () => void
}

const LIVE_CHANGE: ChangeInfo = { final: false, source: 'scrub' }
const FINAL_CHANGE: ChangeInfo = { final: true, source: 'scrub' }

const runningScrubEnds = new Set<() => void>()

/**
 * Ends all drags and wheel turns that are changing a number, and keeps the current values. Call this when the selection
 * changes, because a drag only applies to the layers on which it began.
 */
export const finishScrubs = (): void => {
  for (const finish of [...runningScrubEnds]) finish()
}

/**
 * Lets the user change a number by dragging a handle or turning the mouse wheel. Reports each new value, and finally
 * either the last value or that the drag was cancelled.
 */
export function useScrub(options: ScrubOptions) {
  const latest = useRef(options)
  latest.current = options
  const scrub = useRef<Scrub | null>(null)
  const wheel = useRef<WheelRun | null>(null)
  const [speed, setSpeed] = useState(1)

  const settings = (relative: boolean): Steps => {
    const { step, bigStep, precision, min, max } = latest.current
    return { step, bigStep, precision, ...(!relative && { min, max }) }
  }

  const end = (cancelled: boolean) => {
    const run = scrub.current
    if (!run) return
    scrub.current = null
    runningScrubEnds.delete(run.finish)
    run.listening.abort()
    const { onFocusChange, onCancel, onClick, report } = latest.current
    run.lock.end()
    run.handle.style.cursor = ''
    releasePointer(run.handle, run.pointerId)
    setSpeed(1)
    onFocusChange?.(false)
    if (!run.moved) {
      if (!cancelled) onClick()
    } else if (cancelled && onCancel) onCancel()
    else report(cancelled ? run.first : run.last, run.relative, FINAL_CHANGE)
  }
  const endWheel = () => {
    const run = wheel.current
    if (!run) return
    wheel.current = null
    runningScrubEnds.delete(run.finish)
    clearTimeout(run.timer)
    latest.current.report(run.last, run.relative, FINAL_CHANGE)
  }

  /** Starts a drag when a handle is pressed, and follows the pointer until it is released. */
  const start = (event: PointerEvent, handle: HTMLElement) => {
    if (event.button !== 0 || scrub.current) return
    event.preventDefault()
    endWheel()
    const listening = new AbortController()
    const { signal } = listening
    capturePointer(handle, event.pointerId)
    handle.addEventListener('pointermove', move, { signal })
    handle.addEventListener('pointerup', () => end(false), { signal })
    handle.addEventListener('pointercancel', () => end(true), { signal })
    // Escape cancels the drag. While the pointer is locked, the browser handles Escape itself, so this listener is only
    // needed if the lock was refused. It runs before the listeners of popovers around the field, so that Escape doesn't
    // close them.
    handle.ownerDocument.defaultView?.addEventListener(
      'keydown',
      (key) => {
        if (key.key !== 'Escape') return
        key.preventDefault()
        key.stopImmediatePropagation()
        end(true)
      },
      { signal, capture: true },
    )
    scrub.current = {
      press: { x: event.clientX, y: event.clientY },
      origin: event.clientX,
      first: 0,
      start: 0,
      last: 0,
      moved: false,
      rate: 1,
      shift: event.shiftKey,
      relative: false,
      pointerId: event.pointerId,
      handle,
      lock: new ScrubPointerLock(handle, 'ds-scrub-cursor', () => end(true)),
      listening,
      finish: () => end(false),
    }
    runningScrubEnds.add(scrub.current.finish)
  }

  const move = (event: PointerEvent) => {
    const run = scrub.current
    if (!run) return
    run.lock.handlePointerMove(event)
    const { x, y } = run.lock
    if (!run.moved) {
      if (Math.abs(x - run.press.x) < SCRUB_THRESHOLD) return
      run.moved = true
      // Text that was typed before the press has been applied by now, so `base` is up to date.
      const { base, relative } = latest.current
      Object.assign(run, { first: base, start: base, last: base, relative })
      // The handle has captured the pointer, so its cursor shows everywhere. A cursor set for the whole page would
      // restyle every element.
      run.handle.style.cursor = 'ew-resize'
      run.lock.requestLock()
      latest.current.onFocusChange?.(true)
    }
    const rate = scrubSpeedAt(y - run.press.y)
    if (rate !== run.rate || event.shiftKey !== run.shift) {
      if (rate !== run.rate) setSpeed(rate)
      // Continue from the current value, so that a change of speed doesn't make it jump.
      Object.assign(run, { rate, shift: event.shiftKey, start: run.last, origin: x })
    }
    const next = valueAfterScrub(run.start, x - run.origin, {
      ...settings(run.relative),
      shift: run.shift,
      rate: rate * (latest.current.scrubMultiplier ?? 1),
    })
    if (next === run.last) return
    run.last = next
    hapticTick()
    latest.current.report(next, run.relative, LIVE_CHANGE)
  }

  const turn = (event: WheelEvent) => {
    const { base, relative, scrubMultiplier, wheelMultiplier } = latest.current
    const run = (wheel.current ??= {
      start: base,
      last: base,
      distance: 0,
      relative,
      timer: 0,
      finish: endWheel,
    })
    runningScrubEnds.add(run.finish)
    clearTimeout(run.timer)
    run.distance += upwardWheelDistance(event, wheelMultiplier)
    const next = valueAfterWheel(run.start, run.distance, {
      ...settings(run.relative),
      shift: event.shiftKey,
      rate: scrubMultiplier,
    })
    if (next !== run.last) {
      run.last = next
      hapticTick()
      latest.current.report(next, run.relative, LIVE_CHANGE)
    }
    run.timer = window.setTimeout(endWheel, WHEEL_BATCH_MS)
  }

  // Cancel the drag if the field is removed. Otherwise the edit that the drag began would never end.
  const finish = useRef({ end, endWheel })
  finish.current = { end, endWheel }
  useEffect(
    () => () => {
      finish.current.endWheel()
      finish.current.end(true)
    },
    [],
  )

  return {
    /** Speed factor of the current drag; 1 is normal. */
    speed,
    start,
    turn,
  }
}
