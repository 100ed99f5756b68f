import { type ComponentProps, type CSSProperties, useId, useRef, useState } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { isMixed, type Mixed } from '../../../shared/design/interaction.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { FieldPrefix } from '../fields/FieldPrefix.tsx'
import '../fields/field.css'
import { Icon } from '../icons/Icon.tsx'
import { Portal } from '../overlay/portal.tsx'
import { Listbox, type SelectOption, type SelectValue, selectableOption } from './Listbox.tsx'
import './Select.css'

export interface SelectProps<Value extends SelectValue>
  extends Omit<ComponentProps<'div'>, 'onChange' | 'prefix' | 'children'> {
  label: string
  value: Value | Mixed | null
  options: readonly SelectOption<Value>[]
  onChange: (value: Value) => void
  variant?: 'filled' | 'outlined' | 'ghost'
  size?: 'default' | 'large'
  prefix?: string
  /** Width in px. `hug` makes the field as wide as its value. */
  width?: number | 'hug'
  disabled?: boolean
  placeholder?: string
  /** Shows the list permanently, as an ordinary part of the page, instead of opening it in front of the page. */
  static?: boolean
  noCheck?: boolean
  /** Opens the list below the field instead of over it. */
  below?: boolean
  menuWidth?: number
  /**
   * Called with an option's value when the option has been highlighted for `previewDelay` ms, and with null when the
   * preview ends.
   */
  onPreview?: (value: Value | null) => void
  previewDelay?: number
  openUnhighlighted?: boolean
}

export function Select<Value extends SelectValue = string>({
  label,
  value,
  options,
  onChange,
  variant = 'filled',
  size = 'default',
  prefix,
  width,
  disabled = false,
  placeholder = '',
  static: inPlace = false,
  noCheck,
  below,
  menuWidth,
  onPreview,
  previewDelay,
  openUnhighlighted,
  className,
  style,
  ...rest
}: SelectProps<Value>) {
  const t = useT()
  const trigger = useRef<HTMLButtonElement>(null)
  const listId = useId()
  const [open, setOpen] = useState(false)
  // A live preview changes `value` while the list is open. The check mark stays on the value that was set when the list
  // was opened.
  const [opened, setOpened] = useState(value)
  const shown = open && onPreview ? opened : value
  const chosen = selectableOption(options.find((one) => selectableOption(one)?.value === shown))
  const mixed = isMixed(shown)

  const toggle = () => {
    setOpened(value)
    setOpen(!open)
  }
  const close = (returnFocus = true) => {
    setOpen(false)
    if (returnFocus) trigger.current?.focus({ preventScroll: true })
  }
  const pick = (next: Value) => {
    close()
    if (next !== shown) onChange(next)
  }
  const list = (
    <Listbox
      id={listId}
      label={label}
      trigger={trigger}
      options={options}
      value={mixed ? null : shown}
      static={inPlace}
      noCheck={noCheck}
      below={below}
      width={menuWidth}
      onPreview={onPreview}
      previewDelay={previewDelay}
      openUnhighlighted={openUnhighlighted}
      onPick={pick}
      onClose={close}
    />
  )
  const sized: CSSProperties = { width: width === 'hug' ? 'fit-content' : width, ...style }
  return (
    <div
      data-ds="Select"
      data-variant={variant}
      data-size={size}
      data-open={open ? '' : undefined}
      data-disabled={disabled ? '' : undefined}
      className={cx('ds-field', 'ds-select', className)}
      style={sized}
      {...rest}
    >
      {prefix && <FieldPrefix prefix={prefix} />}
      <button
        ref={trigger}
        type="button"
        role="combobox"
        aria-label={label}
        aria-haspopup="listbox"
        aria-expanded={open || inPlace}
        aria-controls={open || inPlace ? listId : undefined}
        disabled={disabled}
        className="ds-select-trigger"
        onClick={toggle}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowDown' || open) return
          event.preventDefault()
          toggle()
        }}
      >
        <span className={cx('ds-select-value', (mixed || !chosen) && 'ds-select-placeholder')}>
          {mixed ? t(STRINGS.mixed) : (chosen?.image ?? chosen?.valueLabel ?? chosen?.label ?? placeholder)}
        </span>
        <Icon name="16.chevron.down" />
      </button>
      {inPlace && <div className="ds-select-static">{list}</div>}
      {open && !inPlace && <Portal theme="dark">{list}</Portal>}
    </div>
  )
}
