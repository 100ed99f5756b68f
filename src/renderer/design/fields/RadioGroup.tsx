/*
 * Renders a group of radio buttons of which at most one is checked, according to `value`. The
 * group is a single stop for the Tab key; other keys go to moveFocusByKey, and the option at the
 * index it returns is reported through onChange. Nothing is stored here, so the parent must pass
 * the new value back.
 */
import type { KeyboardEvent } from 'react'
import type { Mixed } from '../../../shared/design/interaction.ts'
import { cx } from '../cx.ts'
import { moveFocusByKey } from '../lists/roving-focus.ts'
import './choices.css'

export interface RadioGroupProps<Value extends string> {
  label: string
  value: Value | Mixed | null
  options: readonly { value: Value; label: string; disabled?: boolean }[]
  onChange: (value: Value) => void
  orientation?: 'vertical' | 'horizontal'
  disabled?: boolean
  className?: string
}

export function RadioGroup<Value extends string>({
  label,
  value,
  options,
  onChange,
  orientation = 'vertical',
  disabled = false,
  className,
}: RadioGroupProps<Value>) {
  const enabled = (index: number) => !disabled && !options[index]?.disabled
  // Is -1 if the value is null or matches no option; then no button is checked.
  const chosen = options.findIndex((option) => option.value === value)
  // A disabled button can't receive the focus, so if the chosen option is disabled or missing, the
  // first enabled one becomes the tab stop. Without an enabled option, there is none.
  const stop = chosen >= 0 && enabled(chosen) ? chosen : options.findIndex((_, index) => enabled(index))
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const option = options[moveFocusByKey(event, '[role="radio"]', enabled)]
    // An index without an option gives undefined, so the value stays as it is.
    if (option) onChange(option.value)
  }
  return (
    <div
      data-ds="RadioGroup"
      role="radiogroup"
      aria-label={label}
      aria-orientation={orientation}
      className={cx('ds-radio-group', className)}
      onKeyDown={onKeyDown}
    >
      {options.map((option, index) => (
        <label
          key={option.value}
          data-disabled={enabled(index) ? undefined : ''}
          aria-disabled={!enabled(index) || undefined}
          className="ds-radio"
        >
          <button
            type="button"
            role="radio"
            aria-checked={index === chosen}
            disabled={!enabled(index)}
            tabIndex={index === stop ? 0 : -1}
            onClick={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  )
}
