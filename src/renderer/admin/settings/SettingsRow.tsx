import type { ReactNode } from 'react'
import { tx } from '../../../shared/i18n/index.ts'
import { Button } from '../../design/index.ts'

interface RowProps {
  /** Name of the setting. All texts of a row are already translated. */
  label: string
  description?: string
  /** The current value. The items of an array are shown one below the other. */
  value?: ReactNode | readonly string[]
  onChange?: () => void
  action?: string
  /** Shown instead of the "Change" button, for example a switch. */
  control?: ReactNode
  disabled?: boolean
}

/** A setting with its description and current value, and a button or other control that changes it. */
export function SettingsRow({
  label,
  description,
  value,
  onChange,
  action = tx('do', 'Change'),
  control,
  disabled,
}: RowProps) {
  return (
    <div className="admin-setting" data-disabled={disabled ? '' : undefined}>
      <div>
        <b>{label}</b>
        {description && <p>{description}</p>}
      </div>
      <div className="admin-setting-value">
        {Array.isArray(value) ? value.map((line) => <div key={line}>{line}</div>) : (value as ReactNode)}
      </div>
      {control ?? (
        <Button disabled={disabled || !onChange} aria-label={`${action}: ${label}`} onClick={onChange}>
          {action}
        </Button>
      )}
    </div>
  )
}
