import { t } from '../../../shared/i18n/index.ts'
import type { MenuItem } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { isCanvasCovered } from '../places.ts'
import { comboText } from './keys.ts'
import { COMMAND_ORDER } from './order.ts'
import type { EditorCommand } from './types.ts'

/** Every command, in the order in which keys ask them: of two that share a key, the first gets it. */
export const COMMANDS: EditorCommand[] = []
export const COMMAND_BY_ID = new Map<string, EditorCommand>()

const listeners = new Set<() => void>()
const place = new Map(COMMAND_ORDER.map((id, at) => [id, at]))
const placeOf = (id: string) => place.get(id) ?? COMMAND_ORDER.length

const sets = new Set<readonly EditorCommand[]>()

/**
 * Adds commands; one of a known id takes the place of the former until it is taken out again, by what this
 * returns. Features name theirs as `commands` of their `feature`.
 */
export function registerCommands(commands: readonly EditorCommand[]): () => void {
  if (commands.length === 0) return () => {}
  const own = [...commands]
  sets.add(own)
  changed()
  return () => {
    if (sets.delete(own)) changed()
  }
}

function changed() {
  COMMAND_BY_ID.clear()
  for (const set of sets) for (const command of set) COMMAND_BY_ID.set(command.id, command)
  // sorting is stable: commands that the order doesn't name keep the one they came in
  const next = [...COMMAND_BY_ID.values()].sort((a, b) => placeOf(a.id) - placeOf(b.id))
  COMMANDS.splice(0, COMMANDS.length, ...next)
  for (const listener of listeners) listener()
}

/** Hears when commands come and go, to give them their keys. */
export function onCommandsChanged(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** A command that is known to exist. */
export function command(id: string): EditorCommand {
  const found = COMMAND_BY_ID.get(id)
  if (!found) throw new Error(`No command is called ${id}`)
  return found
}

/** Whether it applies to the file, whatever the person looks at: agents work on behind a presentation. */
export const applies = (ed: EditorController, { enabled }: EditorCommand): boolean =>
  !ed.engine.destroyed && (enabled ? enabled(ed) : true)

/** The families of commands that are about what the canvas shows. */
const ABOUT_CANVAS = /^(arrange|canvas|edit|motion|object|text|tool|vector)\./
export const isAboutCanvas = (id: string): boolean => ABOUT_CANVAS.test(id) && id !== 'tool.actions'

/** Whether the person can run it now. */
export const isEnabled = (ed: EditorController, command: EditorCommand): boolean =>
  applies(ed, command) && !(isAboutCanvas(command.id) && isCanvasCovered(ed.ui.get()))

/** Runs a command when it exists and applies; says whether it did. */
export function runEditorCommand(ed: EditorController, id: string): boolean {
  const found = COMMAND_BY_ID.get(id)
  if (!found || !isEnabled(ed, found)) return false
  found.run(ed)
  return true
}

/** The keys as menus and tooltips show them. */
export const shortcutOf = ({ keys }: EditorCommand): string | undefined => keys?.[0] && comboText(keys[0])

/** The command's line in a menu. */
export function commandItem(ed: EditorController, id: string, label?: string): MenuItem {
  const found = command(id)
  const shortcut = shortcutOf(found)
  return {
    id,
    label: t(label ?? found.label),
    disabled: !isEnabled(ed, found),
    ...(shortcut ? { shortcut } : {}),
    ...(found.checked ? { checked: found.checked(ed) } : {}),
  }
}
