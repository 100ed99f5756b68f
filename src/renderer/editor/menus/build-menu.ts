import { t } from '../../../shared/i18n/index.ts'
import type { IconName, MenuEntry, MenuItem } from '../../design/index.ts'
import { COMMANDS_BY_ID, createCommandMenuItem } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { isExportAllowed } from '../controller/permissions.ts'

/**
 * Describes an entry of a menu: "-" for a separator, the id of a command, or an object with details. Commands that no
 * feature provides are left out of the menu.
 */
export type MenuSpec =
  | '-'
  | (string & {})
  | ((ed: EditorController) => MenuEntry | null | undefined)
  | { id: string; label?: string; icon?: IconName; shortcut?: string; badge?: string }
  | SubmenuSpec

export interface SubmenuSpec {
  label: string
  items: readonly MenuSpec[]
  /** Whether the submenu shows check marks next to its commands. */
  checks?: boolean
  minWidth?: number
  width?: number
  edgeBottom?: number
}

export function removeCheckMark({ checked: _, ...item }: MenuItem): MenuItem {
  return item
}

/** Creates the entries of a menu from their descriptions. `submenuIdPrefix` keeps the ids of submenus unique. */
export function buildMenu(
  ed: EditorController,
  specs: readonly MenuSpec[],
  submenuIdPrefix: string,
  showCheckMarks = false,
): MenuEntry[] {
  const mark = (item: MenuItem) => (showCheckMarks ? item : removeCheckMark(item))
  return specs.flatMap((spec, i): MenuEntry[] => {
    if (spec === '-') return ['-']
    if (typeof spec === 'string')
      return COMMANDS_BY_ID.has(spec) ? [mark(createCommandMenuItem(ed, spec))] : []
    if (typeof spec === 'function') return [spec(ed) ?? []].flat()
    if ('id' in spec) {
      if (!COMMANDS_BY_ID.has(spec.id)) return []
      const { id, label, icon, shortcut, badge } = spec
      return [
        {
          ...mark(createCommandMenuItem(ed, id, label)),
          ...(icon ? { icon, inlineIcon: true } : {}),
          ...(shortcut ? { shortcut } : {}),
          ...(badge ? { badge: t(badge) } : {}),
        },
      ]
    }
    const { label, items, checks: marked, minWidth, width, edgeBottom } = spec
    const entries = buildMenu(ed, items, `${submenuIdPrefix}${i}.`, marked)
    if (entries.every((entry) => entry === '-')) return []
    return [
      {
        id: `submenu:${submenuIdPrefix}${i}`,
        label: t(label),
        items: entries,
        ...(minWidth ? { minWidth } : {}),
        ...(width ? { width } : {}),
        ...(edgeBottom ? { edgeBottom } : {}),
      },
    ]
  })
}

const alwaysShownEntries = new WeakSet<object>()

/** Marks a submenu in which disabled entries stay visible, even if all of them are disabled. */
export function alwaysShowAll<T extends MenuEntry>(entry: T): T {
  if (typeof entry === 'object') alwaysShownEntries.add(entry)
  return entry
}

/** Commands that are disabled instead of hidden if they don't apply, so that users can find them. */
const SHOWN_WHEN_DISABLED = ['canvas.send-to-make', 'canvas.find-similar', 'vector.outline-stroke']
/** Commands that are disabled instead of hidden if the file's owner doesn't allow copying. */
const SHOWN_WHEN_COPYING_FORBIDDEN = ['edit.copy-as-svg', 'edit.copy-as-png']

/**
 * Removes disabled entries, except for entries that must stay visible. Separators that are no longer between two
 * entries are removed too.
 */
export function removeDisabledEntries(ed: EditorController, entries: readonly MenuEntry[]): MenuEntry[] {
  const blocked = ed.store.selection.refs.length > 0 && !isExportAllowed(ed)
  const left: MenuEntry[] = []
  for (const entry of entries) {
    if (entry === '-') {
      if (left.length > 0 && left.at(-1) !== '-') left.push(entry)
    } else if (!('id' in entry) || alwaysShownEntries.has(entry)) left.push(entry)
    else if (entry.items) {
      const items = removeDisabledEntries(ed, entry.items)
      if (!entry.disabled && items.length > 0) left.push({ ...entry, items })
    } else if (
      !entry.disabled ||
      (blocked && SHOWN_WHEN_COPYING_FORBIDDEN.includes(entry.id)) ||
      SHOWN_WHEN_DISABLED.includes(entry.id)
    )
      left.push(entry)
  }
  if (left.at(-1) === '-') left.pop()
  return left
}
