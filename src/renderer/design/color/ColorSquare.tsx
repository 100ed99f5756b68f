/*
 * Turns pointer positions, key presses and wheel scrolling into a new colour for one shared
 * PaintEdit. Drags and wheel runs call begin, then preview for each movement, then end, while a
 * key press calls setColor once with a finished step. The HSV value travels beside the RGB colour,
 * because greys and black have no hue of their own and the hue would be lost if it were read back
 * from RGB. The square and the sliders share startColorDrag and differ only in how they map a
 * position to a colour.
 */
import { type KeyboardEvent, type PointerEvent, type RefObject, useEffect, useRef } from 'react'
import { clamp01, type Hsv, hsvToRgb, type Rgba, rgbToHex, rgbToHsv } from '../../../shared/design/color.ts'
import type { ContrastLines, HsvPoint } from '../../../shared/design/contrast.ts'
import { arrowKeyFractionStep, SLIDER_INSET } from '../../../shared/design/interaction.ts'
import { setEditedColor } from '../../../shared/design/paint.ts'
import { rgbaToCss } from '../../../shared/design/parse-color.ts'
import { useT } from '../../boot/locale.ts'
import { trackPointerInArea } from './track-pointer.ts'
import type { PaintEdit } from './use-paint-edit.ts'

/** How far the mouse wheel must scroll to change the hue by one degree or the opacity by one percent, in pixels. */
const WHEEL_PIXELS_PER_STEP = 8
/** Time in ms without scrolling after which a change made with the mouse wheel is final. */
const WHEEL_END_MS = 200

/**
 * Wraps the hue into the range from 0 to below 360. The second modulo is needed because % keeps
 * the sign in JavaScript: hue 5 with delta -10 gives -5, then 355.
 */
const addHue = (hue: number, delta: number): number => (((hue + delta) % 360) + 360) % 360
/**
 * Subtracts, so that scrolling down lowers the opacity: 0.5 with delta 10 gives 0.4. Opacity stops
 * at 0 and 1 and doesn't wrap as the hue does.
 */
const addAlpha = (alpha: number, delta: number): number => clamp01(alpha - delta / 100)

/**
 * `fx` and `fy` are fractions of the control's area. `hsv` and `alpha` are the values from the
 * start of the drag, and a control hands back unchanged what it doesn't edit.
 */
type ColorAtPointer = (fx: number, fy: number, hsv: Hsv, alpha: number) => { hsv: Hsv; alpha: number }

/** Changes the colour while the user drags on a control. The changes are previews until the pointer is released. */
function startColorDrag(
  edit: PaintEdit,
  event: PointerEvent<HTMLElement>,
  colorAtPointer: ColorAtPointer,
  edgeInset = 0,
): void {
  if (event.button !== 0) return
  event.preventDefault()
  const control = event.currentTarget
  // Focus goes to the control so that the arrow keys work on it right after the press, and
  // preventScroll keeps it from moving under the pointer.
  control.focus({ preventScroll: true })
  const start = edit.begin()
  // These values stay fixed for the whole drag. Dragging through grey or black therefore can't
  // change the hue that the square passes on.
  const { hsv, color, stop } = edit
  trackPointerInArea(
    event,
    control,
    (fx, fy) => {
      const next = colorAtPointer(fx, fy, hsv, color.a)
      // Each preview is built from the paint at the start, not from the previous preview, so
      // nothing accumulates during the drag.
      edit.preview(setEditedColor(start, stop, { ...hsvToRgb(next.hsv), a: next.alpha }), next.hsv)
    },
    edit.end,
    edgeInset,
  )
}

/**
 * Key presses have no preview phase, so each one is a finished change.
 */
const STEP_CHANGE = { final: true, source: 'step' } as const
/**
 * Call this only once the key is known to be used here. Other keys, such as Tab, must keep their
 * normal effect and reach the handlers further up.
 */
const markHandled = (event: KeyboardEvent) => {
  event.preventDefault()
  event.stopPropagation()
}

interface SquareProps {
  edit: PaintEdit
  /**
   * Without lines, the square has no contrast shading.
   */
  lines?: ContrastLines | null
  /** A suggested colour, shown as a second marker. */
  offered?: Rgba | null
}

/** The colour square: saturation increases to the right, brightness upwards. */
export function SaturationBrightnessSquare({ edit, lines, offered }: SquareProps) {
  const t = useT()
  const { hsv, color } = edit
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Arrow keys move the marker by a fraction. Page Up and Page Down jump to full or no
    // brightness, Home and End to no or full saturation. Any other key finds no entry and is left
    // alone.
    const arrow = arrowKeyFractionStep(event)
    const next = arrow
      ? { ...hsv, s: clamp01(hsv.s + arrow.x), v: clamp01(hsv.v + arrow.y) }
      : {
          PageUp: { ...hsv, v: 1 },
          PageDown: { ...hsv, v: 0 },
          Home: { ...hsv, s: 0 },
          End: { ...hsv, s: 1 },
        }[event.key]
    if (!next) return
    markHandled(event)
    // `next` is passed along with the colour because at brightness 0 the RGB value is black,
    // whatever the hue and saturation are.
    edit.setColor({ ...hsvToRgb(next), a: color.a }, STEP_CHANGE, next)
  }
  // A slider has just one numeric value, so the saturation is reported as that number and the text
  // names both.
  const [s, v] = [Math.round(hsv.s * 100), Math.round(hsv.v * 100)]
  return (
    <div
      data-autofocus
      role="slider"
      tabIndex={0}
      aria-label={t('Color picker reticle')}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={s}
      aria-valuetext={t('Saturation {s}%, brightness {v}%', { s, v })}
      className="ds-square"
      style={{ ['--hue' as string]: rgbToHex(hsvToRgb({ h: hsv.h, s: 1, v: 1 })) }}
      onPointerDown={(event) =>
        startColorDrag(edit, event, (fx, fy, from, alpha) => ({
          hsv: { h: from.h, s: fx, v: 1 - fy },
          alpha,
        }))
      }
      onKeyDown={onKeyDown}
    >
      {lines && <LowContrastOverlay lines={lines} />}
      <Thumb hsv={hsv} color={rgbToHex(color)} />
      {offered && <Thumb hsv={rgbToHsv(offered)} color={rgbToHex(offered)} offered />}
    </div>
  )
}

/**
 * Vertical positions count from the top, so the brightness is inverted: s 0.25 and v 0.75 put the
 * marker at left 25%, top 25%.
 */
const Thumb = ({ hsv, color, offered }: { hsv: Hsv; color: string; offered?: boolean }) => (
  <span
    data-offered={offered ? '' : undefined}
    className="ds-picker-thumb"
    style={{ left: `${hsv.s * 100}%`, top: `${(1 - hsv.v) * 100}%`, background: color }}
  />
)

/**
 * Shades the colours that don't have enough contrast. They are between the two lines, on which the contrast is just
 * sufficient.
 */
function LowContrastOverlay({ lines: { lighter, darker } }: { lines: ContrastLines }) {
  const points = (line: readonly HsvPoint[]) => line.map(({ s, v }) => `${s * 100}% ${(1 - v) * 100}%`)
  // The area below the lighter line: along the line, then back through the bottom corners. If the
  // line ends before the right edge, for example at s 0.6, it has reached the top there, and the
  // top right corner is added so that the area includes everything to the right.
  const below = lighter && [
    ...points(lighter),
    ...((lighter.at(-1)?.s ?? 1) < 1 ? ['100% 0%'] : []),
    '100% 100%',
    '0% 100%',
  ]
  // The area above the darker line, closed through the top corners.
  const above = darker && [...points(darker), '100% 0%', '0% 0%']
  // A missing line gives no clip path, so that side stays unlimited.
  const clip = (polygon: readonly string[] | null) =>
    polygon && { clipPath: `polygon(${polygon.join(', ')})` }
  // The shade is clipped by `above` inside a span clipped by `below`, which leaves only the
  // overlap of both areas. The lines are drawn in a box of size 1 by 1 that stretches to the
  // square, so fractions serve directly as coordinates.
  return (
    <span aria-hidden className="ds-contrast">
      <span style={clip(below) ?? undefined}>
        <span className="ds-contrast-shade" style={clip(above) ?? undefined} />
      </span>
      <svg viewBox="0 0 1 1" preserveAspectRatio="none">
        {[lighter, darker].map(
          (line, at) =>
            line && (
              <polyline
                key={at === 0 ? 'lighter' : 'darker'}
                points={line.map(({ s, v }) => `${s},${1 - v}`).join(' ')}
                vectorEffect="non-scaling-stroke"
              />
            ),
        )}
      </svg>
    </span>
  )
}

export function HueSlider({ edit }: { edit: PaintEdit }) {
  const t = useT()
  const { hsv, color } = edit
  // 359.6 rounds to 360, which the modulo turns into 0 to stay within the maximum of 359. The
  // thumb uses the unrounded hue and so doesn't jump to the left end.
  const hue = Math.round(hsv.h) % 360
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const by = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 }[event.key]
    if (!by) return
    markHandled(event)
    // Steps start from the rounded hue and land on whole degrees: 200.4 becomes 201. With Shift,
    // 355 becomes 5.
    const next = { ...hsv, h: addHue(hue, by * (event.shiftKey ? 10 : 1)) }
    edit.setColor({ ...hsvToRgb(next), a: color.a }, STEP_CHANGE, next)
  }
  return (
    <TrackSlider
      label={t('Hue')}
      max={359}
      value={hue}
      text={`${hue}°`}
      fraction={hsv.h / 360}
      kind="hue"
      thumb={rgbToHex(hsvToRgb({ h: hsv.h, s: 1, v: 1 }))}
      onKeyDown={onKeyDown}
      onPointerDown={(event) =>
        startColorDrag(
          edit,
          event,
          (fx, _, from, alpha) => ({ hsv: { ...from, h: fx * 360 }, alpha }),
          SLIDER_INSET,
        )
      }
    />
  )
}

export function OpacitySlider({ edit }: { edit: PaintEdit }) {
  const t = useT()
  const { hsv, color } = edit
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const arrow = arrowKeyFractionStep(event)
    if (!arrow) return
    markHandled(event)
    // Both axes of the step change the same value. The RGB channels are kept as they are instead
    // of being converted from HSV.
    edit.setColor({ ...color, a: clamp01(color.a + arrow.x + arrow.y) }, STEP_CHANGE, hsv)
  }
  return (
    <TrackSlider
      label={t('Opacity')}
      max={100}
      value={Math.round(color.a * 100)}
      text={`${Math.round(color.a * 100)}%`}
      fraction={color.a}
      kind="opacity"
      thumb={rgbaToCss(color)}
      track={rgbToHex(color)}
      onKeyDown={onKeyDown}
      onPointerDown={(event) =>
        startColorDrag(edit, event, (fx, _, from) => ({ hsv: from, alpha: fx }), SLIDER_INSET)
      }
    />
  )
}

interface TrackSliderProps {
  label: string
  max: number
  /**
   * Whole units from 0 to `max`, for assistive technology. The thumb is placed by `fraction`,
   * which isn't rounded.
   */
  value: number
  text: string
  fraction: number
  kind: 'hue' | 'opacity'
  thumb: string
  track?: string
  onKeyDown: (event: KeyboardEvent<HTMLElement>) => void
  onPointerDown: (event: PointerEvent<HTMLElement>) => void
}

/**
 * The position and the track colour reach the stylesheet as custom properties. `handlers` holds
 * the two remaining props, the key and pointer handlers.
 */
const TrackSlider = ({
  label,
  max,
  value,
  text,
  fraction,
  kind,
  thumb,
  track,
  ...handlers
}: TrackSliderProps) => (
  <div
    role="slider"
    tabIndex={0}
    aria-label={label}
    aria-valuemin={0}
    aria-valuemax={max}
    aria-valuenow={value}
    aria-valuetext={text}
    data-kind={kind}
    className="ds-track"
    style={{ ['--track' as string]: track, ['--fraction' as string]: fraction }}
    {...handlers}
  >
    <span className="ds-picker-thumb" style={{ background: thumb }} />
  </div>
)

/** Lets the mouse wheel change the hue, or the opacity if Alt is held. */
export function useScrollToAdjustColor(pickerRef: RefObject<HTMLElement | null>, edit: PaintEdit): void {
  // The listener below is attached once and outlives many renders. Through this ref it reaches the
  // current edit instead of the one from the first render.
  const latest = useRef(edit)
  latest.current = edit
  useEffect(() => {
    const element = pickerRef.current
    if (!element) return
    // The state of one continuous scroll. It keeps its own exact colour, so events that arrive
    // before the next render still add up.
    let run: { hsv: Hsv; alpha: number; timer: number } | null = null
    const settle = () => {
      run = null
      latest.current.end(false)
    }
    const onWheel = (event: WheelEvent) => {
      // Scrolling with Ctrl stays with the browser, which uses it for zooming.
      if (event.ctrlKey) return
      event.preventDefault()
      // With 8 pixels per step, a deltaY of 80 gives 10: the hue rises by 10 degrees, or the
      // opacity drops by 10 percentage points.
      const delta = (event.deltaY - event.deltaX) / WHEEL_PIXELS_PER_STEP
      if (delta === 0) return
      const { hsv, color, stop } = latest.current
      if (!run) {
        latest.current.begin()
        run = { hsv, alpha: color.a, timer: 0 }
      }
      // Every event restarts the wait, so the change becomes final only after a pause. Clearing
      // timer 0 on the first event does nothing.
      clearTimeout(run.timer)
      if (event.altKey) run.alpha = addAlpha(run.alpha, delta)
      else run.hsv = { ...run.hsv, h: addHue(run.hsv.h, delta) }
      const next = { ...hsvToRgb(run.hsv), a: run.alpha }
      latest.current.preview(setEditedColor(latest.current.value, stop, next), run.hsv)
      run.timer = window.setTimeout(settle, WHEEL_END_MS)
    }
    // The listener must not be passive, otherwise preventDefault would have no effect and the page
    // would scroll too.
    element.addEventListener('wheel', onWheel, { passive: false })
    return () => {
      element.removeEventListener('wheel', onWheel)
      // If the picker goes away during a scroll, the change is ended at once, so that begin
      // doesn't stay without its end.
      if (!run) return
      clearTimeout(run.timer)
      settle()
    }
  }, [pickerRef])
}
