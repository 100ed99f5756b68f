import { type ReactNode, useId } from 'react'

interface SettingsSectionProps {
  title: string
  /** Value of the `data-settings-section` attribute, by which automated tests find the section. */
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
