import { joinBytes } from '../bytes.ts'

/**
 * One of several pieces of data in a request or response body. The body starts with the number of frames.
 * Each frame consists of the length of its head, the head as JSON including the `size` of the data, and the
 * data. Numbers are 32-bit little-endian integers.
 */
export interface Frame<Head extends object = Record<string, unknown>> {
  head: Head
  bytes: Uint8Array
}

const encodeUint32 = (value: number) => {
  const bytes = new Uint8Array(4)
  new DataView(bytes.buffer).setUint32(0, value, true)
  return bytes
}

/** Encodes the number of frames, which is the start of the body. */
export const encodeFrameCount = encodeUint32

/** Encodes the part of a frame before its data: the head's length and the head. */
export function encodeFrameHead(head: object, size: number): Uint8Array {
  const text = new TextEncoder().encode(JSON.stringify({ ...head, size }))
  return joinBytes([encodeUint32(text.length), text])
}

export const packFrames = (frames: readonly Frame<object>[]): Uint8Array =>
  joinBytes([
    encodeFrameCount(frames.length),
    ...frames.flatMap(({ head, bytes }) => [encodeFrameHead(head, bytes.length), bytes]),
  ])

/**
 * Splits a body into its frames. Returns null if it is malformed. Each frame's `bytes` are a view into the
 * body, not a copy.
 */
export function unpackFrames(bytes: Uint8Array): Frame[] | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const frames: Frame[] = []
  if (bytes.length < 4) return null
  let at = 4
  for (let left = view.getUint32(0, true); left > 0; left--) {
    if (at + 4 > bytes.length) return null
    const start = at + 4 + view.getUint32(at, true)
    if (start > bytes.length) return null
    const head = parseFrameHead(bytes.subarray(at + 4, start))
    const size = head?.size
    if (!head || !Number.isInteger(size) || (size as number) < 0 || start + (size as number) > bytes.length)
      return null
    at = start + (size as number)
    frames.push({ head, bytes: bytes.subarray(start, at) })
  }
  return frames
}

function parseFrameHead(bytes: Uint8Array): Record<string, unknown> | null {
  try {
    const head = JSON.parse(new TextDecoder().decode(bytes))
    return typeof head === 'object' ? head : null
  } catch {
    return null
  }
}
