/**
 * The names of a box's position and length along an axis, followed by those for the other axis. Layout code can use it
 * to handle both axes alike.
 */
export type AxisProperties = readonly ['x', 'w', 'y', 'h'] | readonly ['y', 'h', 'x', 'w']
export const HORIZONTAL: AxisProperties = ['x', 'w', 'y', 'h']
export const VERTICAL: AxisProperties = ['y', 'h', 'x', 'w']
