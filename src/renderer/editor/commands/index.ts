/**
 * The editor's commands: everything that the user can do with a shortcut, a menu, a button or the menu bar.
 *
 * - Run a command with `runEditorCommand(ed, id)`. `createCommandMenuItem(ed, id)` returns its menu item, and
 *   `shortcutOf(requireCommand(id))` the shortcut for a tooltip.
 * - Add commands as `commands` of a feature (`registry.ts` of the editor). `createEngineCommand(…)` creates one from an
 *   engine command.
 * - Default shortcuts are in `src/shared/shortcuts/default-shortcuts.ts`, with a row in `features/shortcuts/tabs.ts`.
 *   `shortcutPrefs` has those of the user. If two commands have the same shortcut, `command-order.ts` decides.
 * - Menus list commands by id: `menus/main-menu.ts`, `menus/canvas-menu.ts`, and `src/shared/commands/menu.ts` for the
 *   menu bar.
 * - Turkish labels are in `src/shared/i18n/tr/commands.ts`. `scripts/missing-texts.ts` lists missing ones.
 */

export {
  canDrawLayers,
  createEngineCommand,
  isEngineCommandEnabled,
  runEngineCommand,
  USER_ONLY_COMMANDS,
} from './engine-command.ts'
export { formatShortcut } from './key-labels.ts'
export { attachKeyboardHandlers, findCommandForKey } from './keyboard.ts'
export {
  activeNonLayerSelection,
  deleteNonLayerSelection,
  isDeleteDisabled,
  type NonLayerSelection,
  nonLayerSelectionsOf,
  onLayersChosen,
  protectSelectedLayers,
} from './other-selections.ts'
export {
  COMMANDS,
  COMMANDS_BY_ID,
  canApply,
  createCommandMenuItem,
  isCanvasCommand,
  isEnabled,
  onCommandsChanged,
  registerCommands,
  requireCommand,
  runEditorCommand,
  shortcutOf,
} from './registry.ts'
export {
  firstSelectedLayers,
  hasSelection,
  hasSeveralSelected,
  type SelectedLayer,
  selectedTextIds,
} from './selected-layers.ts'
export { shortcutPrefs, useShortcutSettings } from './shortcut-prefs.ts'
export type { EditorCommand, KeyCombo } from './types.ts'
