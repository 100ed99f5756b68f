/**
 * The same number in 0..1 for the same index, on every computer and in every export. It knows nothing of the layer:
 * whoever copies a drawing gets the same drawing.
 */
export function steadyRandom(index: number): number {
  let h = Math.imul(index ^ 0x9e3779b9, 0x2c1b3c6d)
  h = Math.imul(h ^ (h >>> 12), 0x297a2d39)
  return ((h ^ (h >>> 15)) >>> 0) / 4294967296
}
