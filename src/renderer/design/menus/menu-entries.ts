import type { NativeMenuItem } from '../../../shared/bridge.ts'
import type { IconName } from '../icons/icons.ts'

/** A separator (`-`), a heading, or an item. An item with `items` opens a submenu. */
export type MenuEntry = '-' | { header: string } | MenuItem

export interface MenuItem {
  id: string
  label: string
  disabled?: boolean
  /** Whether the item is checked. Only items that can be checked have this field. */
  checked?: boolean
  /** Whether the item belongs to a group in which only one item can be checked at a time. */
  radio?: boolean
  /** Draws the check mark at the end of the line. */
  checkEnd?: boolean
  icon?: IconName
  /** Draws the icon directly before the label instead of in the icon column. */
  inlineIcon?: boolean
  avatar?: { name: string; picture?: string }
  spaceAvatar?: { name: string; src?: string }
  /** Shows an account in this line, with its picture, name and email address. */
  profile?: { email: string; picture?: string }
  /** Colour of a dot before the label. */
  swatch?: string
  /** Colour of the icon, and of the line while it is highlighted. */
  tint?: string
  chip?: string
  trailingIcon?: IconName
  hint?: string
  badge?: string
  shortcut?: string
  /** Keyboard shortcut for native menus, which don't show `shortcut`. */
  accelerator?: string
  items?: readonly MenuEntry[]
  /** Minimum width of the submenu in px. */
  minWidth?: number
  /** Width of the submenu in px. */
  width?: number
  /** Space in px that the submenu keeps free above the window's bottom edge. */
  edgeBottom?: number
}

export const isItem = (entry: MenuEntry | undefined): entry is MenuItem =>
  typeof entry === 'object' && 'id' in entry
export const isChoosable = (entry: MenuEntry | undefined): entry is MenuItem =>
  isItem(entry) && !entry.disabled

/**
 * Removes separators at the start, at the end and directly after one another, so that code that builds menus can add
 * them freely.
 */
export function removeExtraSeparators(entries: readonly MenuEntry[]): MenuEntry[] {
  const kept: MenuEntry[] = []
  for (const entry of entries) if (entry !== '-' || (kept.length > 0 && kept.at(-1) !== '-')) kept.push(entry)
  if (kept.at(-1) === '-') kept.pop()
  return kept
}

export function toNativeTemplate(entries: readonly MenuEntry[]): NativeMenuItem[] {
  return removeExtraSeparators(entries).map((entry) => {
    if (entry === '-') return { type: 'separator' }
    if (!isItem(entry)) return { label: entry.header, enabled: false }
    const line: NativeMenuItem = { id: entry.id, label: entry.label, enabled: !entry.disabled }
    if (entry.accelerator) line.accelerator = entry.accelerator
    if (entry.items) return { ...line, type: 'submenu', submenu: toNativeTemplate(entry.items) }
    return entry.checked === undefined ? line : { ...line, type: 'checkbox', checked: entry.checked }
  })
}
