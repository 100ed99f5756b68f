/*
 * Renders a folder path as a row of crumbs, where choosing a folder above the current one passes
 * its id to `onNavigate`. A long path is first shortened to the top folder, a placeholder and the
 * last two folders; each entry of the result then becomes a button, a menu or the crumb of the
 * current page. Nothing is stored here, so the crumbs change only when the parent passes new
 * `items`.
 */
import type { ComponentProps } from 'react'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/icons.ts'
import { MenuButton } from '../menus/MenuButton.tsx'
import type { MenuEntry } from '../menus/menu-entries.ts'
import './files.css'

export interface CrumbItem {
  id: string
  label: string
  icon?: IconName | React.ReactElement
}

export interface BreadcrumbProps extends ComponentProps<'nav'> {
  /** The path from the top folder to the current one. */
  items: readonly CrumbItem[]
  onNavigate: (id: string) => void
  /** Shown instead of the current folder's name, for example a field to rename it. */
  current?: React.ReactNode
  /** Entries of a menu for the current folder. */
  menu?: readonly MenuEntry[]
  onMenuSelect?: (id: string) => void
  /** Maximum number of folders that are shown. If the path is longer, the folders in the middle are moved to a menu. */
  maxItems?: number
  size?: 'large' | 'default'
  label?: string
}

const CrumbIcon = ({ icon }: Pick<CrumbItem, 'icon'>) =>
  typeof icon === 'string' ? <Icon name={icon} size={16} /> : (icon ?? null)

export function Breadcrumb({
  items,
  onNavigate,
  current,
  menu = [],
  onMenuSelect,
  maxItems = 4,
  size = 'large',
  label,
  className,
  ...rest
}: BreadcrumbProps) {
  const t = useT()
  // At least three folders stay visible whatever `maxItems` says, so a fold hides one folder or
  // more. A folded path has four entries however high `maxItems` is: with five folders and the
  // default of 4, folders 2 and 3 go into the menu, and 1, 4 and 5 remain.
  const folds = items.length > Math.max(3, maxItems)
  const hidden = folds ? items.slice(1, -2) : []
  const path = folds ? [...items.slice(0, 1), null, ...items.slice(-2)] : items
  const entry = (item: CrumbItem | null, last: boolean) => {
    if (!item)
      return (
        <MenuButton
          label={t('Show path')}
          entries={hidden.map((each) => ({ id: each.id, label: each.label }))}
          onSelect={onNavigate}
          className="ds-crumb"
        >
          …
        </MenuButton>
      )
    // `current` counts only for the last crumb. If it is null or empty, the label is shown.
    const content = (
      <>
        <CrumbIcon icon={item.icon} />
        <span>{(last && current) || item.label}</span>
      </>
    )
    if (!last)
      return (
        <button type="button" className="ds-crumb" onClick={() => onNavigate(item.id)}>
          {content}
        </button>
      )
    // The current folder does not navigate: it is plain text, or a menu button if `menu` has
    // entries.
    if (menu.length === 0)
      return (
        <span aria-current="page" className="ds-crumb">
          {content}
        </span>
      )
    return (
      <MenuButton
        aria-current="page"
        label={t('{label} menu', { label: item.label })}
        entries={menu}
        onSelect={(id) => onMenuSelect?.(id)}
        className="ds-crumb"
      >
        {content}
        <Icon name="16.chevron.down" />
      </MenuButton>
    )
  }
  return (
    <nav
      data-ds="Breadcrumb"
      data-size={size}
      aria-label={label ?? t('Breadcrumb')}
      className={cx('ds-breadcrumb', className)}
      {...rest}
    >
      <ol>
        {path.map((item, at) => (
          <li key={item?.id ?? 'folded'}>
            {at > 0 && <span aria-hidden>/</span>}
            {entry(item, at === path.length - 1)}
          </li>
        ))}
      </ol>
    </nav>
  )
}
