/** Bytes of a body between two reports. */
const SLICE = 256 * 1024

/** A request's body that tells how much of it was taken. */
export function countedBody(bytes: Uint8Array, onSent: (sent: number) => void): ReadableStream<Uint8Array> {
  let sent = 0
  return new ReadableStream({
    pull(stream) {
      if (sent === bytes.length) return stream.close()
      const slice = bytes.subarray(sent, sent + SLICE)
      stream.enqueue(slice)
      sent += slice.length
      onSent(sent)
    },
  })
}

/** An answer's body, with a count of what came so far. Fails as the network does. */
export async function readCounting(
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
