/**
 * The features that are started first, in this order. All others follow in alphabetical order. Features also receive
 * key presses in the order in which they were started.
 */
export const FEATURE_ORDER: readonly string[] = [
  // comes first, so that later features can replace its commands and panels with their own
  'basic-commands',
]
