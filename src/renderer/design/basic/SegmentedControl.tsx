/*
 * Draws a row of options as a radio group whose choice belongs to the caller. It keeps no state of
 * its own, so a click or key press only calls `onChange`, and the marked segment moves once a new
 * `value` comes in. Tab stops at one segment at most, and the keys handled by `moveFocusByKey`
 * move on from there and choose at the same time.
 */
import type { ComponentProps, KeyboardEvent } from 'react'
import type { Mixed } from '../../../shared/design/interaction.ts'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/icons.ts'
import { moveFocusByKey } from '../lists/roving-focus.ts'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import './SegmentedControl.css'

export interface Segment<Value extends string = string> {
  value: Value
  label?: string
  icon?: IconName
  tooltip?: string
  shortcut?: string
  disabled?: boolean
}

interface SegmentedControlProps<Value extends string> extends Omit<ComponentProps<'div'>, 'onChange'> {
  label: string
  /**
   * A mixed value or null matches no option, so no segment is marked as chosen.
   */
  value: Value | Mixed | null
  options: readonly Segment<Value>[]
  onChange: (value: Value) => void
  tone?: 'panel' | 'toolbar'
  fullWidth?: boolean
  disabled?: boolean
}

export function SegmentedControl<Value extends string>({
  label,
  value,
  options,
  onChange,
  tone = 'panel',
  fullWidth = false,
  disabled = false,
  className,
  ...rest
}: SegmentedControlProps<Value>) {
  const enabled = (index: number) => !disabled && !options[index]?.disabled
  // This is -1 if nothing is chosen.
  const chosen = options.findIndex((option) => option.value === value)
  // With nothing chosen, the first enabled option takes the tab stop, or the keyboard couldn't
  // enter the group. If option 0 is disabled, for example, that is option 1.
  const stop = chosen >= 0 ? chosen : options.findIndex((_, index) => enabled(index))
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // An index without an option gives undefined here, and `onChange` isn't called.
    const option = options[moveFocusByKey(event, '[role="radio"]', enabled, 'horizontal')]
    if (option) onChange(option.value)
  }
  return (
    <div
      data-ds="SegmentedControl"
      data-tone={tone}
      data-full={fullWidth ? '' : undefined}
      data-disabled={disabled ? '' : undefined}
      role="radiogroup"
      aria-label={label}
      className={cx('ds-segments', className)}
      onKeyDown={onKeyDown}
      {...rest}
    >
      {options.map((option, index) => {
        const iconOnly = Boolean(option.icon && !option.label)
        // An icon has no text for screen readers, so the button needs a name: its tooltip or,
        // failing that, its value.
        const name = iconOnly ? (option.tooltip ?? option.value) : undefined
        const tooltip = option.tooltip ?? name
        return (
          <button
            key={option.value}
            type="button"
            role="radio"
            aria-checked={index === chosen}
            aria-label={name}
            disabled={!enabled(index)}
            tabIndex={index === stop ? 0 : -1}
            className="ds-segment"
            // ignore clicks on the current option: choosing it again could reset settings that the user has changed
            // since
            onClick={() => index !== chosen && onChange(option.value)}
            {...tooltipProps(tooltip, tooltip && option.shortcut, tone === 'toolbar' ? 'top' : undefined)}
          >
            {option.icon && <Icon name={option.icon} />}
            {option.label}
          </button>
        )
      })}
    </div>
  )
}
