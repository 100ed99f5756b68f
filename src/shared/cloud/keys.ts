const ID = /^[\w-]{1,64}$/
const ROOM_KEY = /^[\w-]{6,64}$/
/** The format of a file's key on the user's device. */
const LOCAL_KEY = /^[0-9A-Za-z]{22}$/
const LETTERS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'

export const SHA1 = /^[0-9a-f]{40}$/

export const isId = (text: string): boolean => ID.test(text)

/**
 * Whether a text is the key of a file in the cloud. Cloud keys never look like local ones, so a link shows
 * which kind of key it contains.
 */
export const isRoomKey = (text: string): boolean => ROOM_KEY.test(text) && !LOCAL_KEY.test(text)

/** Fills an array with random bytes, like `crypto.getRandomValues`. */
type Random = (bytes: Uint8Array<ArrayBuffer>) => unknown

/** Returns random letters and digits, each with the same probability. */
export function randomLettersAndDigits(length: number, fillRandomBytes: Random): string {
  let text = ''
  const bytes = new Uint8Array(length * 2)
  while (text.length < length) {
    fillRandomBytes(bytes)
    // skip bytes from 248 on: 248 is the largest multiple of 62, and with the remaining bytes, some characters would be
    // more likely than others
    for (const byte of bytes) if (byte < 248 && text.length < length) text += LETTERS[byte % 62]
  }
  return text
}

/**
 * Creates a cloud key for a new file. `base` is the file's local key, or "file" if it has none. Any user who knows the
 * key can use the file's link, so a base that can be guessed gets a longer random part.
 */
export function generateRoomKey(base: string, random: Random): string {
  return `${base}-${randomLettersAndDigits(LOCAL_KEY.test(base) ? 6 : 22, random)}`
}
