/**
 * Returns the letter with which shortcuts identify a key press, in lower case. This is the letter printed on the key.
 * For other scripts, such as Cyrillic, it is the Latin letter at the same position. The Turkish "ı" counts as "i".
 */
export function toLatinKey({ key, code }: { key: string; code: string }): string {
  const letter = key.toLowerCase()
  if (letter === 'ı') return 'i'
  const isForeign = /^\p{L}$/u.test(letter) && !/\p{Script=Latin}/u.test(letter)
  return (isForeign && /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase()) || letter
}
