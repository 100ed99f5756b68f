/** Who can be named in comments, each as one letter of the plain field: one that is a word by itself. */
export const PEOPLE = { 'Ann Lee': '龘', Bo: '靐', Çağla: '齾' }
export type Person = keyof typeof PEOPLE

const NAMED = Object.entries(PEOPLE)

export const asLetters = (text: string): string =>
  NAMED.reduce((now, [name, letter]) => now.replaceAll(`@${name}`, letter), text)

export const asNames = (text: string): string =>
  NAMED.reduce((now, [name, letter]) => now.replaceAll(letter, `@${name}`), text)
