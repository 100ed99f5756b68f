/** How many bytes are turned into characters at once: more would overflow the stack of a call. */
const SLICE = 32768

/** Newer runtimes do both themselves, many times faster. */
const Native = Uint8Array as { fromBase64?(text: string): Uint8Array; prototype: { toBase64?(): string } }

export function bytesToBase64(bytes: Uint8Array): string {
  if (Native.prototype.toBase64) return Native.prototype.toBase64.call(bytes)
  let text = ''
  for (let i = 0; i < bytes.length; i += SLICE) {
    text += String.fromCharCode(...bytes.subarray(i, i + SLICE))
  }
  return btoa(text)
}

/** Throws on text that is no base64. */
export function base64ToBytes(text: string): Uint8Array {
  if (Native.fromBase64) return Native.fromBase64(text)
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  for (let i = 0; i < bytes.length; i++) bytes[i] = characters.charCodeAt(i)
  return bytes
}
