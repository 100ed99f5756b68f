/*
 * Edits a gradient paint: its type, its interpolation and the position and colour of its stops.
 * The menus, buttons and stop rows send whole new paints through edit.send, while a drag on the
 * stop bar runs through begin, preview and end. Stops are identified by index, and finishing a
 * move can change their order. Both settle and the end of a drag therefore put the stops in order
 * first and then select the edited stop at its new index.
 */
import { type KeyboardEvent, type PointerEvent, useLayoutEffect, useRef, useState } from 'react'
import { type Rgba, rgbToHex } from '../../../shared/design/color.ts'
import { type ChangeInfo, STOP_DRAG_THRESHOLD } from '../../../shared/design/interaction.ts'
import type { ColorStop, HueMethod, InterpolationSpace } from '../../../shared/design/mix.ts'
import { HUE_METHODS, hasHueChannel, INTERPOLATION_SPACES } from '../../../shared/design/mix.ts'
import {
  addStop,
  duplicateStop,
  flipGradient,
  GRADIENT_TYPES,
  MIN_STOPS,
  moveStop,
  newStopPosition,
  ordered,
  type PaintType,
  previewPaintCss,
  redistributeStops,
  removeStop,
  roundStopPosition,
  setInterpolationSpace,
  snapStopPosition,
} from '../../../shared/design/paint.ts'
import { rgbaToCss } from '../../../shared/design/parse-color.ts'
import { useT } from '../../boot/locale.ts'
import { IconButton } from '../basic/Button.tsx'
import { Icon } from '../icons/Icon.tsx'
import { MenuButton } from '../menus/MenuButton.tsx'
import { Select } from '../menus/Select.tsx'
import { NumericInput } from '../numbers/NumericInput.tsx'
import { ColorInput } from './ColorInput.tsx'
import { trackPointerInArea } from './track-pointer.ts'
import type { PaintEdit } from './use-paint-edit.ts'

/**
 * A type without an entry here is shown under its own name.
 */
const TYPE_LABEL: Readonly<Record<string, string>> = {
  GRADIENT_LINEAR: 'Linear',
  GRADIENT_RADIAL: 'Radial',
  GRADIENT_ANGULAR: 'Angular',
  GRADIENT_DIAMOND: 'Diamond',
}
const SPACE_LABEL: Readonly<Record<InterpolationSpace, string>> = {
  DEFAULT: 'Default',
  SRGB_LINEAR: 'Linear light',
  OKLAB: 'OKLab',
  OKLCH: 'OKLCH',
  HSL: 'HSL',
}
const HUE_LABEL: Readonly<Record<HueMethod, string>> = {
  SHORTER: 'Shorter way',
  LONGER: 'Longer way',
  INCREASING: 'Clockwise',
  DECREASING: 'Counterclockwise',
}

type Stops = readonly ColorStop[]
/**
 * For changes made with one click or menu choice, which are final at once.
 */
const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

interface GradientBodyProps {
  edit: PaintEdit
  /**
   * Of the known gradient types, only those in this list are offered.
   */
  types: readonly PaintType[]
  onType: (type: PaintType) => void
  /** Opens the picker for the colour of the selected stop. */
  onStopColor: (anchor: DOMRect) => void
  /** Rotates the gradient by 90°. Without it, there is no button for this. */
  onRotate?: () => void
}

export function GradientEditor({ edit, types, onType, onStopColor, onRotate }: GradientBodyProps) {
  const t = useT()
  const { value } = edit
  const stops = value.stops ?? []
  const setStops = (next: Stops, info: ChangeInfo) => edit.send({ ...value, stops: next }, info)
  // Finishes a change to one stop. With stops at 0, 0.5 and 1, moving the first to 0.7 turns its
  // index from 0 into 1, and the selection follows. The new list goes along to selectStop because
  // `stops` still holds the old one during this render.
  const settle = (next: Stops, index: number, info: ChangeInfo) => {
    const placed = ordered(next, index)
    setStops(placed.stops, info)
    edit.selectStop(placed.index, placed.stops)
  }
  const deleteStop = (index: number, source: ChangeInfo['source']) => {
    // The check is needed here too, because the Delete key doesn't go through the disabled button.
    if (stops.length <= MIN_STOPS) return
    const left = removeStop(stops, index)
    setStops(left, { final: true, source })
    // Selects the stop that takes the place of the deleted one. After deleting index 2 of three
    // stops there is none, so the new last stop, index 1, is selected.
    edit.selectStop(Math.min(index, left.length - 1), left)
  }
  // The hue entries appear only for spaces with a hue channel. A paint without these settings
  // counts as DEFAULT and SHORTER.
  const settings = () => [
    { header: t('Interpolation') },
    ...INTERPOLATION_SPACES.map((space) => ({
      id: `space.${space}`,
      label: t(SPACE_LABEL[space]),
      checked: (value.interpolationColorSpace ?? 'DEFAULT') === space,
      radio: true,
    })),
    ...(hasHueChannel(value.interpolationColorSpace)
      ? [
          '-' as const,
          { header: t('Hue') },
          ...HUE_METHODS.map((method) => ({
            id: `hue.${method}`,
            label: t(HUE_LABEL[method]),
            checked: (value.interpolationHueMethod ?? 'SHORTER') === method,
            radio: true,
          })),
        ]
      : []),
    '-' as const,
    { id: 'distribute', label: t('Distribute stops') },
  ]
  const choose = (id: string) => {
    // 'space.OKLAB' splits into a kind and a choice. 'distribute' has no dot and ends up in the
    // last branch, as would any new id without a branch of its own.
    const [kind, choice] = id.split('.')
    if (kind === 'space') edit.send(setInterpolationSpace(value, choice as InterpolationSpace), PICKED_CHANGE)
    else if (kind === 'hue')
      edit.send({ ...value, interpolationHueMethod: choice as HueMethod }, PICKED_CHANGE)
    else setStops(redistributeStops(stops), PICKED_CHANGE)
  }
  // Rows take their key from edit.stopNames and not from the index, since an index passes to
  // another stop when the order changes.
  return (
    <div className="ds-gradient">
      <div className="ds-picker-row">
        <Select
          label={t('Gradient type')}
          variant="ghost"
          width={104}
          value={value.type}
          options={GRADIENT_TYPES.filter((type) => types.includes(type)).map((type) => ({
            value: type as string,
            label: t(TYPE_LABEL[type] ?? type),
          }))}
          onChange={(type) => onType(type as PaintType)}
        />
        <span className="ds-picker-end">
          <IconButton
            icon="24.flip.horizontal.small"
            label={t('Flip gradient')}
            onClick={() => edit.send(flipGradient(value), PICKED_CHANGE)}
          />
          {onRotate && <IconButton icon="24.refresh" label={t('Rotate 90°')} onClick={onRotate} />}
          <MenuButton label={t('Gradient settings')} tooltip align="end" entries={settings} onSelect={choose}>
            <Icon name="24.adjust.small" />
          </MenuButton>
        </span>
      </div>
      <GradientStopBar edit={edit} settle={settle} deleteStop={deleteStop} onStopColor={onStopColor} />
      <div className="ds-picker-row">
        <span>{t('Stops')}</span>
        <span className="ds-picker-end">
          <IconButton
            icon="24.plus.small"
            label={t('Add stop')}
            onClick={() => {
              const added = addStop(stops, newStopPosition(stops, edit.stop), value)
              // Puts the new stop in its place and selects it.
              settle(added.stops, added.index, PICKED_CHANGE)
            }}
          />
        </span>
      </div>
      {stops.map((stop, index) => (
        <div
          key={edit.stopNames[index]}
          data-selected={index === edit.stop ? '' : undefined}
          className="ds-picker-row ds-stop-row"
          onFocus={() => edit.selectStop(index)}
        >
          <NumericInput
            label={t('Position')}
            value={Math.round(stop.position * 100)}
            min={0}
            max={100}
            precision={0}
            unit="%"
            className="ds-stop-position"
            onChange={(position, info) => {
              // The field works in percent, the stop in fractions: 25 becomes 0.25. Until the
              // change is final the stops are not reordered, so `index` still means the same stop
              // while the value passes its neighbours.
              const moved = moveStop(stops, index, position / 100)
              if (info.final) settle(moved, index, info)
              else setStops(moved, info)
            }}
            onCancel={edit.revert}
          />
          <ColorInput
            label={t('Stop color')}
            color={rgbToHex(stop.color)}
            opacity={Math.round(stop.color.a * 100)}
            onColor={(hex, info, opacity) =>
              setStops(recolorStop(stops, index, hex, opacity ?? stop.color.a * 100), info)
            }
            onOpacity={(opacity, info) =>
              setStops(recolorStop(stops, index, rgbToHex(stop.color), opacity), info)
            }
            onCancel={edit.revert}
            onSwatchClick={(anchor) => {
              // The stop has to be selected first, because the picker edits the selected stop.
              edit.selectStop(index)
              onStopColor(anchor)
            }}
          />
          <IconButton
            icon="24.minus.small"
            label={t('Remove stop')}
            disabled={stops.length <= MIN_STOPS}
            onClick={() => deleteStop(index, 'pick')}
          />
        </div>
      ))}
    </div>
  )
}

/**
 * Expects `hex` in the form #rrggbb: channel(1) skips the hash and reads the first two digits, so
 * '#80…' gives 128 / 255, about 0.5. Returns a new list in which the other stops are the same
 * objects as before.
 */
function recolorStop(stops: Stops, index: number, hex: string, opacityPercent: number): ColorStop[] {
  const channel = (at: number) => Number.parseInt(hex.slice(at, at + 2), 16) / 255
  const color: Rgba = { r: channel(1), g: channel(3), b: channel(5), a: opacityPercent / 100 }
  return stops.map((stop, at) => (at === index ? { ...stop, color } : stop))
}

interface StopBarProps {
  edit: PaintEdit
  settle: (stops: Stops, index: number, info: ChangeInfo) => void
  deleteStop: (index: number, source: ChangeInfo['source']) => void
  onStopColor: (anchor: DOMRect) => void
}

/** Shows the gradient from left to right, with its stops as handles. */
function GradientStopBar({ edit, settle, deleteStop, onStopColor }: StopBarProps) {
  const t = useT()
  const bar = useRef<HTMLDivElement>(null)
  const track = useRef<HTMLDivElement>(null)
  // Where a press would add a stop, as a fraction of the bar. Null hides the marker.
  const [ghost, setGhost] = useState<number | null>(null)
  // Refs suffice for this and `focused`, since only handlers and the effect read them and a change
  // needs no new render.
  const dragging = useRef(false)
  // Whether the focus is inside the bar. Without this check, selecting a stop in the rows below
  // would pull the focus up here.
  const focused = useRef(false)
  const { value } = edit
  const stops = value.stops ?? []

  // keep the focus on the selected stop when its index changes, because the next key press is meant for it
  useLayoutEffect(() => {
    // Finds the handle by counting buttons, so the bar must contain no buttons other than the
    // stops, in the order of the list.
    if (focused.current) bar.current?.querySelectorAll('button')[edit.stop]?.focus({ preventScroll: true })
  }, [edit.stop, stops.length])

  // Not limited to the range from 0 to 1, since the pointer can be beside the bar. A bar at 100
  // with width 200 gives 0.25 for a pointer at 150.
  const fractionAt = (event: PointerEvent) => {
    const box = bar.current?.getBoundingClientRect()
    return box?.width ? (event.clientX - box.left) / box.width : 1
  }
  // Null over a handle or outside the bar, where a press must not add a stop.
  const onBar = (event: PointerEvent) => {
    const fraction = fractionAt(event)
    const own = event.target === bar.current || event.target === track.current
    return own && fraction >= 0 && fraction <= 1 ? fraction : null
  }

  /**
   * Starts dragging a stop. `base` contains the stops as they were when the drag began. Each move is applied to them,
   * so that a cancelled drag changes nothing.
   */
  const dragStop = (event: PointerEvent<HTMLElement>, base: Stops, index: number, threshold: number) => {
    if (!bar.current) return
    const start = edit.begin()
    const pressedAt = event.clientX
    // Stays null until the pointer has moved far enough, which tells a click from a drag.
    let moved: { stops: ColorStop[]; position: number } | null = null
    let alt = event.altKey
    dragging.current = true
    setGhost(null)
    // `base` is passed along because it can contain a stop that was only just added and isn't in
    // the edited paint yet.
    edit.selectStop(index, base)
    // A threshold of 0 marks a stop that was just added or copied. It has to be visible before the
    // pointer moves.
    if (threshold === 0) edit.preview({ ...start, stops: base })
    trackPointerInArea(
      event,
      bar.current,
      (fx, _fy, _dy, move) => {
        // Updated before the distance check, so that the release sees the latest state of the key
        // even if the stop hasn't moved.
        alt = move.altKey
        // Even a new stop needs one pixel of movement. Once the drag has started, coming back to
        // the starting point still counts as moving.
        if (!moved && Math.abs(move.clientX - pressedAt) < Math.max(1, threshold)) return
        const position = roundStopPosition(fx, move.shiftKey)
        moved = { stops: moveStop(base, index, position), position }
        edit.preview({ ...start, stops: moved.stops })
      },
      (cancelled) => {
        dragging.current = false
        // A press without movement keeps a new stop where it was added. For an existing stop the
        // result is null: it was only selected.
        const done = moved ?? (threshold === 0 ? { stops: base, position: base[index]?.position ?? 0 } : null)
        if (!cancelled && done) {
          // Snapping happens on release and only after a real move. Holding Alt turns it off.
          const position = alt || !moved ? done.position : snapStopPosition(done.stops, index, done.position)
          // Only now are the stops put in order. During the drag they kept the order of `base`, so
          // `index` stayed valid.
          const placed = ordered(moveStop(base, index, position), index)
          edit.preview({ ...start, stops: placed.stops })
          edit.selectStop(placed.index, placed.stops)
        }
        // Ends the edit in every case, after the last preview. A cancelled drag skips that
        // preview.
        edit.end(cancelled)
      },
    )
  }

  const pressBar = (event: PointerEvent<HTMLElement>) => {
    const fraction = event.button === 0 ? onBar(event) : null
    if (fraction === null) return
    event.preventDefault()
    // The handle of the new stop doesn't exist yet and can't take the focus. Setting this by hand
    // lets the layout effect focus it once it is rendered.
    focused.current = true
    const added = addStop(stops, roundStopPosition(fraction, event.shiftKey), value)
    dragStop(event, added.stops, added.index, 0)
  }
  const pressStop = (event: PointerEvent<HTMLElement>, index: number) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    event.currentTarget.focus({ preventScroll: true })
    // A normal press selects the stop and drags it only beyond the threshold. With Alt, a copy is
    // made at the pointer and dragged, and the original stays where it is.
    if (!event.altKey) return dragStop(event, stops, index, STOP_DRAG_THRESHOLD)
    const copy = duplicateStop(stops, index, roundStopPosition(fractionAt(event), event.shiftKey))
    dragStop(event, copy.stops, copy.index, 0)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>, index: number) => {
    // One percent per key press, or five with Shift.
    const by = { ArrowRight: 0.01, ArrowUp: 0.01, ArrowLeft: -0.01, ArrowDown: -0.01 }[event.key]
    if (event.key === 'Delete' || event.key === 'Backspace') deleteStop(index, 'type')
    else if (by) {
      const position = (stops[index]?.position ?? 0) + by * (event.shiftKey ? 5 : 1)
      // Removes floating-point noise: 0.05 + 0.01 gives 0.060000000000000005, which becomes 0.06.
      const rounded = Math.round(position * 10_000) / 10_000
      settle(moveStop(stops, index, rounded), index, { final: true, source: 'step' })
    } else return
    // Reached only for keys used here. Delete counts as used even if too few stops are left to
    // remove one.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div
      ref={bar}
      className="ds-stop-bar"
      onFocus={() => {
        focused.current = true
      }}
      onBlur={() => {
        // When the focus moves from one handle to another, the blur comes before the focus event,
        // so the value ends up true again.
        focused.current = false
      }}
      onPointerDown={pressBar}
      onPointerMove={(event) => !dragging.current && setGhost(onBar(event))}
      onPointerLeave={() => setGhost(null)}
    >
      <div
        ref={track}
        className="ds-stop-track"
        style={{ ['--gradient' as string]: previewPaintCss(value, 'bar') }}
      />
      {ghost !== null && (
        <span aria-hidden className="ds-stop ds-stop-ghost" style={{ left: `${ghost * 100}%` }} />
      )}
      {stops.map((stop, index) => (
        <button
          key={edit.stopNames[index]}
          type="button"
          aria-label={t('Stop at {position}%', { position: Math.round(stop.position * 100) })}
          aria-pressed={index === edit.stop}
          className="ds-stop"
          style={{ left: `${stop.position * 100}%`, ['--stop' as string]: rgbaToCss(stop.color) }}
          onPointerDown={(event) => pressStop(event, index)}
          onKeyDown={(event) => onKeyDown(event, index)}
          onDoubleClick={(event) => onStopColor(event.currentTarget.getBoundingClientRect())}
        />
      ))}
    </div>
  )
}
