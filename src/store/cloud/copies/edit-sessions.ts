import { readCanvasChunks, writeCanvasChunks } from '../../../shared/container/index.ts'
import { isObject } from '../../../shared/json.ts'
import { splitSessionId } from '../../../shared/schema/index.ts'

/**
 * The number of the last change by each edit session that changed a document, by session id. Sessions from long ago may
 * be missing.
 */
export type EditSessions = Record<string, number>

/**
 * Adds to a document which edit sessions have changed it, before it is uploaded. If a device is later restored from a
 * backup, it can tell by this which of its changes the service has.
 */
export function addEditSessions(document: Uint8Array, editSessions: EditSessions): Uint8Array {
  const container = readCanvasChunks(document)
  const chunk = new TextEncoder().encode(JSON.stringify(editSessions))
  return writeCanvasChunks({ ...container, chunks: [...container.chunks.slice(0, 2), chunk] })
}

/**
 * Reads which edit sessions have changed a document from the service. Returns null if an earlier version of the
 * application stored it.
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
 * Whether the document `newer` contains all changes of `older`, judging by the edit sessions that changed them. If
 * `newer` lacks a session, it may have forgotten it: then it has only later sessions of the same device.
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
