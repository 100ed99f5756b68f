import type { TextElementDelayOrder } from '../schema/index.ts'

/** Calculates the order in which several layers, or the letters, words or lines of a text, start their animation. */

/** Shuffles elements, and returns the new position of each. The result is always the same for the same `count`. */
export function seededShufflePositions(count: number): number[] {
  const row = Array.from({ length: count }, (_, i) => i)
  let seed = (2654435769 ^ count) >>> 0
  for (let i = count - 1; i >= 1; i--) {
    seed = (Math.imul(seed ^ (seed >>> 15), 739982445) + 695872825) >>> 0
    const j = seed % (i + 1)
    const swapped = row[i]!
    row[i] = row[j]!
    row[j] = swapped
  }
  const places = new Array<number>(count)
  for (const [place, one] of row.entries()) places[one] = place
  return places
}

/** Returns how many delays each element waits before it starts. The first elements don't wait. */
export function staggerSteps(count: number, order: TextElementDelayOrder = 'LEFT_RIGHT'): number[] {
  if (order === 'RANDOM') return seededShufflePositions(count)
  const middle = (count - 1) / 2
  const ranks = Array.from({ length: count }, (_, i) => {
    if (order === 'LEFT_RIGHT') return i
    if (order === 'RIGHT_LEFT') return count - 1 - i
    return order === 'CENTER_OUT' ? Math.abs(i - middle) : middle - Math.abs(i - middle)
  })
  const least = ranks.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY)
  return ranks.map((rank) => rank - least)
}
