import type { GuidText } from './engine-types.generated.ts'
import type { GUID } from './types.generated.ts'

/** The low bits of a session id count the sessions of one device; the 12 above them name the device. */
const SESSION_BITS = 20
/** Sessions below this are reserved: their GUIDs mean the same in every document. */
export const RESERVED_SESSION_LIMIT = 2 ** SESSION_BITS
const MAX_DEVICE_ORDINAL = 4095
/** As a part of a GUID: no node. */
export const NONE_ID = 4294967295

export const DOCUMENT_GUID: GUID = { sessionID: 0, localID: 0 }
export const FIRST_PAGE_GUID: GUID = { sessionID: 0, localID: 1 }
export const INTERNAL_CANVAS_GUID: GUID = { sessionID: 0, localID: 2 }
export const THUMBNAIL_PAGE_GUID: GUID = { sessionID: 0, localID: 3 }
export const THUMBNAIL_FRAME_GUID: GUID = { sessionID: 0, localID: 4 }

/** The text form, by which every table of nodes is keyed: "12:345". */
export const guidKey = (guid: GUID): GuidText => `${guid.sessionID}:${guid.localID}`

/** Reads "12:345" and "12-345". */
export function parseGuid(text: GuidText): GUID {
  const match = /^(\d+)[:-](\d+)$/.exec(text)
  if (!match) throw new Error(`not a GUID: ${JSON.stringify(text)}`)
  const guid = { sessionID: Number(match[1]), localID: Number(match[2]) }
  if (guid.sessionID > NONE_ID || guid.localID > NONE_ID) throw new Error(`GUID out of range: ${text}`)
  return guid
}

export const compareGuids = (a: GUID, b: GUID): number => a.sessionID - b.sessionID || a.localID - b.localID

export const splitSessionId = (sessionID: number) => ({
  deviceOrdinal: Math.floor(sessionID / RESERVED_SESSION_LIMIT),
  n: sessionID % RESERVED_SESSION_LIMIT,
})

/** The id of a device's n-th session on a file. */
export function sessionIdFor(deviceOrdinal: number, n: number): number {
  if (!Number.isInteger(deviceOrdinal) || deviceOrdinal < 1 || deviceOrdinal > MAX_DEVICE_ORDINAL) {
    throw new Error(`device ordinal out of range: ${deviceOrdinal}`)
  }
  if (!Number.isInteger(n) || n < 1 || n >= RESERVED_SESSION_LIMIT) {
    throw new Error(`session counter out of range: ${n}`)
  }
  return deviceOrdinal * RESERVED_SESSION_LIMIT + n
}

/** Hands out the free local ids of one session in rising order. */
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
    if (this.cursor >= NONE_ID) throw new Error(`session ${this.sessionID} is out of localIDs`)
    this.used.add(this.cursor)
    return { sessionID: this.sessionID, localID: this.cursor++ }
  }
}
