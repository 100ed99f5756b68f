import type { ShortcutSettings } from '../../../shared/bridge.ts'
import { COMMANDS as MENU_COMMANDS } from '../../../shared/commands/menu.ts'
import { IS_MAC } from '../../../shared/design/keys.ts'
import { t } from '../../../shared/i18n/index.ts'
import { acceleratorToCombo } from '../../../shared/shortcuts/accelerators.ts'
import {
  defaultCombosOf,
  isSameCombo,
  type KeyCombo,
  keepStoredFields,
} from '../../../shared/shortcuts/combos.ts'
import { formatShortcut } from './key-labels.ts'
import { COMMANDS, COMMANDS_BY_ID } from './registry.ts'
import type { EditorCommand } from './types.ts'

export type Bindings = ShortcutSettings['bindings']

/** The settings and platform that determine which default shortcuts apply. */
export interface ShortcutContext {
  mac: boolean
  desktop: boolean
  /** The editor's mode, by the name that the table of default shortcuts uses. */
  editor: string
  layout: string
  numbersForOpacity: boolean
  oldOutlineShortcuts: boolean
}
let context: ShortcutContext = {
  mac: IS_MAC,
  desktop: false,
  editor: 'design',
  layout: 'generic',
  numbersForOpacity: true,
  oldOutlineShortcuts: false,
}

/** Updates the settings that determine the default shortcuts. Returns whether anything has changed. */
export function setShortcutContext(patch: Partial<ShortcutContext>): boolean {
  const next = { ...context, ...patch }
  const keys = Object.keys(next) as (keyof ShortcutContext)[]
  if (keys.every((key) => next[key] === context[key])) return false
  context = next
  return true
}

/** Pairs of commands that always share the same shortcuts. */
const COMMAND_ALIASES: ReadonlyMap<string, readonly string[]> = new Map([
  ['edit.pick-color', ['tool.eyedropper']],
  ['tool.eyedropper', ['edit.pick-color']],
])
const idsWithSameKeys = (id: string): string[] => [id, ...(COMMAND_ALIASES.get(id) ?? [])]

export const commandName = (id: string): string => t(COMMANDS_BY_ID.get(id)?.label ?? id)

export const isCustomBinding = (id: string, bindings: Bindings): boolean => Object.hasOwn(bindings, id)

/**
 * The shortcuts from each command's own definition. They are the defaults for commands that aren't in the table of
 * default shortcuts.
 */
const keysFromDefinition = new WeakMap<EditorCommand, KeyCombo[]>()

/** Returns a command's shortcuts: the user's custom shortcuts, or else the default shortcuts. */
export function shortcutsOf(commandId: string, bindings: Bindings): KeyCombo[] {
  if (isCustomBinding(commandId, bindings)) return bindings[commandId]!
  const command = COMMANDS_BY_ID.get(commandId)
  return defaultCombosOf(commandId, context) ?? (command && keysFromDefinition.get(command)) ?? []
}

export function applyBindingsToCommands(bindings: Bindings): void {
  for (const command of COMMANDS) {
    if (!keysFromDefinition.has(command)) keysFromDefinition.set(command, command.keys ?? [])
    command.keys = shortcutsOf(command.id, bindings)
  }
}

// ---------------------------------------------------------------- changing shortcuts

/** Shortcuts that can't be assigned to commands, because the application's window or the canvas needs them. */
const RESERVED_SHORTCUTS: readonly { combo: KeyCombo; label: string }[] = [
  ...['Escape', 'Enter', 'Tab', 'Space', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'].map((code) => ({
    combo: { code },
    label: 'the canvas',
  })),
  { combo: { code: 'KeyQ', mod: true }, label: 'Quit' },
  ...MENU_COMMANDS.filter(({ scope }) => scope === 'app' || scope === 'shell').flatMap((entry) =>
    entry.accelerator
      ? [{ combo: acceleratorToCombo(entry.accelerator, IS_MAC), label: entry.label.replace(' {n}', '') }]
      : [],
  ),
]

export interface Conflict {
  /** Id of the command that already uses the shortcut. Missing for reserved shortcuts, which no command can have. */
  id?: string
  label: string
}

export function findShortcutConflicts(combo: KeyCombo, commandId: string, bindings: Bindings): Conflict[] {
  const reserved = RESERVED_SHORTCUTS.find((each) => isSameCombo(each.combo, combo))
  if (reserved) return [{ label: t(reserved.label) }]
  const own = idsWithSameKeys(commandId)
  const found: string[] = []
  for (const { id } of COMMANDS) {
    if (own.includes(id) || idsWithSameKeys(id).some((alias) => found.includes(alias))) continue
    if (shortcutsOf(id, bindings).some((other) => isSameCombo(other, combo))) found.push(id)
  }
  return found.map((id) => ({ id, label: commandName(id) }))
}

/**
 * Returns new bindings in which `combo` is the command's only shortcut. With null, the command has no shortcut. With
 * `removeConflicts`, the shortcut is taken away from other commands. Throws with a message for the user if the shortcut
 * can't be changed.
 */
export function changeShortcut(
  bindings: Bindings,
  commandId: string,
  combo: KeyCombo | null,
  removeConflicts = false,
): Bindings {
  const next = new Map(Object.entries(bindings))
  const conflicts = combo ? findShortcutConflicts(combo, commandId, bindings) : []
  const kept = conflicts.find((conflict) => conflict.id === undefined)
  if (combo && kept) {
    throw new Error(t('{keys} is kept for {label}', { keys: formatShortcut(combo), label: kept.label }))
  }
  if (combo && removeConflicts) {
    for (const conflict of conflicts) {
      for (const other of idsWithSameKeys(conflict.id!)) {
        const rest = shortcutsOf(other, bindings).filter((each) => !isSameCombo(each, combo))
        next.set(other, rest.map(keepStoredFields))
      }
    }
  }
  for (const each of idsWithSameKeys(commandId)) next.set(each, combo ? [keepStoredFields(combo)] : [])
  return Object.fromEntries(next)
}

/** Returns new bindings in which a command has its default shortcuts again. */
export function restoreDefaultShortcuts(bindings: Bindings, id: string): Bindings {
  const own = idsWithSameKeys(id)
  return Object.fromEntries(Object.entries(bindings).filter(([each]) => !own.includes(each)))
}
