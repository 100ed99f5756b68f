/*
 * Turns one menu entry into a separator, a heading or an item line, with the ARIA role and state
 * that fit it. The panel decides what is highlighted or open and which columns exist, and the line
 * only draws it. In return, `id` and `data-menu-index` let the panel name the active line and find
 * the entry under a pointer event. `MenuItemContent` fills the part between the columns and the
 * marks at the end.
 */
import { memo } from 'react'
import { useT } from '../../boot/locale.ts'
import { Avatar, initialsOf } from '../basic/Small.tsx'
import { Icon } from '../icons/Icon.tsx'
import type { MenuEntry, MenuItem } from './menu-entries.ts'

interface MenuLineProps {
  id: string
  /**
   * Position in the panel's list of entries, which counts separators and headings too.
   */
  index: number
  entry: MenuEntry
  highlighted: boolean
  /**
   * Whether this item's submenu is showing. The line then keeps its highlighted look even if
   * `highlighted` is false.
   */
  open: boolean
  /** Whether the menu has a column for check marks. */
  checks: boolean
  /** Whether the menu has a column for icons. */
  icons: boolean
}

/** One line of a menu. `MenuPanel` handles the pointer and keyboard events of all lines. */
export const MenuLine = memo(function MenuLine({
  id,
  index,
  entry,
  highlighted,
  open,
  checks,
  icons,
}: MenuLineProps) {
  // Separators are strings, so they must be handled before the `in` check, which throws on a
  // string.
  if (entry === '-') return <div role="separator" className="ds-menu-separator" />
  if (!('id' in entry))
    return (
      <div role="presentation" className="ds-menu-heading">
        {entry.header}
      </div>
    )
  const { checked, tint } = entry
  // `checked: false` still makes a check item, since only undefined means that it can't be
  // checked. `radio` has no effect without `checked`.
  const role = checked === undefined ? 'menuitem' : entry.radio ? 'menuitemradio' : 'menuitemcheckbox'
  // A column is drawn even if this item has nothing for it, so that labels line up with those of
  // other lines. An avatar takes precedence over an icon.
  return (
    <div
      id={id}
      role={role}
      aria-checked={checked}
      aria-disabled={entry.disabled || undefined}
      aria-haspopup={entry.items ? 'menu' : undefined}
      aria-expanded={entry.items ? open : undefined}
      aria-label={entry.profile ? `${entry.label}, ${entry.profile.email}` : undefined}
      data-menu-index={index}
      data-highlighted={highlighted || open ? '' : undefined}
      data-profile={entry.profile ? '' : undefined}
      data-tint={tint}
      style={tint ? { ['--ds-tint' as string]: tint } : undefined}
      className="ds-menu-item"
    >
      {checks && (
        <span className="ds-menu-column">{checked && !entry.checkEnd && <Icon name="16.check" />}</span>
      )}
      {icons && (
        <span className="ds-menu-column">
          {entry.avatar ? (
            <Avatar name={entry.avatar.name} src={entry.avatar.picture} size={16} />
          ) : (
            entry.icon && !entry.inlineIcon && <Icon name={entry.icon} />
          )}
        </span>
      )}
      <MenuItemContent item={entry} />
      {checked && entry.checkEnd && <Icon name="16.check" />}
      {entry.items && <Icon name="16.chevron.right" className="ds-menu-more" />}
    </div>
  )
})

function MenuItemContent({ item }: { item: MenuItem }) {
  const t = useT()
  const { spaceAvatar, profile } = item
  // A profile replaces the normal content, so hints, badges and shortcuts of such an item aren't
  // shown.
  if (profile)
    return (
      <>
        <Avatar name={item.label} src={profile.picture} size={48} />
        <span className="ds-menu-profile">
          <strong>{item.label}</strong>
          <span>{profile.email}</span>
        </span>
      </>
    )
  return (
    <>
      {item.icon && item.inlineIcon && <Icon name={item.icon} />}
      {item.swatch && <span className="ds-menu-swatch" style={{ background: item.swatch }} />}
      {spaceAvatar && (
        <span data-menu-avatar data-initial={initialsOf(spaceAvatar.name, 1)} className="ds-menu-space">
          {spaceAvatar.src ? <img src={spaceAvatar.src} alt="" /> : initialsOf(spaceAvatar.name, 1)}
        </span>
      )}
      <span className="ds-menu-label">{item.label}</span>
      {item.chip && <span className="ds-menu-chip">{item.chip}</span>}
      {item.trailingIcon && <Icon name={item.trailingIcon} />}
      <span className="ds-menu-space-between" />
      {item.hint && <span className="ds-menu-hint">{item.hint}</span>}
      {item.badge && (
        <span className="ds-menu-chip" aria-label={t('{badge}, Learn more', { badge: item.badge })}>
          {item.badge}
        </span>
      )}
      {item.shortcut && <Shortcut text={item.shortcut} />}
    </>
  )
}

/** A keyboard shortcut. Each modifier symbol has a separate column, so that the shortcuts of a menu line up. */
const Shortcut = ({ text }: { text: string }) => (
  <kbd className="ds-menu-shortcut">
    {text.match(/[⌃⌥⇧⌘]|[^⌃⌥⇧⌘]+/gu)?.map((key, at) => (
      <span key={at} data-key={key}>
        {key}
      </span>
    ))}
  </kbd>
)
