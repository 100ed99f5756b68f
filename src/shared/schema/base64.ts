/** Number of bytes that are converted to characters in one call. More arguments would overflow the call stack. */
const CONVERTED_AT_ONCE = 32768

/** The native conversions of newer JavaScript engines, which are many times faster. Older engines don't have them. */
const Native = Uint8Array as { fromBase64?(text: string): Uint8Array; prototype: { toBase64?(): string } }

export function bytesToBase64(bytes: Uint8Array): string {
  if (Native.prototype.toBase64) return Native.prototype.toBase64.call(bytes)
  let text = ''
  for (let i = 0; i < bytes.length; i += CONVERTED_AT_ONCE) {
    text += String.fromCharCode(...bytes.subarray(i, i + CONVERTED_AT_ONCE))
  }
  return btoa(text)
}

const SIGNS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
/** The two base64 characters for each 12-bit value, with the first character in the lower byte. */
const CHARACTER_PAIRS = Uint16Array.from(
  { length: 1 << 12 },
  (_, bits) => SIGNS.charCodeAt(bits >> 6) | (SIGNS.charCodeAt(bits & 63) << 8),
)

/**
 * Encodes bytes as base64 and returns the text as ASCII bytes. When writing files, this avoids creating a long string
 * and encoding it.
 */
export function bytesToBase64Ascii(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const text = new Uint8Array(Math.ceil(bytes.length / 3) * 4)
  const pairs = new Uint16Array(text.buffer)
  const whole = bytes.length - (bytes.length % 3)
  let to = 0
  for (let at = 0; at < whole; at += 3) {
    pairs[to++] = CHARACTER_PAIRS[(bytes[at] << 4) | (bytes[at + 1] >> 4)]
    pairs[to++] = CHARACTER_PAIRS[((bytes[at + 1] & 15) << 8) | bytes[at + 2]]
  }
  const rest = bytesToBase64(bytes.subarray(whole))
  for (let i = 0; i < rest.length; i++) text[to * 2 + i] = rest.charCodeAt(i)
  return text
}

/** Decodes base64. Throws if the text isn't valid. */
export function base64ToBytes(text: string): Uint8Array {
  if (Native.fromBase64) return Native.fromBase64(text)
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  for (let i = 0; i < bytes.length; i++) bytes[i] = characters.charCodeAt(i)
  return bytes
}
