import { readCanvasChunks, writeCanvasChunks } from '../../../shared/container/index.ts'
import { isObject } from '../../../shared/json.ts'
import { splitSessionId } from '../../../shared/schema/index.ts'

/** The last batch of each session that drew in a document. Those of long ago are forgotten. */
export type Drawn = Record<string, number>

/** Beside the document a room learns who drew in it: by that a copy out of a backup knows whether it is older. */
export function withDrawn(document: Uint8Array, drawn: Drawn): Uint8Array {
  const container = readCanvasChunks(document)
  const chunk = new TextEncoder().encode(JSON.stringify(drawn))
  return writeCanvasChunks({ ...container, chunks: [...container.chunks.slice(0, 2), chunk] })
}

/** Null where earlier builds stored the document. */
export function drawnIn(document: Uint8Array): Drawn | null {
  try {
    const chunk = readCanvasChunks(document).chunks[2]
    const drawn = chunk && JSON.parse(new TextDecoder().decode(chunk))
    return isObject(drawn) ? (drawn as Drawn) : null
  } catch {
    return null
  }
}

/** Whether one document came of the other: all that was drawn in the older one is in its past. */
export const cameOf = (newer: Drawn, older: Drawn): boolean =>
  Object.entries(older).every(([id, last]) => {
    if (last === 0) return true
    if (newer[id] !== undefined) return newer[id] >= last
    const { deviceOrdinal, n } = splitSessionId(Number(id))
    const others = Object.keys(newer).map((each) => splitSessionId(Number(each)))
    const ofDevice = others.filter((each) => each.deviceOrdinal === deviceOrdinal)
    return ofDevice.length > 0 && ofDevice.every((each) => each.n > n)
  })
