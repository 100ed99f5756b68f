import {
  type ComponentProps,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import {
  type ChangeInfo,
  type ExitReason,
  exitReasonForKey,
  isMixed,
  type Mixed,
} from '../../../shared/design/interaction.ts'
import { toLatinKey } from '../../../shared/shortcuts/latin-key.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { FieldPrefix } from '../fields/FieldPrefix.tsx'
import '../fields/field.css'
import { formatNumber, resolveTypedNumber } from '../../../shared/design/expression.ts'
import { selectAllOnClick } from '../fields/select-all.ts'
import { memoWithStableHandlers } from '../memo-control.tsx'
import { useReturnFocus } from '../overlay/focus.tsx'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import { addDeltaToListNumbers, itemIndexesInSelection, textRangeOfItems } from './number-list.ts'
import './NumericInput.css'
import { scrubSpeedLabel, valueAfterKeyStep } from './stepping.ts'
import { useScrub } from './use-scrub.ts'

type RootProps = Omit<ComponentProps<'div'>, 'onChange' | 'prefix' | 'children'>

export interface NumericInputProps extends RootProps {
  label: string
  value: number | Mixed | null
  min?: number
  max?: number
  precision?: number
  unit?: string
  step?: number
  bigStep?: number
  /** Icon name or short text before the value. Dragging it changes the value. */
  prefix?: string
  prefixTone?: 'default' | 'primary'
  placeholder?: string
  /** Shown instead of the number when the field edits several values, such as "8, 16". */
  displayText?: string
  /** A word shown instead of the number, such as "Auto". */
  valueLabel?: string
  keywords?: readonly string[]
  disabled?: boolean
  bare?: boolean
  scrub?: boolean
  /**
   * With `previous`, the user can also change the value by dragging the element before the field, which is usually its
   * label.
   */
  scrubHandle?: 'previous'
  scrubMultiplier?: number
  wheelMultiplier?: number
  onChange?: (value: number, info: ChangeInfo) => void
  /**
   * Called instead of `onChange` when the user drags a field that shows "Mixed" or nothing. `offset` is the amount to
   * add to each item's original value.
   */
  onScrubBy?: (offset: number, info: ChangeInfo) => void
  /**
   * Called when the user types arithmetic such as "2x" into a field that shows "Mixed". `each` calculates an item's new
   * value from its old one.
   */
  onExpression?: (each: (value: number) => number, info: ChangeInfo) => void
  /**
   * Called when an arrow key is pressed in a field that shows "Mixed" or nothing. `delta` is the amount to add to each
   * item's value.
   */
  onStep?: (delta: number) => void
  /** Receives typed text before it is read as a number. Returns true if it has handled the text. */
  onText?: (raw: string) => boolean | undefined
  onKeyword?: (word: string) => void
  onClear?: () => void
  /** Called when a drag is cancelled. The owner must then revert the edit that the drag began. */
  onCancel?: () => void
  onExit?: (reason: ExitReason) => void
  onFocusChange?: (active: boolean) => void
}

export const NumericInput = memoWithStableHandlers(NumberField)

function NumberField({
  label,
  value,
  min,
  max,
  precision = 2,
  unit,
  step = 1,
  bigStep = 10,
  prefix,
  prefixTone,
  placeholder,
  displayText,
  valueLabel,
  keywords = [],
  disabled = false,
  bare = false,
  scrub = true,
  scrubHandle,
  scrubMultiplier,
  wheelMultiplier,
  onChange,
  onScrubBy,
  onExpression,
  onStep,
  onText,
  onKeyword,
  onClear,
  onCancel,
  onExit,
  onFocusChange,
  className,
  ...rest
}: NumericInputProps) {
  const t = useT()
  const returnFocus = useReturnFocus()
  const root = useRef<HTMLDivElement>(null)
  const input = useRef<HTMLInputElement>(null)
  const exit = useRef<ExitReason>('blur')
  const [draft, setDraft] = useState<string | null>(null)
  const mixed = isMixed(value)
  const current = mixed ? null : value
  const limits = { min, max, precision }
  // An empty field can show a word such as "Auto", while only the parent component knows the actual number. Report
  // changes as offsets then, as for mixed values.
  const relative = mixed || (value === null && onStep !== undefined && onScrubBy !== undefined)

  const dragged = scrub && !disabled
  const scrubbing = useScrub({
    ...limits,
    step,
    bigStep,
    base: current ?? 0,
    relative,
    scrubMultiplier,
    wheelMultiplier,
    report: (next, relative, info) => (relative ? onScrubBy?.(next, info) : onChange?.(next, info)),
    onCancel,
    onFocusChange,
    onClick: () => input.current?.focus(),
  })
  const press = (event: globalThis.PointerEvent, handle: HTMLElement) => {
    // Apply typed text first, so that the drag starts from its value.
    if (input.current) finish(input.current.value)
    scrubbing.start(event, handle)
  }
  useLabelAsScrubHandle(root, scrubHandle === 'previous' && dragged, press)
  useWheelWhileFocused(input, scrubbing.turn, dragged)

  const shown =
    displayText ?? valueLabel ?? (current === null ? '' : `${formatNumber(current, precision)}${unit ?? ''}`)
  // Select the whole text again when the value changes. Otherwise the caret would be at its end, and typed digits would
  // be appended to the value instead of replacing it.
  useLayoutEffect(() => {
    const field = input.current
    if (field && draft === null && field.ownerDocument.activeElement === field) field.select()
  }, [shown])

  const finish = (raw: string) => {
    if (draft === null) return
    try {
      enter(raw)
    } finally {
      // Clear the draft last, after the value was reported, so that the field renders together with everything that
      // shows the value.
      setDraft(null)
    }
  }
  const enter = (raw: string) => {
    const typed = raw.trim().toLowerCase()
    const keyword = typed ? keywords.find((word) => word.toLowerCase().startsWith(typed)) : undefined
    if (!keyword && onText?.(raw)) return
    if (keyword) return onKeyword?.(keyword)
    const result = resolveTypedNumber(raw, current, { ...limits, unit })
    const info: ChangeInfo = { final: true, source: 'type' }
    if (result === 'clear') onClear?.()
    else if (typeof result === 'number') onChange?.(result, info)
    else if (result) onExpression?.(result.each, info)
  }

  /** Selects text in the next frame, because the text box contains the new value only after the next render. */
  const selectLater = (range?: (text: string) => { start: number; end: number }) =>
    requestAnimationFrame(() => {
      const field = input.current
      if (!field || field.ownerDocument.activeElement !== field) return
      const { start, end } = range?.(field.value) ?? { start: 0, end: field.value.length }
      field.setSelectionRange(start, end)
    })

  const stepBy = (direction: 1 | -1, shift: boolean, field: HTMLInputElement) => {
    setDraft(null)
    const delta = direction * (shift ? bigStep : step)
    if (onText && field.value.includes(',')) {
      const targets = itemIndexesInSelection(field.value, field.selectionStart ?? 0, field.selectionEnd ?? 0)
      if (targets) {
        onText(addDeltaToListNumbers(field.value, targets, delta, limits))
        return selectLater((text) => textRangeOfItems(text, targets))
      }
    }
    if (relative) onStep?.(delta)
    else {
      const next = valueAfterKeyStep(current ?? 0, direction, { ...limits, step, bigStep, shift })
      if (next !== current) onChange?.(next, { final: true, source: 'step' })
    }
    selectLater()
  }

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // Nothing was typed, so undo is meant for the document: let the event through.
    if (draft === null && isUndoKey(event)) return selectLater()
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    const field = event.currentTarget
    if (event.key === 'ArrowDown' && event.altKey && !event.metaKey && !event.ctrlKey) {
      const menu = findFieldMenuButton(root.current)
      if (menu) {
        event.preventDefault()
        finish(field.value)
        return menu.click()
      }
    }
    if (event.key === 'ArrowUp' || event.key === 'ArrowDown') {
      event.preventDefault()
      return stepBy(event.key === 'ArrowUp' ? 1 : -1, event.shiftKey, field)
    }
    const reason = exitReasonForKey(event)
    if (!reason) return
    if (reason === 'escape' && draft !== null) {
      event.preventDefault()
      setDraft(null)
      return selectLater()
    }
    exit.current = reason
    if (reason === 'enter' || reason === 'escape') {
      event.preventDefault()
      field.blur()
      returnFocus?.()
    }
  }

  const speed = scrubSpeedLabel(scrubbing.speed)
  return (
    <div
      ref={root}
      data-ds="NumericInput"
      data-disabled={disabled ? '' : undefined}
      data-bare={bare ? '' : undefined}
      className={cx('ds-field', 'ds-number', className)}
      {...rest}
    >
      {prefix && (
        <FieldPrefix
          prefix={prefix}
          data-tone={prefixTone}
          {...tooltipProps(label)}
          data-ds-scrub-handle={dragged ? '' : undefined}
          onPointerDown={dragged ? (event) => press(event.nativeEvent, event.currentTarget) : undefined}
        />
      )}
      <input
        ref={input}
        className="ds-field-input"
        data-typed={draft === null ? undefined : ''}
        aria-label={label}
        inputMode="decimal"
        autoComplete="off"
        spellCheck={false}
        disabled={disabled}
        placeholder={mixed ? t(STRINGS.mixed) : placeholder}
        value={draft ?? shown}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={onKeyDown}
        onKeyUp={(event) => event.stopPropagation()}
        onBlur={(event) => {
          finish(event.currentTarget.value)
          const reason = exit.current
          exit.current = 'blur'
          onExit?.(reason)
        }}
        {...selectAllOnClick}
        onPointerDown={(event) => {
          // If there is no prefix to drag, or the field has `data-alt-scrub`, the user can hold Alt and drag the text
          // itself to change the value.
          const byAlt = event.altKey && (!prefix || root.current?.dataset.altScrub !== undefined)
          if (byAlt && dragged) press(event.nativeEvent, event.currentTarget)
          else selectAllOnClick.onPointerDown(event)
        }}
      />
      {speed && <output className="ds-number-speed">{speed}</output>}
    </div>
  )
}

const isUndoKey = (event: KeyboardEvent) =>
  (event.ctrlKey || event.metaKey) && ['z', 'y'].includes(toLatinKey(event))

/** Returns the button that opens the field's menu, inside the field or next to it. */
function findFieldMenuButton(root: HTMLElement | null): HTMLElement | null {
  const inside = root?.querySelector<HTMLElement>('[data-field-menu]:not(:disabled)')
  return (
    inside ??
    root?.parentElement?.querySelector<HTMLElement>(':scope > [data-field-menu]:not(:disabled)') ??
    null
  )
}

/** Lets the user change the value by dragging the field's label, which is the element before the field. */
function useLabelAsScrubHandle(
  fieldRef: RefObject<HTMLElement | null>,
  enabled: boolean,
  onDragStart: (event: PointerEvent, handle: HTMLElement) => void,
): void {
  const latest = useRef(onDragStart)
  latest.current = onDragStart
  useEffect(() => {
    // If the field is the first element of a wrapper, the label is before that wrapper.
    const before =
      fieldRef.current?.previousElementSibling ?? fieldRef.current?.parentElement?.previousElementSibling
    const label = enabled ? (before as HTMLElement | null) : null
    if (!label) return
    const onPress = (event: PointerEvent) => latest.current(event, label)
    label.setAttribute('data-ds-scrub-handle', '')
    label.addEventListener('pointerdown', onPress)
    return () => {
      label.removeAttribute('data-ds-scrub-handle')
      label.removeEventListener('pointerdown', onPress)
    }
  }, [fieldRef, enabled])
}

/**
 * Lets the mouse wheel change the value while the field has the focus and no unfinished text. Otherwise the wheel
 * scrolls the panel.
 */
function useWheelWhileFocused(
  input: RefObject<HTMLInputElement | null>,
  onWheelTurn: (event: WheelEvent) => void,
  enabled: boolean,
): void {
  const latest = useRef(onWheelTurn)
  latest.current = onWheelTurn
  useEffect(() => {
    const field = input.current
    if (!field || !enabled) return
    const onWheel = (event: WheelEvent) => {
      if (event.ctrlKey || field.ownerDocument.activeElement !== field || 'typed' in field.dataset) return
      event.preventDefault()
      latest.current(event)
    }
    // React's own wheel listeners are passive, so they couldn't stop the panel from scrolling.
    field.addEventListener('wheel', onWheel, { passive: false })
    return () => field.removeEventListener('wheel', onWheel)
  }, [input, enabled])
}
