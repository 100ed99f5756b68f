import type { GuidText } from './engine-types.generated.ts'
import type { GUID } from './types.generated.ts'

/**
 * Number of bits in a session id that count the sessions of one device. These are the lowest bits. The 12 bits above
 * them identify the device.
 */
const SESSION_BITS = 20
/** Session ids below this are reserved for nodes that have the same GUID in every document, such as the first page. */
export const RESERVED_SESSION_LIMIT = 2 ** SESSION_BITS
const MAX_DEVICE_ORDINAL = 4095
/** As part of a GUID, this number means that there is no node. */
export const NO_NODE_ID = 4294967295

export const DOCUMENT_GUID: GUID = { sessionID: 0, localID: 0 }
export const FIRST_PAGE_GUID: GUID = { sessionID: 0, localID: 1 }
export const INTERNAL_CANVAS_GUID: GUID = { sessionID: 0, localID: 2 }
export const THUMBNAIL_PAGE_GUID: GUID = { sessionID: 0, localID: 3 }
export const THUMBNAIL_FRAME_GUID: GUID = { sessionID: 0, localID: 4 }

/** Returns a GUID as text, such as "12:345". Maps of nodes use it as key. */
export const guidKey = (guid: GUID): GuidText => `${guid.sessionID}:${guid.localID}`

/** Parses a GUID such as "12:345", or "12-345" as in links. Throws if the text is invalid. */
export function parseGuid(text: GuidText): GUID {
  const match = /^(\d+)[:-](\d+)$/.exec(text)
  if (!match) throw new Error(`not a GUID: ${JSON.stringify(text)}`)
  const guid = { sessionID: Number(match[1]), localID: Number(match[2]) }
  if (guid.sessionID > NO_NODE_ID || guid.localID > NO_NODE_ID) throw new Error(`GUID out of range: ${text}`)
  return guid
}

export const compareGuids = (a: GUID, b: GUID): number => a.sessionID - b.sessionID || a.localID - b.localID

export const splitSessionId = (sessionID: number) => ({
  deviceOrdinal: Math.floor(sessionID / RESERVED_SESSION_LIMIT),
  n: sessionID % RESERVED_SESSION_LIMIT,
})

/** Returns the id of a device's n-th session on a file. */
export function composeSessionId(deviceOrdinal: number, sessionNumber: number): number {
  if (!Number.isInteger(deviceOrdinal) || deviceOrdinal < 1 || deviceOrdinal > MAX_DEVICE_ORDINAL) {
    throw new Error(`device ordinal out of range: ${deviceOrdinal}`)
  }
  if (!Number.isInteger(sessionNumber) || sessionNumber < 1 || sessionNumber >= RESERVED_SESSION_LIMIT) {
    throw new Error(`session counter out of range: ${sessionNumber}`)
  }
  return deviceOrdinal * RESERVED_SESSION_LIMIT + sessionNumber
}

/** Allocates unused local ids of a session in ascending order. */
export class GuidAllocator {
  private readonly used = new Set<number>()
  private cursor = 1

  constructor(
    readonly sessionID: number,
    used: Iterable<GUID> = [],
  ) {
    for (const guid of used) if (guid.sessionID === sessionID) this.used.add(guid.localID)
  }

  next(): GUID {
    while (this.used.has(this.cursor)) this.cursor++
    if (this.cursor >= NO_NODE_ID) throw new Error(`session ${this.sessionID} is out of localIDs`)
    this.used.add(this.cursor)
    return { sessionID: this.sessionID, localID: this.cursor++ }
  }
}
