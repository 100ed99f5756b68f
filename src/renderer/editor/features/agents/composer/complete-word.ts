/**
 * Finds and completes the word that the user is typing: the name of a skill after "/", or of a team member after "@".
 */

export interface TypedWord {
  /** The index of the "/" or "@". */
  start: number
  end: number
  /** The text between the "/" or "@" and the caret. */
  query: string
}
export interface EditedText {
  text: string
  caret: number
}

const WORD_BEFORE_CARET = {
  '/': /(?:^|\s)\/([\p{L}\d-]*)$/u,
  '@': /(?:^|\s)@([\p{L}\d-]*)$/u,
}

export function findPrefixedWord(text: string, caret: number, prefix: '/' | '@'): TypedWord | null {
  const [, query] = WORD_BEFORE_CARET[prefix].exec(text.slice(0, caret)) ?? []
  if (query === undefined) return null
  const [rest = ''] = /^[\p{L}\d-]*/u.exec(text.slice(caret)) ?? []
  return { start: caret - query.length - 1, end: caret + rest.length, query }
}

/**
 * Replaces the word that is being typed with a name and its prefix. If `word` is null, adds the name at the start of
 * the text.
 */
export function insertPrefixedName(
  text: string,
  word: TypedWord | null,
  prefix: '/' | '@',
  name: string,
): EditedText {
  const before = `${text.slice(0, word?.start ?? 0)}${prefix}${name} `
  return { text: before + text.slice(word?.end ?? 0).replace(/^ +/, ''), caret: before.length }
}

/** Returns the entries whose name contains the query. Names that start with it come first. */
export function filterByName<T>(list: readonly T[], query: string, nameOf: (one: T) => string): T[] {
  // Turkish keyboards produce "ı" and "İ", but names contain only "i"
  const wanted = query.toLowerCase().replaceAll('\u0307', '').replaceAll('ı', 'i')
  const rank = (one: T) => {
    const at = nameOf(one).toLowerCase().indexOf(wanted)
    return at < 0 ? 2 : Math.sign(at)
  }
  return list.filter((one) => rank(one) < 2).sort((a, b) => rank(a) - rank(b))
}
