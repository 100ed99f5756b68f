/*
 * Lets the user edit a colour in one compact field: a swatch that can open a picker, the hex code
 * or a text in its place, and optionally the opacity. `HexInput` keeps typed text as a draft and
 * reports it when the field loses focus; Enter simply triggers that blur. Arrow keys skip the
 * draft and report a stepped colour at once. The colour itself stays with the caller, so the field
 * returns to the `color` it is given whenever there is no draft.
 */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { changeHexChannels, hexWithoutHash } from '../../../shared/design/color.ts'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { type ChangeInfo, exitReasonForKey, isMixed, type Mixed } from '../../../shared/design/interaction.ts'
import { parseTypedColor } from '../../../shared/design/parse-color.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import '../fields/field.css'
import { selectAllOnClick } from '../fields/select-all.ts'
import { NumericInput } from '../numbers/NumericInput.tsx'
import { useReturnFocus } from '../overlay/focus.tsx'
import './color.css'
import { channelsInSelection, selectionOfChannels } from './hex-channels.ts'
import { Swatch } from './Swatch.tsx'

export interface ColorInputProps {
  label: string
  /** A colour such as "#0d99ff" or, if `valueLabel` is set, any CSS background. */
  color: string | Mixed
  /** Opacity in percent. */
  opacity?: number | Mixed
  /** Called when the colour has changed. `opacity` is set only if the user has typed another opacity, too. */
  onColor?: (hex: string, info: ChangeInfo, opacity?: number) => void
  /** Called when the opacity has changed. Without it, there is no field for the opacity. */
  onOpacity?: (percent: number, info: ChangeInfo) => void
  /** Called when the user cancels a drag that was changing the opacity. */
  onCancel?: () => void
  /** Called when the user clicks the swatch. `anchor` is the rectangle next to which a colour picker can open. */
  onSwatchClick?: (anchor: DOMRect) => void
  /**
   * Accessible name of the swatch button. It has no effect if `swatch` is set, because that
   * replaces the whole button, including its click handler.
   */
  swatchLabel?: string
  /** Shown instead of the colour swatch. */
  swatch?: ReactNode
  /** Text that is shown instead of the hex code, such as the name of a gradient, an image or a variable. */
  valueLabel?: string
  disabled?: boolean
  className?: string
}

export function ColorInput({
  label,
  color,
  opacity = 100,
  onColor,
  onOpacity,
  onCancel,
  onSwatchClick,
  swatchLabel,
  swatch,
  valueLabel,
  disabled = false,
  className,
}: ColorInputProps) {
  const t = useT()
  // A click on the value text anchors the picker to the whole field, while a click on the swatch
  // anchors it to the swatch.
  const root = useRef<HTMLDivElement>(null)
  const mixed = isMixed(color)
  return (
    <div
      ref={root}
      data-ds="ColorInput"
      data-disabled={disabled ? '' : undefined}
      className={cx('ds-field', 'ds-color-input', className)}
    >
      {swatch ?? (
        <button
          type="button"
          aria-label={swatchLabel ?? t('{label}: pick colour', { label })}
          disabled={disabled}
          className="ds-color-swatch"
          onClick={(event) => onSwatchClick?.(event.currentTarget.getBoundingClientRect())}
        >
          <Swatch
            color={mixed ? '#000000' : color}
            mixed={mixed}
            opacity={isMixed(opacity) ? 100 : opacity}
            size={14}
          />
        </button>
      )}
      {valueLabel === undefined ? (
        <HexInput label={label} color={color} opacity={opacity} onColor={onColor} disabled={disabled} />
      ) : (
        <button
          type="button"
          aria-label={`${label}: ${valueLabel}`}
          disabled={disabled}
          className="ds-color-value"
          onClick={() => root.current && onSwatchClick?.(root.current.getBoundingClientRect())}
        >
          {valueLabel}
        </button>
      )}
      {onOpacity && (
        <NumericInput
          bare
          label={t('{label} opacity', { label })}
          value={opacity}
          min={0}
          max={100}
          precision={0}
          unit="%"
          disabled={disabled}
          className="ds-color-opacity"
          onChange={onOpacity}
          onCancel={onCancel}
        />
      )}
    </div>
  )
}

type HexTextProps = Pick<ColorInputProps, 'label' | 'color' | 'opacity' | 'onColor' | 'disabled'>

function HexInput({ label, color, opacity, onColor, disabled }: HexTextProps) {
  const t = useT()
  const returnFocus = useReturnFocus()
  const input = useRef<HTMLInputElement>(null)
  // A ref rather than state, because `blur()` runs `commit` immediately, before a state change
  // would be rendered.
  const cancelled = useRef(false)
  // The text being typed, or null if there is none. An empty string is a draft, too, so a cleared
  // field stays empty while the user types.
  const [pending, setPending] = useState<string | null>(null)
  // In lower case because it is compared as a string with the parsed hex codes below. A mixed
  // colour gives null, which differs from any typed colour.
  const current = isMixed(color) ? null : color.toLowerCase()
  const shown = current === null ? '' : hexWithoutHash(current).toUpperCase()

  const commit = () => {
    const text = pending
    // Dropping the draft first means that text which can't be parsed gives way to the current
    // colour.
    setPending(null)
    if (text === null || cancelled.current) {
      // Reset here, or the next blur would discard its text as well.
      cancelled.current = false
      return
    }
    const typed = parseTypedColor(text)
    if (!typed) return
    // Typing a colour with 50% opacity over one with 100% reports 50, but typing 100 again leaves
    // this undefined.
    const changed = typed.opacity !== undefined && typed.opacity !== opacity ? typed.opacity : undefined
    if (typed.hex !== current || changed !== undefined)
      onColor?.(typed.hex, { final: true, source: 'type' }, changed)
  }
  // Waits a frame so that the new value is in the field before it is selected. Without arguments
  // it selects everything.
  const selectLater = (start?: number, end?: number) =>
    requestAnimationFrame(() => {
      const field = input.current
      // Focus may have moved on within that frame.
      if (field && field.ownerDocument.activeElement === field)
        field.setSelectionRange(start ?? 0, end ?? field.value.length)
    })

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // Keeps keys typed here from also reaching key handlers further up.
    event.stopPropagation()
    // While an input method composes text, Enter and the arrow keys belong to it.
    if (event.nativeEvent.isComposing) return
    const field = event.currentTarget
    if ((event.key === 'ArrowUp' || event.key === 'ArrowDown') && current !== null) {
      event.preventDefault()
      // Steps from the text in the field, so an uncommitted draft counts as well.
      const from = parseTypedColor(field.value)
      if (!from) return
      const channels = channelsInSelection(field.value, field.selectionStart ?? 0, field.selectionEnd ?? 0)
      // Shift and the down arrow give -1 * 10 = -10.
      const step = (event.key === 'ArrowUp' ? 1 : -1) * (event.shiftKey ? 10 : 1)
      const next = changeHexChannels(from.hex, channels, step)
      // Without a draft, the later blur has nothing left to commit.
      setPending(null)
      if (next !== current) onColor?.(next, { final: true, source: 'step' })
      // Selects the same channels again, so that pressing the key repeatedly keeps changing them.
      const { start, end } = selectionOfChannels(channels)
      return selectLater(start, end)
    }
    const reason = exitReasonForKey(event)
    if (reason !== 'enter' && reason !== 'escape') return
    event.preventDefault()
    // The first Escape only drops the draft and stays in the field. Another one leaves it.
    if (reason === 'escape' && pending !== null) {
      setPending(null)
      return selectLater()
    }
    // Must be set before `blur()`, which runs `commit`.
    cancelled.current = reason === 'escape'
    field.blur()
    returnFocus?.()
  }
  return (
    <input
      ref={input}
      className="ds-field-input"
      aria-label={label}
      spellCheck={false}
      autoComplete="off"
      disabled={disabled}
      placeholder={current === null ? t(STRINGS.mixed) : undefined}
      data-typed={pending === null ? undefined : ''}
      value={pending ?? shown}
      onChange={(event) => setPending(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={commit}
      {...selectAllOnClick}
    />
  )
}
