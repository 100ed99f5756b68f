import { readCanvasChunks, writeCanvasChunks } from '../../../shared/container/index.ts'
import { isObject } from '../../../shared/json.ts'
import { splitSessionId } from '../../../shared/schema/index.ts'

/**
 * The number of the last change by each edit session that changed a document, by session id. Sessions from long ago may
 * be missing.
 */
export type EditSessions = Record<string, number>

/**
 * Adds a list of the edit sessions that have changed a document, before the document is uploaded. If this device is
 * later restored from a backup, the list shows which of its changes the service already has.
 */
export function addEditSessions(document: Uint8Array, editSessions: EditSessions): Uint8Array {
  const container = readCanvasChunks(document)
  const chunk = new TextEncoder().encode(JSON.stringify(editSessions))
  return writeCanvasChunks({ ...container, chunks: [...container.chunks.slice(0, 2), chunk] })
}

/**
 * Reads the list of edit sessions that have changed a document from the service. Returns null if the document has no
 * such list, because an earlier version of the application uploaded it.
 */
export function readEditSessions(document: Uint8Array): EditSessions | null {
  try {
    const chunk = readCanvasChunks(document).chunks[2]
    const drawn = chunk && JSON.parse(new TextDecoder().decode(chunk))
    return isObject(drawn) ? (drawn as EditSessions) : null
  } catch {
    return null
  }
}

/**
 * Whether the document `newer` contains all changes of the document `older`, according to the edit sessions that
 * changed them. Old sessions may have been removed from the list of `newer`. So a missing session counts as contained
 * if `newer` has only later sessions of the same device.
 */
export const containsChangesOf = (newer: EditSessions, older: EditSessions): boolean =>
  Object.entries(older).every(([id, last]) => {
    if (last === 0) return true
    if (newer[id] !== undefined) return newer[id] >= last
    const { deviceOrdinal, n } = splitSessionId(Number(id))
    const others = Object.keys(newer).map((each) => splitSessionId(Number(each)))
    const ofDevice = others.filter((each) => each.deviceOrdinal === deviceOrdinal)
    return ofDevice.length > 0 && ofDevice.every((each) => each.n > n)
  })
