import type { ComponentProps, KeyboardEvent, MouseEvent, ReactElement, ReactNode } from 'react'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import { ICONS } from '../icons/icons.ts'
import { nextIndexForKey } from '../lists/roving-focus.ts'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import './navigation.css'

interface RailProps extends ComponentProps<'nav'> {
  label?: string
  /** Whether the items show their labels, not only their icons. */
  labels?: boolean
}

/** The narrow column of buttons for the main areas of a window. Arrow keys move the focus without opening an area. */
export function Rail({ label, labels = true, className, ...rest }: RailProps) {
  const t = useT()
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const items = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-ds="RailItem"]')]
    const at = items.indexOf(event.target as HTMLElement)
    const next = at < 0 ? null : nextIndexForKey(event.key, items.length, () => true, at, 'vertical')
    if (next === null) return
    event.preventDefault()
    items[next]?.focus()
  }
  return (
    <nav
      data-ds="Rail"
      data-labels={labels ? '' : undefined}
      aria-label={label ?? t('Navigation')}
      className={cx('ds-rail', className)}
      onKeyDown={onKeyDown}
      {...rest}
    />
  )
}

export const RailSeparator = () => <hr data-ds="RailSeparator" className="ds-rail-separator" />
/** Flexible space in a rail. It moves all items after it to the rail's end. */
export const RailSpacer = () => <span data-ds="RailSpacer" className="ds-rail-spacer" />

interface RailItemProps extends ComponentProps<'button'> {
  icon: string
  label: string
  shortcut?: string
  active?: boolean
  forceHover?: boolean
  compact?: boolean
  badge?: boolean
  tooltip?: string
}

export function RailItem({
  icon,
  label,
  shortcut,
  active = false,
  forceHover = false,
  compact = false,
  badge = false,
  tooltip,
  className,
  ...rest
}: RailItemProps) {
  return (
    <button
      type="button"
      data-ds="RailItem"
      data-compact={compact ? '' : undefined}
      data-hover={forceHover ? '' : undefined}
      aria-label={label}
      aria-current={active || undefined}
      aria-expanded={compact ? undefined : active}
      className={cx('ds-rail-item', className)}
      {...tooltipProps(tooltip ?? label, shortcut, 'right')}
      {...rest}
    >
      <span className="ds-rail-tile">
        <Icon name={icon} />
        {badge && <span data-rail-badge="" className="ds-rail-badge" />}
      </span>
      {!compact && <span className="ds-rail-label">{label}</span>}
    </button>
  )
}

interface SidebarItemProps {
  /** The name of an icon, or an element. */
  icon?: string | ReactElement
  label: string
  selected?: boolean
  count?: number
  /** Nesting level, starting at 0. */
  indent?: number
  trailing?: ReactNode
  onClick?: (event: MouseEvent<HTMLElement>) => void
  onContextMenu?: (event: MouseEvent<HTMLElement>) => void
  dropTarget?: boolean
  forceHover?: boolean
}

export function SidebarItem(props: SidebarItemProps) {
  const { icon, label, selected = false, count, indent = 0, trailing } = props
  return (
    <button
      type="button"
      data-ds="SidebarItem"
      data-drop-target={props.dropTarget ? '' : undefined}
      data-hover={props.forceHover ? '' : undefined}
      aria-current={selected ? 'page' : undefined}
      className="ds-sidebar-item"
      style={{ paddingLeft: indent > 0 ? 8 + indent * 16 : undefined }}
      onClick={props.onClick}
      onContextMenu={props.onContextMenu}
    >
      {typeof icon === 'string' && ICONS.has(icon) ? <Icon name={icon} /> : icon}
      <span className="ds-sidebar-label">{label}</span>
      {count !== undefined && <span className="ds-sidebar-count">{count}</span>}
      {trailing}
    </button>
  )
}

interface SidebarHeaderProps {
  title: string
  action?: ReactNode
  open?: boolean
  onOpenChange?: (open: boolean) => void
}

export function SidebarSectionHeader({ title, action, open = true, onOpenChange }: SidebarHeaderProps) {
  return (
    <div data-ds="SidebarHeader" className="ds-sidebar-header">
      {onOpenChange ? (
        <button type="button" aria-expanded={open} onClick={() => onOpenChange(!open)}>
          <Icon name="16.chevron.down" />
          {title}
        </button>
      ) : (
        <span>{title}</span>
      )}
      {action}
    </div>
  )
}

export const SidebarDivider = () => <hr data-ds="SidebarDivider" className="ds-sidebar-divider" />
