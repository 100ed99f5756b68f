const ID = /^[\w-]{1,64}$/
const ROOM_KEY = /^[\w-]{6,64}$/
/** The form of a file's key on its own computer. */
const LOCAL_KEY = /^[0-9A-Za-z]{22}$/
const LETTERS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'

export const SHA1 = /^[0-9a-f]{40}$/

export const isId = (text: string): boolean => ID.test(text)

/** A file's key in the cloud. It never looks like a local one, so that a link says which of the two it names. */
export const isRoomKey = (text: string): boolean => ROOM_KEY.test(text) && !LOCAL_KEY.test(text)

/** Fills the bytes: `crypto.getRandomValues`. */
type Random = (bytes: Uint8Array<ArrayBuffer>) => unknown

/** Random letters and digits, each equally likely. */
export function randomText(length: number, random: Random): string {
  let text = ''
  const bytes = new Uint8Array(length * 2)
  while (text.length < length) {
    random(bytes)
    // 248 is the last multiple of 62: beyond it the first letters would come more often
    for (const byte of bytes) if (byte < 248 && text.length < length) text += LETTERS[byte % 62]
  }
  return text
}

/**
 * A new cloud key for a file about to be registered: `base` is its local key, or "file" where it has none yet.
 * The key is the secret of the file's link, so what it adds to a base that everybody can guess is long.
 */
export function newRoomKey(base: string, random: Random): string {
  return `${base}-${randomText(LOCAL_KEY.test(base) ? 6 : 22, random)}`
}
