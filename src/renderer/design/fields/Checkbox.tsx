/*
 * Renders a checkbox and a switch, both controlled: they show the `checked` value they receive and
 * report the wanted value through onChange, without storing it. The checkbox wraps a native input
 * and can also show a mixed state, while the switch is a button with the switch role.
 */
import { isMixed, type Mixed } from '../../../shared/design/interaction.ts'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import './choices.css'

export interface CheckboxProps {
  label: string
  checked: boolean | Mixed
  /**
   * Receives true if the box was unchecked or mixed, and false only if it was checked.
   */
  onChange: (checked: boolean) => void
  disabled?: boolean
  hideLabel?: boolean
  tone?: 'brand' | 'panel'
  className?: string
}

export function Checkbox({
  label,
  checked,
  onChange,
  disabled,
  hideLabel = false,
  tone = 'brand',
  className,
}: CheckboxProps) {
  const mixed = isMixed(checked)
  return (
    <label
      data-ds="Checkbox"
      data-tone={tone}
      data-disabled={disabled ? '' : undefined}
      className={cx('ds-checkbox', className)}
    >
      <input
        type="checkbox"
        ref={(input) => {
          // HTML has no attribute for this state, so it must be set on the element. The ref
          // function is a new one on each render, so React calls it again and the state stays
          // current.
          if (input) input.indeterminate = mixed
        }}
        checked={checked === true}
        aria-checked={mixed ? 'mixed' : undefined}
        aria-label={hideLabel ? label : undefined}
        disabled={disabled}
        onChange={() => onChange(checked !== true)}
      />
      <span className="ds-checkbox-box" data-on={checked ? '' : undefined} aria-hidden>
        {mixed ? <Icon name="16.minus" /> : checked && <Icon name="16.check" />}
      </span>
      {!hideLabel && label}
    </label>
  )
}

export interface SwitchProps {
  label: string
  checked: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
  showLabel?: boolean
  /** Id of an element that describes what the switch does. */
  describedBy?: string
  size?: 'default' | 'large'
  className?: string
}

export function Switch({
  label,
  checked,
  onChange,
  disabled,
  showLabel = false,
  describedBy,
  size = 'default',
  className,
}: SwitchProps) {
  const button = (
    <button
      data-ds="Switch"
      data-size={size}
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      aria-describedby={describedBy}
      disabled={disabled}
      className={cx('ds-switch', !showLabel && className)}
      onClick={() => onChange(!checked)}
    />
  )
  // The class name goes to the outermost element, which is the button here and the row below. In
  // the row, a click on the text also activates the button.
  if (!showLabel) return button
  return (
    <label className={cx('ds-switch-row', className)}>
      {button}
      <span aria-hidden>{label}</span>
    </label>
  )
}
