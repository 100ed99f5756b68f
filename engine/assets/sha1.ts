/**
 * Returns the SHA-1 hash of a text in hexadecimal. Unlike the browser's digest function, this one isn't asynchronous.
 */
export const sha1Hex = (text: string): string =>
  Array.from(sha1Bytes(new TextEncoder().encode(text)), (byte) => byte.toString(16).padStart(2, '0')).join('')

export function sha1Bytes(bytes: Uint8Array): Uint8Array {
  // Rounds up to whole 64-byte blocks with room for the 0x80 byte and the 8-byte length: 55 bytes
  // give (63 >> 6) + 1 = 1 block, but 56 give (64 >> 6) + 1 = 2.
  const blocks = new Uint8Array((((bytes.length + 8) >> 6) + 1) << 6)
  blocks.set(bytes)
  blocks[bytes.length] = 0x80
  const view = new DataView(blocks.buffer)
  // The length in bits takes 64 bits. The shift below keeps only the low 32, so the high half
  // comes from a division: bytes * 8 / 2 ** 32 is bytes / 2 ** 29.
  view.setUint32(blocks.length - 8, Math.floor(bytes.length / 2 ** 29))
  view.setUint32(blocks.length - 4, bytes.length << 3)
  const w = new Int32Array(80)
  let [h0, h1, h2, h3, h4] = [0x67452301, 0xefcdab89 | 0, 0x98badcfe | 0, 0x10325476, 0xc3d2e1f0 | 0]
  for (let at = 0; at < blocks.length; at += 64) {
    for (let i = 0; i < 16; i++) w[i] = view.getInt32(at + i * 4)
    for (let i = 16; i < 80; i++) {
      const x = w[i - 3]! ^ w[i - 8]! ^ w[i - 14]! ^ w[i - 16]!
      w[i] = (x << 1) | (x >>> 31)
    }
    let a = h0
    let b = h1
    let c = h2
    let d = h3
    let e = h4
    for (let i = 0; i < 80; i++) {
      let mixed: number
      if (i < 20) mixed = (((b & c) | (~b & d)) + 0x5a827999) | 0
      else if (i < 40) mixed = ((b ^ c ^ d) + 0x6ed9eba1) | 0
      else if (i < 60) mixed = (((b & c) | (b & d) | (c & d)) - 0x70e44324) | 0
      else mixed = ((b ^ c ^ d) - 0x359d3e2a) | 0
      const next = (((a << 5) | (a >>> 27)) + mixed + e + w[i]!) | 0
      e = d
      d = c
      c = (b << 30) | (b >>> 2)
      b = a
      a = next
    }
    h0 = (h0 + a) | 0
    h1 = (h1 + b) | 0
    h2 = (h2 + c) | 0
    h3 = (h3 + d) | 0
    h4 = (h4 + e) | 0
  }
  // The result overwrites the start of the padded input, which is possible only now that the loop
  // has read all blocks. `DataView` writes big-endian by default.
  for (const [i, h] of [h0, h1, h2, h3, h4].entries()) view.setInt32(i * 4, h)
  return blocks.slice(0, 20)
}
