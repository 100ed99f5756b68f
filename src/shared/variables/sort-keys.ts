/**
 * Sort keys work like fractions: each character is a digit after the decimal point, and a space is 0. They can be
 * compared as texts, also with the keys that documents already contain.
 */
const FIRST_CHARACTER_CODE = 32
const BASE = 95

/** Returns a key in the middle between two others. `b` is null at the end of the list. */
export function sortKeyBetween(a: string, b: string | null): string {
  const n = Math.max(a.length, b?.length ?? 0) + 1
  const digits = new Array<number>(n).fill(0)
  let carry = 0
  for (let i = n - 1; i >= 0; i--) {
    const sum = digitOf(a, i) + (b === null ? 0 : digitOf(b, i)) + carry
    digits[i] = sum % BASE
    carry = Math.floor(sum / BASE)
  }
  let remainder = carry + (b === null ? 1 : 0)
  for (let i = 0; i < n; i++) {
    const value = remainder * BASE + digits[i]
    digits[i] = Math.floor(value / 2)
    remainder = value % 2
  }
  if (remainder) digits.push(Math.floor(BASE / 2))
  while (digits.length > 1 && digits[digits.length - 1] === 0) digits.pop()
  return String.fromCharCode(...digits.map((digit) => digit + FIRST_CHARACTER_CODE))
}

const digitOf = (key: string, i: number) =>
  i < key.length ? Math.min(BASE - 1, Math.max(0, key.charCodeAt(i) - FIRST_CHARACTER_CODE)) : 0

/** Compares items by their sort keys. Items with the same key keep their order. */
export const compareSortKeys = (a: { sortPosition: string }, b: { sortPosition: string }) =>
  a.sortPosition < b.sortPosition ? -1 : a.sortPosition > b.sortPosition ? 1 : 0
