/** How many bytes are turned into characters at once: more would overflow the stack of a call. */
const SLICE = 32768

export function bytesToBase64(bytes: Uint8Array): string {
  let text = ''
  for (let i = 0; i < bytes.length; i += SLICE) {
    text += String.fromCharCode(...bytes.subarray(i, i + SLICE))
  }
  return btoa(text)
}

/** Throws on text that is no base64. */
export function base64ToBytes(text: string): Uint8Array {
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  for (let i = 0; i < bytes.length; i++) bytes[i] = characters.charCodeAt(i)
  return bytes
}
