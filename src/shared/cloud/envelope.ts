// What an update or a merge of a branch sends: a few words as JSON behind their length, then the change itself.

export interface Envelope {
  /** The last frame of each room that whoever merges looked at. */
  mainSeq: number
  branchSeq: number
  /** Of the version that a merge makes. */
  title?: string
  description?: string
  /** SHA-1 of the schema that the change was written under. */
  schema?: string
}

export function packEnvelope(words: Envelope, batch: Uint8Array): Uint8Array {
  const json = new TextEncoder().encode(JSON.stringify(words))
  const bytes = new Uint8Array(4 + json.length + batch.length)
  new DataView(bytes.buffer).setUint32(0, json.length)
  bytes.set(json, 4)
  bytes.set(batch, 4 + json.length)
  return bytes
}

/** Null for what isn't one; nobody looked at the words yet. */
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
