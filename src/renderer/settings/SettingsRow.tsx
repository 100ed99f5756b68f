import type { ReactNode } from 'react'

/** A row with a label, the current value and a control that changes it. */
export function SettingsRow({
  label,
  value,
  children,
}: {
  label: string
  value: ReactNode
  children?: ReactNode
}) {
  return (
    <div className="settings-row">
      <div>
        <b>{label}</b>
        <span>{value}</span>
      </div>
      {children}
    </div>
  )
}
