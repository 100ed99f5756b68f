import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { isMixed, type Mixed } from '../../../shared/design/interaction.ts'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/icons.ts'
import type { Side } from '../overlay/position.ts'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import './Button.css'
import { Spinner } from './Spinner.tsx'

type NativeButton = Omit<ComponentProps<'button'>, 'children'>

export interface ButtonProps extends NativeButton {
  variant?: 'primary' | 'secondary' | 'destructive' | 'destructive-secondary' | 'ghost' | 'link' | 'tinted'
  size?: 'default' | 'large'
  icon?: IconName
  children?: ReactNode
  /** Shows a spinner and ignores clicks. The button keeps its width. */
  loading?: boolean
  fullWidth?: boolean
  tooltip?: string
  shortcut?: string
}

export function Button({
  variant = 'secondary',
  size = 'default',
  icon,
  children,
  loading = false,
  fullWidth = false,
  type = 'button',
  tooltip,
  shortcut,
  disabled,
  className,
  ...rest
}: ButtonProps) {
  const onAccent = variant === 'primary' || variant === 'destructive'
  return (
    <button
      data-ds="Button"
      data-variant={variant}
      data-size={size}
      data-full={fullWidth ? '' : undefined}
      type={type}
      disabled={disabled || loading}
      aria-busy={loading || undefined}
      className={cx('ds-button', className)}
      {...tooltipProps(tooltip, tooltip ? shortcut : undefined)}
      {...rest}
    >
      <span className="ds-button-content">
        {icon && <Icon name={icon} />}
        {children}
      </span>
      {loading && <Spinner className="ds-button-spinner" tone={onAccent ? 'onbrand' : 'default'} />}
    </button>
  )
}

/**
 * Creates a click handler that runs only once for a double click. Use it where a second click would do harm: it might
 * pay for something again, hit the button that has just replaced "Stop", or delete the next row of a list.
 */
export const ignoreDoubleClick =
  (run: () => void) =>
  ({ detail }: Pick<MouseEvent, 'detail'>): void => {
    if (detail < 2) run()
  }

export interface IconButtonProps extends NativeButton {
  icon: IconName
  /** Accessible name of the button. It is also the tooltip, unless `tooltip` is set. */
  label: string
  shortcut?: string
  size?: 'default' | 'large'
  tone?: 'default' | 'secondary'
  tooltipPlacement?: Side
  tooltip?: boolean | string
}

export function IconButton({
  icon,
  label,
  shortcut,
  size = 'default',
  tone = 'default',
  tooltipPlacement,
  tooltip = true,
  className,
  ...rest
}: IconButtonProps) {
  const text = tooltip === true ? label : tooltip || undefined
  return (
    <button
      data-ds="IconButton"
      data-size={size}
      data-tone={tone}
      type="button"
      aria-label={label}
      className={cx('ds-icon-button', className)}
      {...tooltipProps(text, text && shortcut, text ? tooltipPlacement : undefined)}
      {...rest}
    >
      <Icon name={icon} />
    </button>
  )
}

export interface ToggleIconButtonProps extends IconButtonProps {
  pressed: boolean | Mixed
  onPressedChange?: (next: boolean) => void
}

export function ToggleIconButton({ pressed, onPressedChange, onClick, ...rest }: ToggleIconButtonProps) {
  const toggle = (event: MouseEvent<HTMLButtonElement>) => {
    onClick?.(event)
    if (!event.defaultPrevented) onPressedChange?.(pressed !== true)
  }
  return (
    <IconButton
      data-ds="ToggleIconButton"
      aria-pressed={isMixed(pressed) ? 'mixed' : pressed}
      onClick={toggle}
      {...rest}
    />
  )
}
