/**
 * The property names of a box's position and length along one axis, followed by those for the other axis. With them,
 * the same layout code works horizontally and vertically.
 */
export type AxisProperties = readonly ['x', 'w', 'y', 'h'] | readonly ['y', 'h', 'x', 'w']
export const HORIZONTAL: AxisProperties = ['x', 'w', 'y', 'h']
export const VERTICAL: AxisProperties = ['y', 'h', 'x', 'w']
