// Most texts in a document are short, consist of ASCII characters and are repeated, such as "Rectangle" or "Semi Bold".
// This file decodes and caches them itself, which is faster than calling `TextDecoder` and doesn't create a new string
// each time.

const SHORT = 32
const SLOTS = 4096
const known: string[] = new Array(SLOTS).fill('')
// U+FEFF at the start belongs to the text, so the decoder must not remove it as a byte order mark.
const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
const encoder = new TextEncoder()

/** Returns the position of the 0 byte that ends a text, or -1. */
export function findEndOfText(data: Uint8Array, start: number): number {
  const near = Math.min(start + SHORT, data.length)
  for (let at = start; at < near; at++) if (data[at] === 0) return at
  return data.indexOf(0, near)
}

/** Decodes the text from `start` to the 0 byte at `end`. */
export function decodeText(data: Uint8Array, start: number, end: number): string {
  const length = end - start
  if (length === 0) return ''
  if (length > SHORT) return decoder.decode(data.subarray(start, end))
  let hash = length
  let bits = 0
  for (let i = start; i < end; i++) {
    const byte = data[i]
    hash = Math.imul(hash, 31) + byte
    bits |= byte
  }
  if (bits > 127) return decoder.decode(data.subarray(start, end))
  const slot = (hash ^ (hash >>> 12)) & (SLOTS - 1)
  const candidate = known[slot]
  if (candidate.length === length && matchesBytes(candidate, data, start)) return candidate
  return (known[slot] = decodeAscii(data, start, end))
}

function matchesBytes(text: string, data: Uint8Array, start: number): boolean {
  for (let i = 0; i < text.length; i++) if (text.charCodeAt(i) !== data[start + i]) return false
  return true
}

function decodeAscii(data: Uint8Array, start: number, end: number): string {
  let text = ''
  let i = start
  for (; i + 4 <= end; i += 4) text += String.fromCharCode(data[i], data[i + 1], data[i + 2], data[i + 3])
  for (; i < end; i++) text += String.fromCharCode(data[i])
  return text
}

/**
 * Writes a text and the 0 byte that ends it, and returns the next position. `data` must have space for three bytes per
 * UTF-16 code unit.
 */
export function encodeText(text: string, data: Uint8Array, start: number): number {
  let at = start
  if (text.length <= SHORT) {
    for (let i = 0; i < text.length; i++) {
      const code = text.charCodeAt(i)
      if (code === 0 || code > 127) return encodeUtf8Text(text, data, start)
      data[at++] = code
    }
  } else {
    return encodeUtf8Text(text, data, start)
  }
  data[at] = 0
  return at + 1
}

function encodeUtf8Text(text: string, data: Uint8Array, start: number): number {
  // A 0 within the text would end it early and corrupt the data that follows.
  const safe = text.includes('\0') ? text.replaceAll('\0', '\ufffd') : text
  const end = start + encoder.encodeInto(safe, data.subarray(start)).written
  data[end] = 0
  return end + 1
}
