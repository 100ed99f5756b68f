import type { ReactNode } from 'react'
import { IconButton, useT } from '../../../../design/index.ts'

interface HeaderProps {
  title: ReactNode
  back?: (() => void) | undefined
  children?: ReactNode
}

/** The title bar of the agents panel, which all its views use. */
export function PanelHeader({ title, back, children }: HeaderProps) {
  const t = useT()
  return (
    <header className="agent-header" data-back={back ? '' : undefined}>
      {back && <IconButton icon="24.arrow.left" label={t('Back')} onClick={back} />}
      {typeof title === 'string' ? <h2>{title}</h2> : title}
      {children}
    </header>
  )
}
