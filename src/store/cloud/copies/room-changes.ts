import { decodeServerChange } from '../../../shared/cloud/room.ts'
import type { NodeTable } from '../../../shared/document/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import type { CloudLinks } from '../links.ts'
import { parseJsonObject } from '../retry.ts'

/**
 * Downloads the changes of a shared file after the number `afterSeq` and applies them to a document. Stops at
 * `lastSeq`, or at the newest change. Returns the number of the last applied change. Calls `onApplied` after each
 * change.
 */
export async function downloadAndApplyChanges(
  links: CloudLinks,
  roomKey: string,
  table: NodeTable,
  afterSeq: number,
  lastSeq?: number,
  onApplied?: (seq: number) => void,
): Promise<number> {
  let at = afterSeq
  while (lastSeq === undefined || at < lastSeq) {
    const query = { after: String(at), ...(lastSeq !== undefined && { to: String(lastSeq) }) }
    const { bytes } = await links.client.bytes('GET /files/:key/frames', { params: { key: roomKey }, query })
    const last = await applyDownloadedChanges(links, bytes, table, onApplied)
    if (last === null) break
    at = last
  }
  return at
}

/**
 * Applies the changes in a response. Returns the number of the last one, or null if there are none. The response also
 * contains schemas: each one is needed to decode the changes after it.
 */
async function applyDownloadedChanges(
  links: CloudLinks,
  responseBytes: Uint8Array,
  table: NodeTable,
  onApplied?: (seq: number) => void,
): Promise<number | null> {
  const view = new DataView(responseBytes.buffer, responseBytes.byteOffset, responseBytes.byteLength)
  let read = (message: Uint8Array) => message
  let last: number | null = null
  for (let at = 0; at + 4 <= responseBytes.length; ) {
    const end = at + 4 + view.getUint32(at)
    const part = responseBytes.subarray(at + 4, end)
    const change = decodeServerChange(part)
    if (change) {
      table.apply(decodeMessage(read(change.message.slice())))
      last = change.seq
      onApplied?.(last)
    } else {
      const said = parseJsonObject(new TextDecoder().decode(part))
      if (said?.t === 'schema') read = await links.schemaConverter(String(said.sha1))
    }
    at = end
  }
  return last
}
