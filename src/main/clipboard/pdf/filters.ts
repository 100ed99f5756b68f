/*
 * Decodes the hexadecimal and base 85 text of PDF streams into bytes.
 */
import { WHITE_SPACE } from './lexer.ts'

const code = (char: string) => char.charCodeAt(0)

export function decodeAsciiHex(bytes: Uint8Array): Uint8Array {
  const out: number[] = []
  let high = -1
  for (const byte of bytes) {
    if (byte === code('>')) break
    const nibble = Number.parseInt(String.fromCharCode(byte), 16)
    // White space and other characters that aren't digits are skipped.
    if (Number.isNaN(nibble)) continue
    if (high < 0) high = nibble
    else {
      out.push(high * 16 + nibble)
      high = -1
    }
  }
  // A last digit without a partner is the high half of a byte, so "7>" gives 0x70.
  if (high >= 0) out.push(high * 16)
  return Uint8Array.from(out)
}

export function decodeAscii85(bytes: Uint8Array): Uint8Array {
  const out: number[] = []
  let group: number[] = []
  const write = (count: number) => {
    const value = group.reduce((sum, digit) => sum * 85 + digit, 0) % 2 ** 32
    for (let i = 0; i < count; i++) out.push(Math.floor(value / 256 ** (3 - i)) & 255)
    group = []
  }
  const start = bytes[0] === code('<') && bytes[1] === code('~') ? 2 : 0
  for (const byte of bytes.subarray(start)) {
    if (byte === code('~')) break
    if (WHITE_SPACE.has(byte)) continue
    if (byte === code('z') && group.length === 0) out.push(0, 0, 0, 0)
    else if (group.push(byte - 33) === 5) write(4)
  }
  const rest = group.length
  if (rest > 1) {
    // A short last group is filled up with the highest digit, 84, and gives one byte fewer than it
    // had digits: three digits give two bytes.
    while (group.length < 5) group.push(84)
    write(rest - 1)
  }
  return Uint8Array.from(out)
}
