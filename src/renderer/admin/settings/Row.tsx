import type { ReactNode } from 'react'
import { tx } from '../../../shared/i18n/index.ts'
import { Button } from '../../design/index.ts'

interface RowProps {
  /** Translated, as all its texts. */
  label: string
  description?: string
  /** A list stands in lines. */
  value?: ReactNode | readonly string[]
  onChange?: () => void
  action?: string
  /** In place of the button. */
  control?: ReactNode
  disabled?: boolean
}

/** One setting: what it is, how it stands, and the way to change it. */
export function Row({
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
