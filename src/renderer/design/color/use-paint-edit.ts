import { useEffect, useRef, useState } from 'react'
import { type Hsv, hsvToRgb, type Rgba, rgbToHsv } from '../../../shared/design/color.ts'
import type { ChangeInfo } from '../../../shared/design/interaction.ts'
import type { ColorStop } from '../../../shared/design/mix.ts'
import { editedColor, type PickerPaint, setEditedColor } from '../../../shared/design/paint.ts'
import { EntryIds } from '../../../shared/document/moved-entries.ts'

const NONE: readonly ColorStop[] = []

export type OnPaint = (paint: PickerPaint, info: ChangeInfo) => void

/** Changes the paint that is open in the colour picker. A drag sends previews, and a single final change at its end. */
export interface PaintEdit {
  value: PickerPaint
  /** Index of the selected gradient stop, or -1 if none is selected. */
  stop: number
  /** Selects a gradient stop. `stops` is the list that `index` refers to, if it differs from the displayed one. */
  selectStop: (index: number, stops?: readonly ColorStop[]) => void
  /** Ids of the gradient stops. Each stop keeps its id when the stops are reordered. */
  stopNames: readonly number[]
  /** The colour that is being edited: the paint's own or that of the selected gradient stop. */
  color: Rgba
  /** Hue, saturation and brightness of the edited colour, which determine its position in the colour square. */
  hsv: Hsv
  send: OnPaint
  /** Undoes the previews that a drag has sent. Missing if the caller can't do this. */
  revert?: () => void
  /**
   * Changes the edited colour. Greys contain no hue, so `hsv` can be passed to keep the hue that the user has chosen.
   */
  setColor: (color: Rgba, info: ChangeInfo, hsv?: Hsv) => void
  /** Starts a drag. Returns the paint as it is at this moment. */
  begin: () => PickerPaint
  preview: (paint: PickerPaint, hsv?: Hsv) => void
  end: (cancelled: boolean) => void
}

// allows small differences, because the caller may round colours to 8 bits
const isSimilarColor = (a: { r: number; g: number; b: number }, b: { r: number; g: number; b: number }) =>
  Math.max(Math.abs(a.r - b.r), Math.abs(a.g - b.g), Math.abs(a.b - b.b)) < 0.6 / 255

/**
 * Lets the caller control which gradient stop is selected, for example to show the stops as handles on the canvas, too.
 */
export interface GradientStopSelection {
  stop?: number
  onStopChange?: (index: number) => void
}

export function usePaintEdit(
  value: PickerPaint,
  onChange: OnPaint,
  onCancel?: () => void,
  stopSelection: GradientStopSelection = {},
): PaintEdit {
  const latest = useRef({ value, onChange, onCancel })
  latest.current = { value, onChange, onCancel }
  const gesture = useRef<{ start: PickerPaint; last: PickerPaint } | null>(null)
  const [names] = useState(() => new EntryIds())
  const stopNames = names.assignIds(value.stops ?? NONE)
  const [ownStop, setOwnStop] = useState(stopNames[0])
  const stop = stopSelection.stop ?? (ownStop === undefined ? 0 : stopNames.indexOf(ownStop))
  const selectStop = (index: number, stops = latest.current.value.stops ?? NONE) => {
    setOwnStop(names.assignIds(stops)[index])
    stopSelection.onStopChange?.(index)
  }
  const [held, setHeld] = useState<Hsv | null>(null)

  const color = editedColor(value, stop)
  const hsv = held && isSimilarColor(hsvToRgb(held), color) ? held : rgbToHsv(color)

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
  // if the picker is closed during a drag, cancel the drag, so that the caller doesn't wait for its end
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
      latest.current.onChange(setEditedColor(latest.current.value, stop, next), info)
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
