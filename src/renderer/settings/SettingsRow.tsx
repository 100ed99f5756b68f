import type { ReactNode } from 'react'

/** What it is, how it stands, and what changes it. */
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
