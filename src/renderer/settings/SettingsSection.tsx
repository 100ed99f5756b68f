import { type ReactNode, useId } from 'react'

interface SettingsSectionProps {
  title: string
  /** Marks it for those who look for it in the page. */
  name?: string
  children: ReactNode
}

export function SettingsSection({ title, name, children }: SettingsSectionProps) {
  const id = useId()
  return (
    <section className="settings-section" aria-labelledby={id} data-settings-section={name}>
      <h3 id={id}>{title}</h3>
      {children}
    </section>
  )
}
