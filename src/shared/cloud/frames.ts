import { joinBytes } from '../bytes.ts'

/**
 * Several pieces of bytes in one body: their count, then each with the length of its head, the head in JSON, which says
 * the piece's `size`, and the piece. Numbers are whole, of four bytes, the lowest first.
 */
export interface Frame<Head extends object = Record<string, unknown>> {
  head: Head
  bytes: Uint8Array
}

const number = (value: number) => {
  const bytes = new Uint8Array(4)
  new DataView(bytes.buffer).setUint32(0, value, true)
  return bytes
}

/** What stands before the first frame. */
export const frameCount = number

/** What stands before a frame's bytes. */
export function frameHead(head: object, size: number): Uint8Array {
  const text = new TextEncoder().encode(JSON.stringify({ ...head, size }))
  return joinBytes([number(text.length), text])
}

export const packFrames = (frames: readonly Frame<object>[]): Uint8Array =>
  joinBytes([
    frameCount(frames.length),
    ...frames.flatMap(({ head, bytes }) => [frameHead(head, bytes.length), bytes]),
  ])

/** Null where the bytes are no frames. They stay where they are: each frame's are a view of them. */
export function readFrames(bytes: Uint8Array): Frame[] | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const frames: Frame[] = []
  if (bytes.length < 4) return null
  let at = 4
  for (let left = view.getUint32(0, true); left > 0; left--) {
    if (at + 4 > bytes.length) return null
    const start = at + 4 + view.getUint32(at, true)
    if (start > bytes.length) return null
    const head = headFrom(bytes.subarray(at + 4, start))
    const size = head?.size
    if (!head || !Number.isInteger(size) || (size as number) < 0 || start + (size as number) > bytes.length)
      return null
    at = start + (size as number)
    frames.push({ head, bytes: bytes.subarray(start, at) })
  }
  return frames
}

function headFrom(bytes: Uint8Array): Record<string, unknown> | null {
  try {
    const head = JSON.parse(new TextDecoder().decode(bytes))
    return typeof head === 'object' ? head : null
  } catch {
    return null
  }
}
