/**
 * The editor's commands. Whatever a person asks for, by key, menu, button or menu bar, is one of these.
 *
 * Use       runEditorCommand(ed, id) · commandItem(ed, id) for a menu line · shortcutOf(command(id)) for a tooltip
 * Add       `commands` of a feature (`registry.ts` of the editor), or registerCommands([...])
 * Order     order.ts: which of two commands with the same key gets it
 */
export { comboText } from './keys.ts'
export {
  COMMAND_BY_ID,
  COMMANDS,
  command,
  commandItem,
  isEnabled,
  onCommandsChanged,
  registerCommands,
  runEditorCommand,
  shortcutOf,
} from './registry.ts'
export type { EditorCommand, KeyCombo } from './types.ts'
