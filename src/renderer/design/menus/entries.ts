import type { NativeMenuItem } from '../../../shared/bridge.ts'
import type { IconName } from '../icons/icons.ts'

/** A separator, a heading, or an item; an item with `items` opens a submenu. */
export type MenuEntry = '-' | { header: string } | MenuItem

export interface MenuItem {
  id: string
  label: string
  disabled?: boolean
  /** Present on check items; with `radio` the item is one of a group. */
  checked?: boolean
  radio?: boolean
  /** Draws the check mark at the end of the line. */
  checkEnd?: boolean
  icon?: IconName
  /** Draws the icon next to the label, not in the icon column. */
  inlineIcon?: boolean
  avatar?: { name: string; picture?: string }
  spaceAvatar?: { name: string; src?: string }
  /** Makes the line an account's profile: picture, name and e-mail address. */
  profile?: { email: string; picture?: string }
  /** A colour dot before the label. */
  swatch?: string
  /** Colours the icon and the highlight. */
  tint?: string
  chip?: string
  trailingIcon?: IconName
  hint?: string
  badge?: string
  shortcut?: string
  /** Only for native menus. */
  accelerator?: string
  items?: readonly MenuEntry[]
  /** Widths in px of the submenu. */
  minWidth?: number
  width?: number
  /** The room in px that the submenu keeps free above the window's bottom. */
  edgeBottom?: number
}

export const isItem = (entry: MenuEntry | undefined): entry is MenuItem =>
  typeof entry === 'object' && 'id' in entry
export const isChoosable = (entry: MenuEntry | undefined): entry is MenuItem =>
  isItem(entry) && !entry.disabled

/** Drops separators that would stand first, last or twice, so that builders may emit them freely. */
export function tidy(entries: readonly MenuEntry[]): MenuEntry[] {
  const kept: MenuEntry[] = []
  for (const entry of entries) if (entry !== '-' || (kept.length > 0 && kept.at(-1) !== '-')) kept.push(entry)
  if (kept.at(-1) === '-') kept.pop()
  return kept
}

export function toNativeTemplate(entries: readonly MenuEntry[]): NativeMenuItem[] {
  return tidy(entries).map((entry) => {
    if (entry === '-') return { type: 'separator' }
    if (!isItem(entry)) return { label: entry.header, enabled: false }
    const line: NativeMenuItem = { id: entry.id, label: entry.label, enabled: !entry.disabled }
    if (entry.accelerator) line.accelerator = entry.accelerator
    if (entry.items) return { ...line, type: 'submenu', submenu: toNativeTemplate(entry.items) }
    return entry.checked === undefined ? line : { ...line, type: 'checkbox', checked: entry.checked }
  })
}
