// Siblings are ordered by short texts. A new text fits between any two, so that an insertion changes one node.
// Each character is a digit from 1 ("!") to 94 ("~"); digit 0 is the space and never ends a key.

const FIRST_CODE = 32
const ABOVE_EVERY_DIGIT = 95

export type KeyBias = 'LOW' | 'MID' | 'HIGH'

/** Negative, zero or positive: the order of siblings. Equal keys are ordered by GUID. */
export const compareKeys = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** A key between two others: "" lies before every key, null after every key. */
export function keyBetween(lo: string, hi: string | null, bias: KeyBias = 'MID'): string {
  let key = ''
  let upper = hi
  for (let i = 0; ; i++) {
    const low = digit(lo, i)
    const high = upper === null ? ABOVE_EVERY_DIGIT : digit(upper, i)
    if (low === high) {
      if (upper !== null && i >= lo.length && i >= upper.length) throw new Error('keyBetween: lo == hi')
      key += character(low)
    } else if (low > high) {
      throw new Error('keyBetween: lo > hi')
    } else if (high - low >= 2) {
      return key + character(bias === 'LOW' ? low + 1 : bias === 'HIGH' ? high - 1 : (low + high) >> 1)
    } else {
      // what starts with this digit already lies below hi
      key += character(low)
      upper = null
    }
  }
}

/** Several keys between two others, ascending and spread evenly. */
export function keysBetween(lo: string, hi: string | null, n: number): string[] {
  if (n <= 0) return []
  const keys: string[] = []
  if (hi === null) {
    for (let last = lo; keys.length < n; ) keys.push((last = keyBetween(last, null, 'LOW')))
    return keys
  }
  if (lo === '') {
    for (let next = hi; keys.length < n; ) keys.push((next = keyBetween('', next, 'HIGH')))
    return keys.reverse()
  }
  const left = (n - 1) >> 1
  const middle = keyBetween(lo, hi)
  return [...keysBetween(lo, middle, left), middle, ...keysBetween(middle, hi, n - 1 - left)]
}

/** A key to append with: after the last sibling's, or the first key after "". */
export const keyAfter = (key: string): string => keyBetween(key, null, 'LOW')

/** Other programs' files may hold letters that are no digits. */
const digit = (key: string, i: number) =>
  i < key.length ? Math.max(0, Math.min(ABOVE_EVERY_DIGIT - 1, key.charCodeAt(i) - FIRST_CODE)) : 0
const character = (value: number) => String.fromCharCode(FIRST_CODE + value)
