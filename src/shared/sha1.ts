/**
 * Computes a SHA-1 digest with 32-bit integer arithmetic. The input is copied into a zero-filled
 * buffer, and each block of 64 bytes is expanded to 80 words and mixed into five state words,
 * which carry over to the next block.
 */
const rotateLeft = (value: number, bitCount: number) => (value << bitCount) | (value >>> (32 - bitCount))

/**
 * Returns the SHA-1 digest as 40 hexadecimal digits. Unlike the browser's `crypto.subtle.digest`, it is synchronous.
 */
export function sha1(bytes: Uint8Array): string {
  // Leaves room for the 0x80 byte and the 8-byte length: 55 bytes fit in 64, but 56 need 128.
  const padded = new Uint8Array(((bytes.length + 8) >> 6) * 64 + 64)
  padded.set(bytes)
  padded[bytes.length] = 0x80
  const view = new DataView(padded.buffer)
  // The upper half of the length in bits: bytes * 8 / 2 ** 32.
  view.setUint32(padded.length - 8, Math.floor(bytes.length / 2 ** 29))
  view.setUint32(padded.length - 4, (bytes.length << 3) >>> 0)
  const state = new Int32Array([0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0])
  const words = new Int32Array(80)
  for (let block = 0; block < padded.length; block += 64) {
    for (let i = 0; i < 16; i++) words[i] = view.getInt32(block + i * 4)
    for (let i = 16; i < 80; i++)
      words[i] = rotateLeft(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1)
    let [a, b, c, d, e] = state
    for (let i = 0; i < 80; i++) {
      const mixed =
        i < 20
          ? ((b & c) | (~b & d)) + 0x5a827999
          : i < 40
            ? (b ^ c ^ d) + 0x6ed9eba1
            : i < 60
              ? ((b & c) | (b & d) | (c & d)) + 0x8f1bbcdc
              : (b ^ c ^ d) + 0xca62c1d6
      const next = (rotateLeft(a, 5) + mixed + e + words[i]) | 0
      e = d
      d = c
      c = rotateLeft(b, 30)
      b = a
      a = next
    }
    // `Int32Array` wraps each sum to 32 bits.
    state[0] += a
    state[1] += b
    state[2] += c
    state[3] += d
    state[4] += e
  }
  // `>>> 0` makes negative words unsigned, which avoids a minus sign in the digits.
  return Array.from(state, (word) => (word >>> 0).toString(16).padStart(8, '0')).join('')
}
