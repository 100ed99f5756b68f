import { t } from '../../../shared/i18n/index.ts'
import type { MenuItem } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { isCanvasCovered } from '../screen-slots.ts'
import { COMMAND_ORDER } from './command-order.ts'
import { formatShortcut } from './key-labels.ts'
import type { EditorCommand } from './types.ts'

/** All commands. If two have the same shortcut, the first one gets the key press. */
export const COMMANDS: EditorCommand[] = []
export const COMMANDS_BY_ID = new Map<string, EditorCommand>()

const listeners = new Set<() => void>()
const orderOfCommand = new Map(COMMAND_ORDER.map((id, at) => [id, at]))
const orderOf = (id: string) => orderOfCommand.get(id) ?? COMMAND_ORDER.length

const registeredSets = new Set<readonly EditorCommand[]>()

/**
 * Adds commands, and returns a function that removes them again. If a command has the same id as an earlier one, it
 * replaces that one until it is removed. Features needn't call this function: they list their commands as `commands` of
 * their `feature`.
 */
export function registerCommands(commands: readonly EditorCommand[]): () => void {
  if (commands.length === 0) return () => {}
  const own = [...commands]
  registeredSets.add(own)
  rebuildCommands()
  return () => {
    if (registeredSets.delete(own)) rebuildCommands()
  }
}

function rebuildCommands() {
  COMMANDS_BY_ID.clear()
  for (const set of registeredSets) for (const command of set) COMMANDS_BY_ID.set(command.id, command)
  // Sorting is stable, so commands that `COMMAND_ORDER` doesn't list stay in the order in which they were added.
  const next = [...COMMANDS_BY_ID.values()].sort((a, b) => orderOf(a.id) - orderOf(b.id))
  COMMANDS.splice(0, COMMANDS.length, ...next)
  for (const listener of listeners) listener()
}

/** Calls the listener when commands were added or removed, for example to assign shortcuts to new commands. */
export function onCommandsChanged(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Returns the command with this id. Throws if there is none. */
export function requireCommand(id: string): EditorCommand {
  const found = COMMANDS_BY_ID.get(id)
  if (!found) throw new Error(`No command is called ${id}`)
  return found
}

/**
 * Whether a command can be applied to the file, whatever the user currently sees. Agents, for example, can run commands
 * while the user plays a prototype.
 */
export const canApply = (ed: EditorController, { enabled }: EditorCommand): boolean =>
  !ed.engine.destroyed && (enabled ? enabled(ed) : true)

/** Matches the ids of commands that act on the canvas. The user can't run them while something covers the canvas. */
const CANVAS_COMMANDS = /^(arrange|canvas|edit|motion|object|text|tool|vector)\./
export const isCanvasCommand = (id: string): boolean => CANVAS_COMMANDS.test(id) && id !== 'tool.actions'

/** Whether the user can run a command now. */
export const isEnabled = (ed: EditorController, command: EditorCommand): boolean =>
  canApply(ed, command) && !(isCanvasCommand(command.id) && isCanvasCovered(ed.ui.get()))

/** Runs a command if it exists and can be run now. Returns whether it was run. */
export function runEditorCommand(ed: EditorController, id: string): boolean {
  const found = COMMANDS_BY_ID.get(id)
  if (!found || !isEnabled(ed, found)) return false
  found.run(ed)
  return true
}

/** Returns a command's shortcut as menus and tooltips show it. */
export const shortcutOf = ({ keys }: EditorCommand): string | undefined =>
  keys?.[0] && formatShortcut(keys[0])

export function createCommandMenuItem(ed: EditorController, id: string, label?: string): MenuItem {
  const found = requireCommand(id)
  const shortcut = shortcutOf(found)
  return {
    id,
    label: t(label ?? found.label),
    disabled: !isEnabled(ed, found),
    ...(shortcut ? { shortcut } : {}),
    ...(found.checked ? { checked: found.checked(ed) } : {}),
  }
}
