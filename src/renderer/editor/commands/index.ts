/**
 * The editor's commands. Whatever a person asks for, by key, menu, button or menu bar, is one of these.
 *
 * Use       runEditorCommand(ed, id) · commandItem(ed, id) for a menu line · shortcutOf(command(id)) for a tooltip
 * Add       `commands` of a feature (`registry.ts` of the editor); `engineCommand(…)` makes one of an engine command
 * Keys      `src/shared/shortcuts/default-keys.ts`, with a row in `features/shortcuts/tabs.ts`; the user's in
 *           `shortcutPrefs`; order.ts says which of two commands with the same key gets it
 * Menus     by id in `menus/main-menu.ts` and `canvas-menu.ts`, and in `src/shared/commands/menu.ts` for the menu bar
 * Turkish   `src/shared/i18n/tr/commands.ts`; `scripts/missing-texts.ts` says what lacks
 */
export {
  type Choice,
  choicesOf,
  chosenBeside,
  deleteBeside,
  leaveLayers,
  meansNothing,
  turnToLayers,
} from './choices.ts'
export { type Chosen, chosen, selectedTexts, several, some } from './chosen.ts'
export { attachKeyboard, commandForKey } from './dispatch.ts'
export { engineAllows, engineCommand, mayDraw, PERSONS_OWN, runEngine } from './engine-command.ts'
export { comboText } from './keys.ts'
export {
  applies,
  COMMAND_BY_ID,
  COMMANDS,
  command,
  commandItem,
  isAboutCanvas,
  isEnabled,
  onCommandsChanged,
  registerCommands,
  runEditorCommand,
  shortcutOf,
} from './registry.ts'
export { shortcutPrefs, useShortcutSettings } from './shortcut-prefs.ts'
export type { EditorCommand, KeyCombo } from './types.ts'
