/** Size of the pieces in which a body is sent, in bytes. The progress is reported after each. */
const CHUNK_BYTES = 256 * 1024

/** Creates a request body that reports how many bytes were sent. */
export function createProgressBody(
  bytes: Uint8Array,
  onSent: (sent: number) => void,
): ReadableStream<Uint8Array> {
  let sent = 0
  return new ReadableStream({
    pull(stream) {
      if (sent === bytes.length) return stream.close()
      const slice = bytes.subarray(sent, sent + CHUNK_BYTES)
      stream.enqueue(slice)
      sent += slice.length
      onSent(sent)
    },
  })
}

/** Reads the body of a response and reports how many bytes have arrived. Throws if the connection breaks. */
export async function readWithProgress(
  answer: Response,
  onReceived: (bytes: number) => void,
): Promise<Uint8Array> {
  const pieces: Uint8Array[] = []
  let received = 0
  if (answer.body) {
    const reader = answer.body.getReader()
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      pieces.push(next.value)
      received += next.value.length
      onReceived(received)
    }
  }
  if (pieces.length === 1) return pieces[0]!
  const bytes = new Uint8Array(received)
  let at = 0
  for (const piece of pieces) {
    bytes.set(piece, at)
    at += piece.length
  }
  return bytes
}
