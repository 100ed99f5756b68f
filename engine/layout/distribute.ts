import type { StackJustify } from '../../src/shared/schema/index.ts'

/** The smallest width or height that layout gives to a layer. */
export const MIN_SIDE = 0.01

export interface FlexItem {
  /** The layer's share of the free space, relative to the other layers' shares. */
  grow: number
  /** Minimum length, or 0 for none. */
  min: number
  /** Maximum length, or 0 for none. */
  max: number
}

/**
 * Divides free space among layers in proportion to `grow`. A layer that would exceed its minimum or maximum length gets
 * exactly that, and the others share the rest.
 */
export function distributeSpace(freeSpace: number, flexItems: readonly FlexItem[]): number[] {
  const sizes = new Array<number>(flexItems.length).fill(-1)
  let rest = freeSpace
  for (let open = flexItems.length; open > 0; ) {
    let total = 0
    for (let i = 0; i < flexItems.length; i++) if (sizes[i] < 0) total += flexItems[i].grow
    const unit = total > 0 ? Math.max(0, rest) / total : 0
    let over = 0
    for (let i = 0; i < flexItems.length; i++)
      if (sizes[i] < 0) over += clampLength(unit * flexItems[i].grow, flexItems[i]) - unit * flexItems[i].grow
    // Layers that would exceed a limit get exactly that limit, and the others share the rest in the next round. As in
    // CSS flexbox, each round applies either minimums or maximums, whichever change the total more
    let frozen = 0
    for (let i = 0; i < flexItems.length; i++) {
      if (sizes[i] >= 0) continue
      const wanted = unit * flexItems[i].grow
      const held = clampLength(wanted, flexItems[i])
      if (Math.abs(over) < 1e-9 || (over > 0 ? held > wanted : held < wanted)) {
        sizes[i] = held
        rest -= held
        frozen++
      }
    }
    open -= frozen
    if (!frozen) break
  }
  return sizes.map((size) => Math.max(MIN_SIDE, size))
}

/** Returns a length within its limits. If the minimum is larger than the maximum, the minimum applies. */
export function clampLength(wantedLength: number, { min, max }: { min: number; max: number }): number {
  const held = max > 0 && wantedLength > max ? max : wantedLength
  return min > 0 && held < min ? min : held
}

/**
 * Finds a length for which `computeLength` returns the same length, starting from `initialLength`. Needed where a
 * length depends on itself: a higher row makes the photo in it wider, which leaves less width for a text, and that
 * makes the row higher.
 */
export function findFixedPoint(initialLength: number, computeLength: (length: number) => number): number {
  let length = initialLength
  // the last length that was too short, and how much was missing
  let short: { length: number; off: number } | undefined
  // the last length that was too long
  let long: typeof short
  for (let i = 0; i < 40; i++) {
    const off = computeLength(length) - length
    if (Math.abs(off) < 0.001) break
    if (off > 0) short = { length, off }
    else long = { length, off }
    if (!short || !long) length += off
    else {
      // interpolation usually finds the length at once, and halving the interval finds it in any case
      const share = i % 2 ? short.off / (short.off - long.off) : 0.5
      length = short.length + (long.length - short.length) * share
    }
  }
  return length
}

/**
 * Returns where the first of several items starts and how large the gaps between them are, for a given alignment.
 * `totalItemLength` is the total length of the items without gaps.
 */
export function justifyItems(
  justify: StackJustify,
  innerLength: number,
  totalItemLength: number,
  count: number,
  gap: number,
): { start: number; gap: number } {
  const free = innerLength - totalItemLength - gap * (count - 1)
  if (justify === 'CENTER') return { start: free / 2, gap }
  if (justify === 'MAX') return { start: free, gap }
  if (justify === 'MIN') return { start: 0, gap }
  const room = innerLength - totalItemLength
  if (room < 0) return { start: 0, gap: 0 }
  if (justify === 'SPACE_BETWEEN') return { start: 0, gap: count > 1 ? room / (count - 1) : 0 }
  if (justify === 'SPACE_AROUND') return { start: room / count / 2, gap: room / count }
  return { start: room / (count + 1), gap: room / (count + 1) }
}

export const distributesSpace = (justify: StackJustify) =>
  justify !== 'MIN' && justify !== 'CENTER' && justify !== 'MAX'
