// Position keys are short texts that determine the order of siblings. Another key fits between any two, so inserting a
// node changes no other node.
// Each character is a digit from 1 ("!") to 94 ("~"). Digit 0 is the space character and never ends a key.

const FIRST_CODE = 32
const ABOVE_EVERY_DIGIT = 95

export type KeyBias = 'LOW' | 'MID' | 'HIGH'

/**
 * Compares the position keys of two siblings, for sorting. Returns 0 for equal keys; nodes are then ordered by GUID.
 */
export const comparePositionKeys = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/**
 * Returns a key between two others. For a key before all others, pass "" as `lowerKey`. For a key after all others,
 * pass null as `upperKey`.
 */
export function keyBetween(lowerKey: string, upperKey: string | null, bias: KeyBias = 'MID'): string {
  let key = ''
  let upper = upperKey
  for (let i = 0; ; i++) {
    const low = digitAt(lowerKey, i)
    const high = upper === null ? ABOVE_EVERY_DIGIT : digitAt(upper, i)
    if (low === high) {
      if (upper !== null && i >= lowerKey.length && i >= upper.length) throw new Error('keyBetween: lo == hi')
      key += characterOfDigit(low)
    } else if (low > high) {
      throw new Error('keyBetween: lo > hi')
    } else if (high - low >= 2) {
      return key + characterOfDigit(bias === 'LOW' ? low + 1 : bias === 'HIGH' ? high - 1 : (low + high) >> 1)
    } else {
      // Every key that starts with this digit is lower than `upper`, so the following digits have no upper limit.
      key += characterOfDigit(low)
      upper = null
    }
  }
}

/** Returns `count` keys between two others, in ascending order. */
export function keysBetween(lower: string, upper: string | null, count: number): string[] {
  if (count <= 0) return []
  const keys: string[] = []
  if (upper === null) {
    for (let last = lower; keys.length < count; ) keys.push((last = keyBetween(last, null, 'LOW')))
    return keys
  }
  if (lower === '') {
    for (let next = upper; keys.length < count; ) keys.push((next = keyBetween('', next, 'HIGH')))
    return keys.reverse()
  }
  const left = (count - 1) >> 1
  const middle = keyBetween(lower, upper)
  return [...keysBetween(lower, middle, left), middle, ...keysBetween(middle, upper, count - 1 - left)]
}

/** Returns a key for appending a node after the last sibling, whose key is given. Without siblings, pass "". */
export const keyAfter = (key: string): string => keyBetween(key, null, 'LOW')

/**
 * Returns the value of a key's digit. Files of other programs may contain characters that aren't valid digits; these
 * are clamped to the nearest one.
 */
const digitAt = (key: string, i: number) =>
  i < key.length ? Math.max(0, Math.min(ABOVE_EVERY_DIGIT - 1, key.charCodeAt(i) - FIRST_CODE)) : 0
const characterOfDigit = (value: number) => String.fromCharCode(FIRST_CODE + value)
