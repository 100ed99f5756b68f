/** Changes single numbers in a list such as "10, 20, 30" when the user presses an arrow key. */
import { type Limits, roundAndClamp } from '../../../shared/design/expression.ts'

const countCommasBefore = (text: string, at: number) => text.slice(0, at).split(',').length - 1

/** Returns the indexes of the list items under the caret or selection, or null if the whole text is selected. */
export function itemIndexesInSelection(text: string, start: number, end: number): ReadonlySet<number> | null {
  if (start === 0 && end >= text.length && end > start) return null
  if (start === end) return new Set([countCommasBefore(text, start)])
  const first = countCommasBefore(text, start)
  // A selected comma also selects the item after it.
  const last = countCommasBefore(text, end)
  return new Set(Array.from({ length: last - first + 1 }, (_, at) => first + at))
}

export function textRangeOfItems(
  text: string,
  itemIndexes: ReadonlySet<number> | null,
): { start: number; end: number } {
  const whole = { start: 0, end: text.length }
  if (!itemIndexes) return whole
  let at = 0
  let range: { start: number; end: number } | null = null
  text.split(',').forEach((item, index) => {
    const end = at + item.length
    if (itemIndexes.has(index))
      range = { start: range?.start ?? at + (item.length - item.trimStart().length), end }
    at = end + 1
  })
  return range ?? whole
}

/**
 * Adds `delta` to the numbers at the given indexes, or to all if `itemIndexes` is null. Text that isn't a number stays
 * as it is.
 */
export function addDeltaToListNumbers(
  text: string,
  itemIndexes: ReadonlySet<number> | null,
  delta: number,
  limits: Limits,
): string {
  return text
    .split(',')
    .map((item, index) => {
      const number = Number.parseFloat(item)
      const steps = Number.isFinite(number) && (!itemIndexes || itemIndexes.has(index))
      return steps ? String(roundAndClamp(number + delta, limits)) : item.trim()
    })
    .join(', ')
}
