import type { CSSProperties } from 'react'
import { type ShownDevStatus, statusAppearance } from '../../../../../shared/dev/statuses.ts'
import { useT } from '../../../../design/index.ts'
import '../dev-mode.css'

interface StatusTagProps {
  workflow: string
  status: ShownDevStatus | null
  /** Whether to show the status without a background, with a coloured dot instead. Used in lists. */
  quiet?: boolean
  onClick?: (element: Element) => void
}

/** Shows a design's status, and whether the design has changed since it got the status. */
export function StatusTag({ workflow, status, quiet, onClick }: StatusTagProps) {
  const t = useT()
  const { label, color, changed } = statusAppearance(workflow, status)
  const style = { '--status': color } as CSSProperties
  return (
    <span className="dev-status" data-quiet={quiet ? '' : undefined} data-status={workflow} style={style}>
      {onClick ? (
        <button type="button" onClick={({ currentTarget }) => onClick(currentTarget)}>
          {t(label)}
        </button>
      ) : (
        <span>{t(label)}</span>
      )}
      {changed && <em>{t('Changed')}</em>}
    </span>
  )
}
