import {
  type ComponentProps,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import {
  type ChangeInfo,
  type ExitReason,
  exitKey,
  isMixed,
  type Mixed,
} from '../../../shared/design/interaction.ts'
import { STRINGS } from '../../../shared/design/strings.ts'
import { latinKey } from '../../../shared/shortcuts/latin-key.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { FieldPrefix } from '../fields/FieldPrefix.tsx'
import '../fields/field.css'
import { commitTyped, formatNumber } from '../../../shared/design/expression.ts'
import { selectAllOnClick } from '../fields/select-all.ts'
import { useReturnFocus } from '../overlay/focus.tsx'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import { steady } from '../steady.tsx'
import { listSelection, listTargets, stepList } from './list-steps.ts'
import './NumericInput.css'
import { scrubSpeedLabel, stepValue } from './stepping.ts'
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
  /** An icon's name or a short text; dragging it scrubs. */
  prefix?: string
  prefixTone?: 'default' | 'primary'
  placeholder?: string
  /** Shown in place of the number, for a list of several. */
  displayText?: string
  /** A word shown in place of the number. */
  valueLabel?: string
  keywords?: readonly string[]
  disabled?: boolean
  bare?: boolean
  scrub?: boolean
  /** `previous`: the element before the field scrubs too. */
  scrubHandle?: 'previous'
  scrubMultiplier?: number
  wheelMultiplier?: number
  onChange?: (value: number, info: ChangeInfo) => void
  /** For a mixed or empty field: an offset from each item's own value at the start. */
  onScrubBy?: (offset: number, info: ChangeInfo) => void
  /** For a mixed field: a typed rule such as "2x", for each item's own value. */
  onExpression?: (each: (value: number) => number, info: ChangeInfo) => void
  /** For a mixed or empty field. */
  onStep?: (delta: number) => void
  /** Asked first about typed text; true means it was taken. */
  onText?: (raw: string) => boolean | undefined
  onKeyword?: (word: string) => void
  onClear?: () => void
  /** A scrub was given up: revert the open edit. */
  onCancel?: () => void
  onExit?: (reason: ExitReason) => void
  onFocusChange?: (active: boolean) => void
}

export const NumericInput = steady(NumberField)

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
  // "Auto" and the like stand for a number that the owner knows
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
    // the drag goes on from what was typed
    if (input.current) finish(input.current.value)
    scrubbing.start(event, handle)
  }
  usePreviousHandle(root, scrubHandle === 'previous' && dragged, press)
  useWheel(input, scrubbing.turn, dragged)

  const shown =
    displayText ?? valueLabel ?? (current === null ? '' : `${formatNumber(current, precision)}${unit ?? ''}`)
  // a new value leaves the caret behind it, and what is typed next would be appended to a number that was all selected
  useLayoutEffect(() => {
    const field = input.current
    if (field && draft === null && field.ownerDocument.activeElement === field) field.select()
  }, [shown])

  const finish = (raw: string) => {
    if (draft === null) return
    try {
      enter(raw)
    } finally {
      // last, so that whoever follows the value hears of it first: field and owner are drawn together
      setDraft(null)
    }
  }
  const enter = (raw: string) => {
    const typed = raw.trim().toLowerCase()
    const keyword = typed ? keywords.find((word) => word.toLowerCase().startsWith(typed)) : undefined
    if (!keyword && onText?.(raw)) return
    if (keyword) return onKeyword?.(keyword)
    const result = commitTyped(raw, current, { ...limits, unit })
    const info: ChangeInfo = { final: true, source: 'type' }
    if (result === 'clear') onClear?.()
    else if (typeof result === 'number') onChange?.(result, info)
    else if (result) onExpression?.(result.each, info)
  }

  /** The new value is only in the text box after the next render. */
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
      const targets = listTargets(field.value, field.selectionStart ?? 0, field.selectionEnd ?? 0)
      if (targets) {
        onText(stepList(field.value, targets, delta, limits))
        return selectLater((text) => listSelection(text, targets))
      }
    }
    if (relative) onStep?.(delta)
    else {
      const next = stepValue(current ?? 0, direction, { ...limits, step, bigStep, shift })
      if (next !== current) onChange?.(next, { final: true, source: 'step' })
    }
    selectLater()
  }

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // with nothing typed, the last step of the document is what can be taken back
    if (draft === null && isUndoKey(event)) return selectLater()
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    const field = event.currentTarget
    if (event.key === 'ArrowDown' && event.altKey && !event.metaKey && !event.ctrlKey) {
      const menu = menuButtonOf(root.current)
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
    const reason = exitKey(event)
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
          // some fields have no prefix to drag: there the text itself scrubs while Alt is held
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
  (event.ctrlKey || event.metaKey) && ['z', 'y'].includes(latinKey(event))

/** The button that opens the field's menu: inside the field, or beside it. */
function menuButtonOf(root: HTMLElement | null): HTMLElement | null {
  const inside = root?.querySelector<HTMLElement>('[data-field-menu]:not(:disabled)')
  return (
    inside ??
    root?.parentElement?.querySelector<HTMLElement>(':scope > [data-field-menu]:not(:disabled)') ??
    null
  )
}

/** Makes the element before the field, its row's label, a handle as well. */
function usePreviousHandle(
  root: RefObject<HTMLElement | null>,
  enabled: boolean,
  start: (event: PointerEvent, handle: HTMLElement) => void,
): void {
  const latest = useRef(start)
  latest.current = start
  useEffect(() => {
    // the field may stand first in a wrapper
    const before = root.current?.previousElementSibling ?? root.current?.parentElement?.previousElementSibling
    const label = enabled ? (before as HTMLElement | null) : null
    if (!label) return
    const onPress = (event: PointerEvent) => latest.current(event, label)
    label.setAttribute('data-ds-scrub-handle', '')
    label.addEventListener('pointerdown', onPress)
    return () => {
      label.removeAttribute('data-ds-scrub-handle')
      label.removeEventListener('pointerdown', onPress)
    }
  }, [root, enabled])
}

/** The wheel changes the field that has the focus and nothing typed; a panel scrolls under all others. */
function useWheel(
  input: RefObject<HTMLInputElement | null>,
  turn: (event: WheelEvent) => void,
  enabled: boolean,
): void {
  const latest = useRef(turn)
  latest.current = turn
  useEffect(() => {
    const field = input.current
    if (!field || !enabled) return
    const onWheel = (event: WheelEvent) => {
      if (event.ctrlKey || field.ownerDocument.activeElement !== field || 'typed' in field.dataset) return
      event.preventDefault()
      latest.current(event)
    }
    // React's own wheel listeners are passive and couldn't keep the panel still
    field.addEventListener('wheel', onWheel, { passive: false })
    return () => field.removeEventListener('wheel', onWheel)
  }, [input, enabled])
}
