/**
 * Reads the whole body of a response. As soon as it is known to exceed `maxBytes`, throws the error from
 * `createTooLargeError`.
 */
export async function readBodyWithLimit(
  response: Response,
  maxBytes: number,
  createTooLargeError: () => Error,
): Promise<Uint8Array> {
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel()
    throw createTooLargeError()
  }
  const chunks: Uint8Array[] = []
  let length = 0
  const reader = response.body?.getReader()
  while (reader) {
    const { done, value } = await reader.read()
    if (done) break
    length += value.length
    if (length > maxBytes) {
      await reader.cancel()
      throw createTooLargeError()
    }
    chunks.push(value)
  }
  return new Uint8Array(Buffer.concat(chunks))
}
