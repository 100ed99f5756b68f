/*
 * Draws a message box whose tone sets its default icon and its role for screen readers. It holds
 * no state, so the parent must stop rendering it when `onDismiss` runs.
 */
import type { ComponentProps } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/icons.ts'
import { Button, IconButton } from './Button.tsx'
import './Small.css'

export interface BannerProps extends ComponentProps<'div'> {
  tone?: 'default' | 'brand' | 'success' | 'warning' | 'danger'
  /** Null shows no icon. If undefined, the icon depends on `tone`. */
  icon?: IconName | null
  action?: { label: string; onClick: () => void }
  onDismiss?: () => void
}

/** A message within a page or dialog. It stays visible, unlike a toast. */
export function Banner({
  tone = 'default',
  icon,
  action,
  onDismiss,
  className,
  children,
  ...rest
}: BannerProps) {
  const t = useT()
  const serious = tone === 'warning' || tone === 'danger'
  // Only undefined selects a default: "danger" gives "24.warning" and "success" gives "24.info".
  // Null stays null, so the check below draws no icon.
  const shown = icon === undefined ? (serious ? '24.warning' : '24.info') : icon
  // `rest` is spread last, so a caller's `role` replaces the one chosen here, while `className` is
  // combined through `cx`.
  return (
    <div
      data-ds="Banner"
      data-tone={tone}
      role={tone === 'danger' ? 'alert' : 'status'}
      className={cx('ds-banner', className)}
      {...rest}
    >
      {shown && <Icon name={shown} />}
      <div className="ds-banner-text">{children}</div>
      {action && (
        <Button variant="ghost" onClick={action.onClick}>
          {action.label}
        </Button>
      )}
      {onDismiss && (
        <IconButton icon="24.close.small" label={t(STRINGS.dismiss)} tooltip={false} onClick={onDismiss} />
      )}
    </div>
  )
}
