// Request body for updating or merging a branch: the length of the JSON fields, the fields, and the encoded
// change.

export interface Envelope {
  /** Numbers of the last frames of the main file and of the branch that the client knew when it computed the change. */
  mainSeq: number
  branchSeq: number
  /** Title of the version that the merge creates. */
  title?: string
  description?: string
  /** SHA-1 of the schema in which the change is encoded. */
  schema?: string
}

export function packEnvelope(fields: Envelope, changeBytes: Uint8Array): Uint8Array {
  const json = new TextEncoder().encode(JSON.stringify(fields))
  const bytes = new Uint8Array(4 + json.length + changeBytes.length)
  new DataView(bytes.buffer).setUint32(0, json.length)
  bytes.set(json, 4)
  bytes.set(changeBytes, 4 + json.length)
  return bytes
}

/**
 * Splits a request body into JSON fields and change, or returns null if it is malformed. The fields aren't
 * validated yet.
 */
export function unpackEnvelope(bytes: Uint8Array): { words: unknown; batch: Uint8Array } | null {
  if (bytes.length < 4) return null
  const end = 4 + new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength).getUint32(0)
  if (end > bytes.length) return null
  try {
    return { words: JSON.parse(new TextDecoder().decode(bytes.subarray(4, end))), batch: bytes.subarray(end) }
  } catch {
    return null
  }
}
