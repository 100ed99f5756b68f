/** Documents shrink to a fifth or so. Room that is never written costs nothing. */
const ROOM = 8
/** The stream unpacks all that it is given at once: fed little by little, it gets by with the same few pieces. */
const FED = 32 * 1024

/** Unpacks raw deflate. The stream's own pieces are put together: a `Response` around it takes half as long again. */
export async function inflateRaw(bytes: Uint8Array): Promise<Uint8Array> {
  const stream = new DecompressionStream('deflate-raw')
  // what goes wrong here is thrown by the reader
  feed(stream.writable.getWriter(), bytes).catch(() => {})
  let whole = new Uint8Array(bytes.length * ROOM)
  let length = 0
  const reader = stream.readable.getReader()
  for (let read = await reader.read(); !read.done; read = await reader.read()) {
    const piece = read.value
    if (length + piece.length > whole.length) {
      const larger = new Uint8Array((length + piece.length) * 2)
      larger.set(whole.subarray(0, length))
      whole = larger
    }
    whole.set(piece, length)
    length += piece.length
    letGo(piece)
  }
  return whole.subarray(0, length)
}

async function feed(writer: WritableStreamDefaultWriter<BufferSource>, bytes: Uint8Array) {
  for (let at = 0; at < bytes.length; at += FED)
    await writer.write(bytes.subarray(at, at + FED) as BufferSource)
  await writer.close()
}

/** Frees a piece now and not with the next collection, where it has its memory to itself. */
function letGo({ buffer, byteLength }: Uint8Array) {
  if (buffer.byteLength === byteLength) (buffer as { transfer?(length: number): unknown }).transfer?.(0)
}
