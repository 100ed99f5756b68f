/**
 * The letter that a shortcut means, in lower case: the one printed on the key, or where the keyboard writes another
 * script the Latin one of its place. A Turkish I has no dot.
 */
export function latinKey({ key, code }: { key: string; code: string }): string {
  const letter = key.toLowerCase()
  if (letter === 'ı') return 'i'
  const isForeign = /^\p{L}$/u.test(letter) && !/\p{Script=Latin}/u.test(letter)
  return (isForeign && /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase()) || letter
}
