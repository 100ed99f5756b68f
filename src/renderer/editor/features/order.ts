/**
 * Names of features in the order in which they are started, which is also the order in which they receive key presses.
 * All other features follow in alphabetical order.
 */
export const FEATURE_ORDER: readonly string[] = [
  // comes first, because a later feature replaces its commands and panels if it provides the same ones
  'basic-commands',
]
