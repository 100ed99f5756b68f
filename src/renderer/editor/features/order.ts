/**
 * The features in the order in which they attach, which is the order in which key presses reach them.
 * A feature that isn't named here comes after these, by name.
 */
export const ORDER: readonly string[] = [
  // what others say better of the same command or place comes later and stands
  'basic-commands',
]
