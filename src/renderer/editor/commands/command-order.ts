/**
 * Ids of commands that need a fixed order. If two commands have the same shortcut, the first one in this list handles
 * the key press. Commands that aren't listed here follow in the order in which they were added.
 */
export const COMMAND_ORDER: readonly string[] = [
  // Mod+K adds a link to a text if that is possible. Otherwise, it opens the Actions menu.
  'text.create-link',
  'tool.actions',
  // `tool.eyedropper` has the same shortcuts, so this command must come before it.
  'edit.pick-color',
]
