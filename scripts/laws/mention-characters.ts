/**
 * The people who can be mentioned in comments. In a plain text field, each mention is replaced with a rare character,
 * because the browser also treats a mention as a single word.
 */
export const MENTION_CHARACTERS = { 'Ann Lee': '龘', Bo: '靐', Çağla: '齾' }
export type Person = keyof typeof MENTION_CHARACTERS

const NAMED = Object.entries(MENTION_CHARACTERS)

export const mentionsToCharacters = (text: string): string =>
  NAMED.reduce((now, [name, letter]) => now.replaceAll(`@${name}`, letter), text)

export const charactersToMentions = (text: string): string =>
  NAMED.reduce((now, [name, letter]) => now.replaceAll(letter, `@${name}`), text)
