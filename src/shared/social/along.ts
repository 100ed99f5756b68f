/** The names of a box's place and length along an axis, then across it. */
export type Along = readonly ['x', 'w', 'y', 'h'] | readonly ['y', 'h', 'x', 'w']
export const ACROSS: Along = ['x', 'w', 'y', 'h']
export const DOWN: Along = ['y', 'h', 'x', 'w']
