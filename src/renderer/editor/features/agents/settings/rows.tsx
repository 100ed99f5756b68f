import type { KeyboardEvent, ReactNode } from 'react'
import { Badge, cx, Icon, type IconName } from '../../../../design/index.ts'
import './settings.css'

/** Groups and rows, from which the agent settings in the panel are built. */

interface SettingsGroupProps {
  title?: string
  action?: ReactNode
  note?: string
  children: ReactNode
}

export const SettingsGroup = ({ title, action, note, children }: SettingsGroupProps) => (
  <section className="agent-group" aria-label={title}>
    {title && (
      <header>
        <h3>{title}</h3>
        {action}
      </header>
    )}
    <div className="agent-rows">{children}</div>
    {note && <p className="agent-note">{note}</p>}
  </section>
)

interface SettingsRowProps {
  icon?: IconName
  mark?: ReactNode
  title: string
  badge?: string | undefined
  /** Whether to show a dot after the title, which means that the agent is connected. */
  on?: boolean
  about?: string | undefined
  dimmed?: boolean
  onOpen?: () => void
  chevron?: boolean
  /** Controls at the end of the row. Clicking them doesn't open the row's page. */
  children?: ReactNode
}

export function SettingsRow(props: SettingsRowProps) {
  const { icon, mark, title, badge, on, about, dimmed, onOpen, chevron = true, children } = props
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
    event.preventDefault()
    event.stopPropagation()
    onOpen?.()
  }
  return (
    <div
      className={cx('agent-row', dimmed && 'is-dimmed')}
      {...(onOpen && { role: 'button', tabIndex: 0, onClick: onOpen, onKeyDown })}
    >
      {mark ?? (icon && <Icon name={icon} />)}
      <span className="agent-row-text">
        <span>
          <strong>{title}</strong>
          {on && <i className="agent-on" />}
          {badge && <Badge>{badge}</Badge>}
        </span>
        {about && <small>{about}</small>}
      </span>
      {children && (
        <span
          className="agent-row-end"
          onClick={(event) => event.stopPropagation()}
          onKeyDown={(event) => event.stopPropagation()}
        >
          {children}
        </span>
      )}
      {onOpen && chevron && <Icon name="16.chevron.right" />}
    </div>
  )
}
