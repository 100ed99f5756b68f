/**
 * The names of a box's position and length along an axis, followed by those for the other axis. Layout code can use it
 * to handle both axes alike.
 */
export type Along = readonly ['x', 'w', 'y', 'h'] | readonly ['y', 'h', 'x', 'w']
export const ACROSS: Along = ['x', 'w', 'y', 'h']
export const DOWN: Along = ['y', 'h', 'x', 'w']
