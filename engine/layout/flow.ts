import type { StackJustify } from '../../src/shared/schema/index.ts'

/** Sides never get smaller than this. */
export const LEAST = 0.01

export interface Filler {
  grow: number
  /** 0: none. */
  min: number
  max: number
}

/** Shares free room by growth; who would break a limit gets that limit and leaves the sharing. */
export function shareRoom(free: number, fillers: readonly Filler[]): number[] {
  const sizes = new Array<number>(fillers.length).fill(-1)
  let rest = free
  for (let open = fillers.length; open > 0; ) {
    let total = 0
    for (let i = 0; i < fillers.length; i++) if (sizes[i] < 0) total += fillers[i].grow
    const unit = total > 0 ? Math.max(0, rest) / total : 0
    let over = 0
    for (let i = 0; i < fillers.length; i++)
      if (sizes[i] < 0) over += limited(unit * fillers[i].grow, fillers[i]) - unit * fillers[i].grow
    // Those pushed the way the sum leans are final; the others may still change
    let frozen = 0
    for (let i = 0; i < fillers.length; i++) {
      if (sizes[i] >= 0) continue
      const wanted = unit * fillers[i].grow
      const held = limited(wanted, fillers[i])
      if (Math.abs(over) < 1e-9 || (over > 0 ? held > wanted : held < wanted)) {
        sizes[i] = held
        rest -= held
        frozen++
      }
    }
    open -= frozen
    if (!frozen) break
  }
  return sizes.map((size) => Math.max(LEAST, size))
}

/** Within limits, of which the lower one wins. */
export function limited(size: number, { min, max }: { min: number; max: number }): number {
  const held = max > 0 && size > max ? max : size
  return min > 0 && held < min ? min : held
}

/** The length from which the same one follows again, near the one that it had last. */
export function steady(last: number, next: (length: number) => number): number {
  let length = last
  // one that is too short and one that is too long, and by how much
  let short: { length: number; off: number } | undefined
  let long: typeof short
  for (let i = 0; i < 40; i++) {
    const off = next(length) - length
    if (Math.abs(off) < 0.001) break
    if (off > 0) short = { length, off }
    else long = { length, off }
    if (!short || !long) length += off
    else {
      // a straight line mostly leads there at once, halves do in any case
      const share = i % 2 ? short.off / (short.off - long.off) : 0.5
      length = short.length + (long.length - short.length) * share
    }
  }
  return length
}

/** Where a row of things begins and how far apart they stand; `used` is their own length, without gaps. */
export function spread(
  justify: StackJustify,
  inner: number,
  used: number,
  count: number,
  gap: number,
): { start: number; gap: number } {
  const free = inner - used - gap * (count - 1)
  if (justify === 'CENTER') return { start: free / 2, gap }
  if (justify === 'MAX') return { start: free, gap }
  if (justify === 'MIN') return { start: 0, gap }
  const room = inner - used
  if (room < 0) return { start: 0, gap: 0 }
  if (justify === 'SPACE_BETWEEN') return { start: 0, gap: count > 1 ? room / (count - 1) : 0 }
  if (justify === 'SPACE_AROUND') return { start: room / count / 2, gap: room / count }
  return { start: room / (count + 1), gap: room / (count + 1) }
}

export const isSpread = (justify: StackJustify) =>
  justify !== 'MIN' && justify !== 'CENTER' && justify !== 'MAX'
