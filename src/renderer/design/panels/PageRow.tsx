/*
 * Draws one row of a page list, which is a page, a divider or a field for renaming. Renaming takes
 * precedence: a page and a divider both swap their content for the same field, whose result goes
 * to `onRename`. The caller holds all state, and what it passes in `rest` comes last, so it
 * replaces the row's own attributes and handlers.
 */
import type { ComponentProps, ReactNode } from 'react'
import type { ExitReason } from '../../../shared/design/interaction.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { RenameField } from '../fields/RenameField.tsx'
import './rows.css'

export interface PageRowProps extends Omit<ComponentProps<'div'>, 'onSelect' | 'children'> {
  id: string
  name: string
  current?: boolean
  renaming?: boolean
  /** Whether this row is a divider between pages instead of a page. A divider can have a title. */
  divider?: boolean
  /**
   * Without a title, or with an empty one, the divider is only a line.
   */
  dividerTitle?: string
  hovered?: boolean
  focusable?: boolean
  drop?: 'before' | 'after'
  trailing?: ReactNode
  onSelect?: () => void
  onRename?: (name: string | null, exit: ExitReason) => void
}

export function PageRow({
  id,
  name,
  current = false,
  renaming = false,
  divider = false,
  dividerTitle,
  hovered = false,
  focusable = true,
  drop,
  trailing,
  onSelect,
  onRename,
  className,
  ...rest
}: PageRowProps) {
  const t = useT()
  return (
    <div
      role="button"
      tabIndex={focusable ? 0 : -1}
      data-ds="PageRow"
      data-id={id}
      data-hover={hovered ? '' : undefined}
      data-drop={drop}
      data-divider={divider && !renaming ? (dividerTitle ? 'titled' : '') : undefined}
      aria-current={current ? 'page' : undefined}
      className={cx('ds-page', className)}
      onClick={divider ? undefined : onSelect}
      onKeyDown={(event) => {
        // Key presses that bubble up from the rename field must pass untouched, or a space could
        // not be typed into the name.
        if (divider || renaming || (event.key !== 'Enter' && event.key !== ' ')) return
        // The space key would otherwise scroll the list.
        event.preventDefault()
        onSelect?.()
      }}
      {...rest}
    >
      {renaming ? (
        <RenameField
          value={divider ? (dividerTitle ?? '') : name}
          label={t('Page name')}
          onDone={(next, exit) => onRename?.(next, exit)}
        />
      ) : divider ? (
        <>
          {dividerTitle && <span className="ds-page-title">{dividerTitle}</span>}
          <hr aria-label={name} />
        </>
      ) : (
        <span className="ds-page-name">{name}</span>
      )}
      {trailing}
    </div>
  )
}
