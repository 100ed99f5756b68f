/**
 * Returns a number from 0 to 1 that depends only on the index. Random details then look the same on every device, in
 * every export, and in copies of the layer.
 */
export function randomForIndex(index: number): number {
  let h = Math.imul(index ^ 0x9e3779b9, 0x2c1b3c6d)
  h = Math.imul(h ^ (h >>> 12), 0x297a2d39)
  return ((h ^ (h >>> 15)) >>> 0) / 4294967296
}
