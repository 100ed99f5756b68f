/** The word at the caret, after "/" a skill's and after "@" a member's, and what takes its place. */

export interface Typed {
  /** Of its sign. */
  start: number
  end: number
  /** What follows the sign, up to the caret. */
  query: string
}
export interface Edited {
  text: string
  caret: number
}

const BEFORE = {
  '/': /(?:^|\s)\/([\p{L}\d-]*)$/u,
  '@': /(?:^|\s)@([\p{L}\d-]*)$/u,
}

export function typedWord(text: string, caret: number, sign: '/' | '@'): Typed | null {
  const [, query] = BEFORE[sign].exec(text.slice(0, caret)) ?? []
  if (query === undefined) return null
  const [rest = ''] = /^[\p{L}\d-]*/u.exec(text.slice(caret)) ?? []
  return { start: caret - query.length - 1, end: caret + rest.length, query }
}

/** Puts a name where its word was begun; without one, before the whole text. */
export function withName(text: string, word: Typed | null, sign: '/' | '@', name: string): Edited {
  const before = `${text.slice(0, word?.start ?? 0)}${sign}${name} `
  return { text: before + text.slice(word?.end ?? 0).replace(/^ +/, ''), caret: before.length }
}

/** Those whose name begins with what is typed come first, then those that hold it. */
export function matching<T>(list: readonly T[], query: string, nameOf: (one: T) => string): T[] {
  // names hold no dotless letters, whatever the keyboard gives
  const wanted = query.toLowerCase().replaceAll('\u0307', '').replaceAll('ı', 'i')
  const rank = (one: T) => {
    const at = nameOf(one).toLowerCase().indexOf(wanted)
    return at < 0 ? 2 : Math.sign(at)
  }
  return list.filter((one) => rank(one) < 2).sort((a, b) => rank(a) - rank(b))
}
