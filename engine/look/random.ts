import type { GUID } from '../layer.ts'

/** The same number in 0..1 for the same layer and index, on every computer and in every export. */
export function steadyRandom(guid: GUID | undefined, index: number): number {
  let h =
    Math.imul((guid?.sessionID ?? 0) + 0x9e3779b9, 0x85ebca6b) ^
    Math.imul((guid?.localID ?? 0) + 1, 0xc2b2ae35)
  h = Math.imul(h ^ index ^ (h >>> 15), 0x2c1b3c6d)
  h = Math.imul(h ^ (h >>> 12), 0x297a2d39)
  return ((h ^ (h >>> 15)) >>> 0) / 4294967296
}
