/**
 * Number of compressed bytes that are processed before the size of the result is checked again. They can expand about
 * 1,000 times, to 4 MB.
 */
const CHUNK_SIZE = 4096

/**
 * Decompresses bytes from outside, such as an image file, where a few kilobytes may expand to gigabytes. Returns null
 * as soon as the result gets longer than `maxLength`. Throws if the bytes are damaged.
 */
export async function decompress(
  bytes: Uint8Array,
  format: CompressionFormat,
  maxLength: number,
): Promise<ArrayBuffer | null> {
  const { readable, writable } = new DecompressionStream(format)
  const writer = writable.getWriter()
  const write = async () => {
    for (let at = 0; at < bytes.length; at += CHUNK_SIZE)
      await writer.write(bytes.subarray(at, at + CHUNK_SIZE) as Uint8Array<ArrayBuffer>)
    await writer.close()
  }
  // errors caused by damaged bytes are thrown by the reader below
  write().catch(() => {})
  const parts: Uint8Array<ArrayBuffer>[] = []
  let length = 0
  for (const reader = readable.getReader(); ; ) {
    const { done, value } = await reader.read()
    if (done) return new Blob(parts).arrayBuffer()
    length += value.length
    if (length > maxLength) {
      await reader.cancel()
      return null
    }
    parts.push(value)
  }
}
