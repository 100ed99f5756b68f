/**
 * The editor's commands: everything that the user can do with a shortcut, a menu, a button or the menu bar.
 *
 * - Run a command with `runEditorCommand(ed, id)`. `commandItem(ed, id)` returns its menu item, and
 *   `shortcutOf(command(id))` the shortcut for a tooltip.
 * - Add commands as `commands` of a feature (`registry.ts` of the editor). `engineCommand(…)` creates one from an
 *   engine command.
 * - Default shortcuts are in `src/shared/shortcuts/default-keys.ts`, with a row in `features/shortcuts/tabs.ts`.
 *   `shortcutPrefs` has those of the user. If two commands have the same shortcut, `order.ts` decides.
 * - Menus list commands by id: `menus/main-menu.ts`, `menus/canvas-menu.ts`, and `src/shared/commands/menu.ts` for the
 *   menu bar.
 * - Turkish labels are in `src/shared/i18n/tr/commands.ts`. `scripts/missing-texts.ts` lists missing ones.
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
