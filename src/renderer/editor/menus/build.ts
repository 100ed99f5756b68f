import { t } from '../../../shared/i18n/index.ts'
import type { IconName, MenuEntry, MenuItem } from '../../design/index.ts'
import { COMMAND_BY_ID, commandItem } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { exportAllowed } from '../controller/permissions.ts'

/** How menus are written: in order, commands by their id. What no feature brings leaves no trace. */
export type MenuSpec =
  | '-'
  | (string & {})
  | ((ed: EditorController) => MenuEntry | null | undefined)
  | { id: string; label?: string; icon?: IconName; shortcut?: string; badge?: string }
  | SubmenuSpec

export interface SubmenuSpec {
  label: string
  items: readonly MenuSpec[]
  /** Shows the check marks of its commands. */
  checks?: boolean
  minWidth?: number
  width?: number
  edgeBottom?: number
}

export function withoutCheck({ checked: _, ...item }: MenuItem): MenuItem {
  return item
}

/** Turns specs into entries. `prefix` keeps the ids of submenus apart. */
export function build(
  ed: EditorController,
  specs: readonly MenuSpec[],
  prefix: string,
  checks = false,
): MenuEntry[] {
  const mark = (item: MenuItem) => (checks ? item : withoutCheck(item))
  return specs.flatMap((spec, i): MenuEntry[] => {
    if (spec === '-') return ['-']
    if (typeof spec === 'string') return COMMAND_BY_ID.has(spec) ? [mark(commandItem(ed, spec))] : []
    if (typeof spec === 'function') return [spec(ed) ?? []].flat()
    if ('id' in spec) {
      if (!COMMAND_BY_ID.has(spec.id)) return []
      const { id, label, icon, shortcut, badge } = spec
      return [
        {
          ...mark(commandItem(ed, id, label)),
          ...(icon ? { icon, inlineIcon: true } : {}),
          ...(shortcut ? { shortcut } : {}),
          ...(badge ? { badge: t(badge) } : {}),
        },
      ]
    }
    const { label, items, checks: marked, minWidth, width, edgeBottom } = spec
    const entries = build(ed, items, `${prefix}${i}.`, marked)
    if (entries.every((entry) => entry === '-')) return []
    return [
      {
        id: `submenu:${prefix}${i}`,
        label: t(label),
        items: entries,
        ...(minWidth ? { minWidth } : {}),
        ...(width ? { width } : {}),
        ...(edgeBottom ? { edgeBottom } : {}),
      },
    ]
  })
}

const keptEntries = new WeakSet<object>()

/** Marks a submenu that shows what it has even when nothing of it applies. */
export function kept<T extends MenuEntry>(entry: T): T {
  if (typeof entry === 'object') keptEntries.add(entry)
  return entry
}

/** Shown greyed rather than not at all, so that people find them. */
const KEEP_VISIBLE = ['canvas.send-to-make', 'canvas.find-similar', 'vector.outline-stroke']
/** Shown greyed where the file's owner forbids copies. */
const FORCE_VISIBLE = ['edit.copy-as-svg', 'edit.copy-as-png']

/** The entries that apply; no separator stands first, last or twice. */
export function withoutDisabled(ed: EditorController, entries: readonly MenuEntry[]): MenuEntry[] {
  const blocked = ed.store.selection.refs.length > 0 && !exportAllowed(ed)
  const left: MenuEntry[] = []
  for (const entry of entries) {
    if (entry === '-') {
      if (left.length > 0 && left.at(-1) !== '-') left.push(entry)
    } else if (!('id' in entry) || keptEntries.has(entry)) left.push(entry)
    else if (entry.items) {
      const items = withoutDisabled(ed, entry.items)
      if (!entry.disabled && items.length > 0) left.push({ ...entry, items })
    } else if (
      !entry.disabled ||
      (blocked && FORCE_VISIBLE.includes(entry.id)) ||
      KEEP_VISIBLE.includes(entry.id)
    )
      left.push(entry)
  }
  if (left.at(-1) === '-') left.pop()
  return left
}
