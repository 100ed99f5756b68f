/** Email addresses as people type and paste them. */

const EMAIL = /^[^\s@,;<>]+@[^\s@,;<>]+\.[^\s@,;<>]+$/

export const isEmail = (text: string): boolean => EMAIL.test(text)

/** A name in quotes, an address in angle brackets that may not be closed yet, what separates people, or a word. */
const PART = /"([^"]*)"|<\s*([^\s,;<>]*)\s*>?|([,;\r\n]+)|([^\s,;<>"]+)/g

/**
 * The addresses in a list such as `Ada Lovelace <ada@example.com>, bo@example.com`, each once. What is none stays among
 * them, so that its writer can mend it.
 */
export function addressesIn(text: string): string[] {
  const found: string[] = []
  let personFrom = 0
  for (const [, quoted, address, separator, word] of text.matchAll(PART)) {
    if (address) {
      // the words before it are its name, but for addresses with only a space between them
      const before = found.splice(personFrom).filter(isEmail)
      found.push(...before, address)
    } else if (quoted || word) found.push((quoted || word)!.trim())
    if (address || separator) personFrom = found.length
  }
  return [...new Set(found.filter(Boolean))]
}
