/** Reads email addresses that users type or paste. */

const EMAIL = /^[^\s@,;<>]+@[^\s@,;<>]+\.[^\s@,;<>]+$/

export const isEmail = (text: string): boolean => EMAIL.test(text)

/**
 * Matches one part of a pasted list: a quoted name, an address in angle brackets (the closing one may still be
 * missing), separators between people, or a word.
 */
const PART = /"([^"]*)"|<\s*([^\s,;<>]*)\s*>?|([,;\r\n]+)|([^\s,;<>"]+)/g

/**
 * Returns the addresses in a list such as `Ada Lovelace <ada@example.com>, bo@example.com`, each once. Text
 * that isn't an address is returned as well, so that the user can correct it.
 */
export function splitEmailList(text: string): string[] {
  const found: string[] = []
  let personFrom = 0
  for (const [, quoted, address, separator, word] of text.matchAll(PART)) {
    if (address) {
      // the words before an address in angle brackets are the person's name, unless they are addresses
      // themselves
      const before = found.splice(personFrom).filter(isEmail)
      found.push(...before, address)
    } else if (quoted || word) found.push((quoted || word)!.trim())
    if (address || separator) personFrom = found.length
  }
  return [...new Set(found.filter(Boolean))]
}
