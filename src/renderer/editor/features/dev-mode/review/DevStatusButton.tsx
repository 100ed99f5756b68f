import type { CSSProperties } from 'react'
import { statusAppearance } from '../../../../../shared/dev/statuses.ts'
import { Icon, MenuButton, tooltipProps, useT } from '../../../../design/index.ts'
import { selectedLayersForStatus } from '../../../commands/status-targets.ts'
import { ALL_BUT_GEOMETRY, useDocumentVersion, useEditor, useUi } from '../../../controller/hooks.ts'
import '../dev-mode.css'
import { canAnnotate } from '../state.ts'
import { designStatusOf, runStatusMenuEntry, statusMenuEntries } from './StatusMenu.tsx'

/**
 * Button in the Design tab's header that shows and changes the status of the selected designs. It is hidden if none of
 * the selected layers can have a status. People with view-only access can't change the status, and see it only if one
 * is set.
 */
export function DevStatusButton() {
  const t = useT()
  const ed = useEditor()
  useDocumentVersion(ALL_BUT_GEOMETRY)
  const marks = useUi(() => canAnnotate(ed))
  const designs = selectedLayersForStatus(ed)
  if (designs.length === 0) return null
  const [first, ...others] = new Set(designs.map((id) => designStatusOf(ed, id).workflow))
  const status = first && others.length === 0 ? statusAppearance(first, null) : null
  const text = others.length > 0 ? t('Mixed') : t(status?.label ?? 'Status')
  const face = {
    className: 'ds-icon-button dev-status-button',
    'data-set': status ? '' : undefined,
    style: status ? ({ '--status': status.color } as CSSProperties) : undefined,
  }
  if (!marks)
    return (
      (status || others.length > 0) && (
        <span {...face} {...tooltipProps(text)} data-still="" role="img" aria-label={text}>
          <Icon name="24.dev-brackets" />
          <span>{text}</span>
        </span>
      )
    )
  return (
    <MenuButton
      {...face}
      label={t('Status')}
      tooltip={text}
      align="end"
      entries={() => statusMenuEntries(ed, designs, t)}
      onSelect={(id) => runStatusMenuEntry(ed, designs, id)}
    >
      <Icon name="24.dev-brackets" />
      <span>{text}</span>
    </MenuButton>
  )
}
