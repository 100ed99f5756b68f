import { useEffect, useRef, useState } from 'react'
import { type Hsv, hsvToRgb, type Rgba, rgbToHsv } from '../../../shared/design/color.ts'
import type { ChangeInfo } from '../../../shared/design/interaction.ts'
import type { ColorStop } from '../../../shared/design/mix.ts'
import { type PickerPaint, targetColor, withTargetColor } from '../../../shared/design/paint.ts'
import { EntryNames } from '../../../shared/document/went-to.ts'

const NONE: readonly ColorStop[] = []

export type OnPaint = (paint: PickerPaint, info: ChangeInfo) => void

/** One paint under the picker: single changes, and gestures that preview and end once. */
export interface PaintEdit {
  value: PickerPaint
  /** The selected stop of a gradient, -1 for none. */
  stop: number
  /** `stops`: the list in which it has that place, where it isn't the one shown. */
  selectStop: (index: number, stops?: readonly ColorStop[]) => void
  /** Of all stops. */
  stopNames: readonly number[]
  /** The colour being edited, and its place on the square. */
  color: Rgba
  hsv: Hsv
  send: OnPaint
  /** Takes back live values that were sent, where the owner can. */
  revert?: () => void
  /** Writes the edited colour; `hsv` keeps a hue that the colour itself can't hold. */
  setColor: (color: Rgba, info: ChangeInfo, hsv?: Hsv) => void
  /** Starts a gesture from the current paint, which it returns. */
  begin: () => PickerPaint
  preview: (paint: PickerPaint, hsv?: Hsv) => void
  end: (cancelled: boolean) => void
}

// owners may round to bytes on the way
const sameColor = (a: { r: number; g: number; b: number }, b: { r: number; g: number; b: number }) =>
  Math.max(Math.abs(a.r - b.r), Math.abs(a.g - b.g), Math.abs(a.b - b.b)) < 0.6 / 255

/** Lets an owner share which stop is selected, as handles on a canvas do. */
export interface StopChoice {
  stop?: number
  onStopChange?: (index: number) => void
}

export function usePaintEdit(
  value: PickerPaint,
  onChange: OnPaint,
  onCancel?: () => void,
  choice: StopChoice = {},
): PaintEdit {
  const latest = useRef({ value, onChange, onCancel })
  latest.current = { value, onChange, onCancel }
  const gesture = useRef<{ start: PickerPaint; last: PickerPaint } | null>(null)
  const [names] = useState(() => new EntryNames())
  const stopNames = names.of(value.stops ?? NONE)
  const [ownStop, setOwnStop] = useState(stopNames[0])
  const stop = choice.stop ?? (ownStop === undefined ? 0 : stopNames.indexOf(ownStop))
  const selectStop = (index: number, stops = latest.current.value.stops ?? NONE) => {
    setOwnStop(names.of(stops)[index])
    choice.onStopChange?.(index)
  }
  const [held, setHeld] = useState<Hsv | null>(null)

  const color = targetColor(value, stop)
  const hsv = held && sameColor(hsvToRgb(held), color) ? held : rgbToHsv(color)

  const end = (cancelled: boolean) => {
    const run = gesture.current
    if (!run) return
    gesture.current = null
    const { onChange, onCancel } = latest.current
    if (!cancelled) return onChange(run.last, { final: true, source: 'drag' })
    setHeld(null)
    if (onCancel) onCancel()
    else onChange(run.start, { final: true, source: 'drag' })
  }
  // a picker that closes in the middle of a drag must not leave its owner's edit open
  const endOnRemoval = useRef(end)
  endOnRemoval.current = end
  useEffect(() => () => endOnRemoval.current(true), [])

  return {
    value,
    stop,
    selectStop,
    stopNames,
    color,
    hsv,
    send: (paint, info) => latest.current.onChange(paint, info),
    revert: onCancel && (() => latest.current.onCancel?.()),
    setColor(next, info, position) {
      if (position) setHeld(position)
      latest.current.onChange(withTargetColor(latest.current.value, stop, next), info)
    },
    begin() {
      end(false)
      gesture.current = { start: latest.current.value, last: latest.current.value }
      return latest.current.value
    },
    preview(paint, position) {
      if (!gesture.current) return
      if (position) setHeld(position)
      gesture.current.last = paint
      latest.current.onChange(paint, { final: false, source: 'drag' })
    },
    end,
  }
}
