/*
 * Draws the options of a select field and lets the user choose one by pointer or keyboard. The
 * highlighted index links the parts: pointer moves, arrow keys and typed letters set it, Enter and
 * Space pick from it, and the preview hook reports it after a delay. Unless the list is static, it
 * is rendered hidden, measured against the field, placed, shown and then focused. The focus stays
 * on the list element, and `aria-activedescendant` names the highlighted option. Picking only
 * calls `onPick`; the parent decides whether the list is then removed.
 */
import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { PREVIEW_DELAY } from '../../../shared/design/interaction.ts'
import { Icon } from '../icons/Icon.tsx'
import { nextEnabledIndex } from '../lists/roving-focus.ts'
import { createTypeaheadBuffer, findTypeaheadMatch, isSpaceInName } from '../lists/typeahead.ts'
import { positionListBelow, positionListOverField, windowSizeOf } from '../overlay/position.ts'
import { useDismiss } from '../overlay/use-dismiss.ts'
import './Menu.css'

export type SelectValue = string | number

/**
 * Separators and headings take up an index like options do, so an index refers to the whole array.
 * Values and heading texts serve as React keys and must be unique within a list.
 */
export type SelectOption<Value extends SelectValue = string> =
  | '-'
  | { header: string }
  | {
      value: Value
      label: string
      /** Shown instead of `label` in the closed field. */
      valueLabel?: string
      /** Shown before the label, such as an agent's logo. */
      mark?: React.ReactElement
      /** Shown instead of text in the closed field. */
      image?: React.ReactElement
      hint?: string
      /**
       * Can't be highlighted by keys or pointer, nor picked. It can still be the current value and
       * so start out highlighted; Enter then does nothing.
       */
      disabled?: boolean
    }

/** Returns the option if it is one to choose, or undefined for a separator or a heading. */
export const selectableOption = <Value extends SelectValue>(option: SelectOption<Value> | undefined) =>
  typeof option === 'object' && 'value' in option ? option : undefined

interface ListboxProps<Value extends SelectValue> {
  id: string
  label: string
  /**
   * The list is placed by this element. Pressing it doesn't dismiss the list, and Tab gives it the
   * focus back.
   */
  trigger: RefObject<HTMLElement | null>
  options: readonly SelectOption<Value>[]
  /** The current value, or null when the selected items have different values. */
  value: Value | null
  /**
   * Draws the list in place: it isn't positioned, focused or dismissed from outside, and starts
   * without a highlight.
   */
  static?: boolean
  noCheck?: boolean
  below?: boolean
  width?: number
  onPreview?: (value: Value | null) => void
  previewDelay?: number
  openUnhighlighted?: boolean
  onPick: (value: Value) => void
  /**
   * Gets false when the list is dismissed from outside or left by Tab, and no argument after
   * Escape.
   */
  onClose: (returnFocus?: boolean) => void
}

/** The list of options that a select field opens. */
export function Listbox<Value extends SelectValue>({
  id,
  label,
  trigger,
  options,
  value,
  noCheck = false,
  below = false,
  width,
  openUnhighlighted = false,
  onPick,
  onClose,
  ...rest
}: ListboxProps<Value>) {
  const list = useRef<HTMLDivElement>(null)
  const lines = useId()
  const type = useRef(createTypeaheadBuffer())
  // Also false for −1 and other indexes outside the array, which callers rely on.
  const enabled = (index: number) => {
    const option = selectableOption(options[index])
    return option !== undefined && !option.disabled
  }
  // With a null `value` this is −1, because separators and headings yield undefined, which doesn't
  // equal null. No option is then checked.
  const chosen = options.findIndex((option) => selectableOption(option)?.value === value)
  const [highlighted, setHighlighted] = useState(openUnhighlighted || rest.static ? -1 : chosen)
  useOptionPreview(options, highlighted, value, rest)
  useDismiss(list, () => onClose(false), {
    enabled: !rest.static,
    escape: false,
    ignore: trigger,
    wheel: true,
    resize: true,
  })

  // Runs before the browser paints, so the list is never seen at an unplaced position.
  useLayoutEffect(() => {
    const element = list.current
    const anchor = trigger.current?.getBoundingClientRect()
    if (!element || !anchor || rest.static) return
    // Must come before the measurement below, since the minimum width can change the size of the
    // box.
    element.style.minWidth = `${Math.round(anchor.width + (below ? 0 : 16))}px`
    const box = { width: element.offsetWidth, height: element.offsetHeight }
    const item = element.querySelector<HTMLElement>('[aria-selected="true"]')
    const view = windowSizeOf(element.ownerDocument.defaultView ?? window)
    const at = below
      ? positionListBelow(anchor, box, view)
      : positionListOverField(anchor, item && item.offsetTop, item?.offsetHeight ?? 0, box, view)
    // Clearing `visibility` has to precede `focus()`, because a hidden element can't take the
    // focus. Later renders don't hide the list again, as React writes only style values that
    // changed.
    Object.assign(element.style, { left: `${at.x}px`, top: `${at.y}px`, visibility: '' })
    item?.scrollIntoView({ block: 'nearest' })
    element.focus({ preventScroll: true })
  }, [trigger, below, rest.static])

  const highlight = (index: number) => {
    // The searches return −1 when nothing fits; the present highlight then stays.
    if (index < 0) return
    setHighlighted(index)
    list.current?.querySelector(`[data-option="${index}"]`)?.scrollIntoView({ block: 'nearest' })
  }
  const pick = (index: number) => {
    const option = selectableOption(options[index])
    // Clicks get here without passing `enabled`, so disabled options are refused again.
    if (option && !option.disabled) onPick(option.value)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    const { key } = event
    // Keeps one entry per option, null for those that can't be chosen, so that a match's index is
    // valid in `options` too.
    const labels = options.map((_, index) =>
      enabled(index) ? (selectableOption(options[index])?.label ?? null) : null,
    )
    // After "iPhone", a space continues the query if an enabled label starts with "iPhone ". It
    // then falls through to the typeahead branch below instead of picking.
    const chooses = key === 'Enter' || (key === ' ' && !isSpaceInName(key, type.current.typed(), labels))
    if (key === 'ArrowDown') highlight(nextEnabledIndex(options.length, enabled, highlighted, 1))
    else if (key === 'ArrowUp') highlight(nextEnabledIndex(options.length, enabled, highlighted, -1))
    else if (key === 'Home') highlight(nextEnabledIndex(options.length, enabled, -1, 1))
    else if (key === 'End') highlight(nextEnabledIndex(options.length, enabled, -1, -1))
    else if (chooses) pick(highlighted)
    else if (key === 'Escape') onClose()
    else if (key === 'Tab') {
      // Tab moves on from the focused element, so return the focus to the field before the list is removed.
      trigger.current?.focus({ preventScroll: true })
      // Returns before `preventDefault`, so that the browser still carries out the Tab from the
      // field.
      return onClose(false)
    } else if (key.length === 1 && !event.metaKey && !event.ctrlKey && !event.altKey) {
      // Calling the buffer adds the character and returns the whole query, not just this key.
      highlight(findTypeaheadMatch(labels, type.current(key), highlighted))
    } else return
    event.preventDefault()
  }
  return (
    <div
      ref={list}
      id={id}
      data-ds="Menu"
      data-static={rest.static ? '' : undefined}
      role="listbox"
      aria-label={label}
      aria-activedescendant={highlighted >= 0 ? `${lines}-${highlighted}` : undefined}
      tabIndex={rest.static ? 0 : -1}
      className="ds-menu"
      style={{ width, visibility: rest.static ? undefined : 'hidden' }}
      onKeyDown={onKeyDown}
      onPointerMove={(event) => {
        const line = (event.target as Element).closest<HTMLElement>('[data-option]')
        const index = line ? Number(line.dataset.option) : -1
        // Sets the state directly instead of calling `highlight`, so the list doesn't scroll under
        // the pointer. Over separators and disabled options the last highlight remains.
        if (index !== highlighted && enabled(index)) setHighlighted(index)
      }}
      onClick={(event) => {
        const line = (event.target as Element).closest<HTMLElement>('[data-option]')
        if (line) pick(Number(line.dataset.option))
      }}
    >
      {options.map((option, index) =>
        option === '-' ? (
          <div key={`-${index}`} role="presentation" className="ds-menu-separator" />
        ) : 'header' in option ? (
          <div key={option.header} role="presentation" className="ds-menu-heading">
            {option.header}
          </div>
        ) : (
          <div
            key={option.value}
            id={`${lines}-${index}`}
            role="option"
            aria-selected={index === chosen}
            aria-disabled={option.disabled || undefined}
            data-option={index}
            data-highlighted={index === highlighted ? '' : undefined}
            className="ds-menu-item"
          >
            {!noCheck && (
              <span className="ds-menu-column">{index === chosen && <Icon name="16.check" />}</span>
            )}
            {option.mark}
            <span className="ds-menu-label">{option.label}</span>
            {option.hint && (
              <>
                <span className="ds-menu-space-between" />
                <span className="ds-menu-hint">{option.hint}</span>
              </>
            )}
          </div>
        ),
      )}
    </div>
  )
}

/**
 * Reports an option to `onPreview` once it has been highlighted for `previewDelay` ms. Reports null when the preview
 * ends, also if the list is removed.
 */
function useOptionPreview<Value extends SelectValue>(
  options: readonly SelectOption<Value>[],
  highlightedIndex: number,
  value: Value | null,
  { onPreview, previewDelay = PREVIEW_DELAY }: Pick<ListboxProps<Value>, 'onPreview' | 'previewDelay'>,
): void {
  // Holds the newest callback, so a new function from the parent doesn't restart the timer.
  const latest = useRef(onPreview)
  latest.current = onPreview
  // The value at opening, kept even if the parent changes `value` during a preview. Highlighting
  // that option counts as no preview.
  const [opened] = useState(value)
  const reported = useRef<Value | null>(null)
  const option = selectableOption(options[highlightedIndex])
  const wanted = option && option.value !== opened ? option.value : null

  useEffect(() => {
    const report = () => {
      // Skips repeats, including the null of the first run when nothing has been previewed.
      if (reported.current === wanted) return
      reported.current = wanted
      latest.current?.(wanted)
    }
    // Ending a preview needs no delay. If the list opened on A and B was reported, going back to A
    // reports null at once.
    if (wanted === null) return report()
    const timer = setTimeout(report, previewDelay)
    // Moving on within the delay cancels the report, so options that are only passed over aren't
    // previewed. An earlier preview lasts until the next report.
    return () => clearTimeout(timer)
  }, [wanted, previewDelay])

  useEffect(
    () => () => {
      // Runs on removal only, and also after a pick: a preview still in effect is ended with null.
      if (reported.current !== null) latest.current?.(null)
    },
    [],
  )
}
