import { decodeServerChange } from '../../../shared/cloud/room.ts'
import type { NodeTable } from '../../../shared/document/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import type { CloudLinks } from '../links.ts'
import { parseJsonObject } from '../retry.ts'

/**
 * Downloads changes of a shared file and applies them to a document. Begins after the change number `after`, and ends
 * with `to` or the newest one. Returns the number of the last applied change. `onApplied` is called after each.
 */
export async function applyRoomChanges(
  links: CloudLinks,
  key: string,
  table: NodeTable,
  after: number,
  to?: number,
  onApplied?: (seq: number) => void,
): Promise<number> {
  let at = after
  while (to === undefined || at < to) {
    const query = { after: String(at), ...(to !== undefined && { to: String(to) }) }
    const { bytes } = await links.client.bytes('GET /files/:key/frames', { params: { key }, query })
    const last = await applyResponse(links, bytes, table, onApplied)
    if (last === null) break
    at = last
  }
  return at
}

/**
 * Applies the changes in a response and returns the last one's number, or null if there are none. Between the changes,
 * the response names the schema in which the next ones are encoded.
 */
async function applyResponse(
  links: CloudLinks,
  bytes: Uint8Array,
  table: NodeTable,
  done?: (seq: number) => void,
): Promise<number | null> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  let read = (message: Uint8Array) => message
  let last: number | null = null
  for (let at = 0; at + 4 <= bytes.length; ) {
    const end = at + 4 + view.getUint32(at)
    const part = bytes.subarray(at + 4, end)
    const change = decodeServerChange(part)
    if (change) {
      table.apply(decodeMessage(read(change.message.slice())))
      last = change.seq
      done?.(last)
    } else {
      const said = parseJsonObject(new TextDecoder().decode(part))
      if (said?.t === 'schema') read = await links.schemaConverter(String(said.sha1))
    }
    at = end
  }
  return last
}
