/**
 * The commands in the order in which keys ask them: of two that share a key, the first gets it. What isn't named
 * here comes after these, in the order in which it was added.
 */
export const COMMAND_ORDER: readonly string[] = [
  // Mod+K links a text that can take a link, and opens the actions otherwise
  'text.create-link',
  'tool.actions',
  // I and, on a Mac, Control+C
  'edit.pick-color',
]
