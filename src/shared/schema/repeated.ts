import type { ByteBuffer } from './buffer.ts'
import type { GUID } from './types.generated.ts'

/** Smaller messages hold too little to repeat. */
const LEAST_LENGTH = 4096
const SLOTS = 4096
/** Bytes that choose the slot: enough to tell the common colours apart. */
const HASHED = 12

interface Known {
  read: (b: ByteBuffer) => unknown
  start: number
  end: number
  value: unknown
  isFrozen: boolean
}

/**
 * Whether values that several nodes share are frozen, as in all tests. The application goes without: frozen objects are
 * another kind to the browser, and code made for one kind is thrown away when it meets the other.
 */
export const shared = { frozen: false }

/**
 * Reads a value that documents repeat a lot, such as a list of fills: when the same bytes came before in this
 * message, the same object comes back. That saves most of the time and memory of reading them. Such an object
 * belongs to many nodes: whoever wants to change one copies it.
 */
export function readRepeated<T>(b: ByteBuffer, read: (b: ByteBuffer) => T): T {
  const { data, position: start } = b
  if (b.length < LEAST_LENGTH || start + HASHED > b.length) return read(b)
  const slots = (b.repeated ??= new Array(SLOTS).fill(undefined)) as (Known | undefined)[]
  const slot = slotOf(data, start)
  const known = slots[slot]
  if (known !== undefined && known.read === read && comesAgain(data, known, start, b.length)) {
    if (shared.frozen && !known.isFrozen) {
      freeze(known.value)
      known.isFrozen = true
    }
    b.position = start + known.end - known.start
    return known.value as T
  }
  const value = read(b)
  slots[slot] = { read, start, end: b.position, value, isFrozen: false }
  return value
}

const RECENT_GUIDS = 1024

/** Reads a node's id: the same object for the node and the places of its children, which name it again and again. */
export function readKnownGuid(b: ByteBuffer): GUID {
  const sessionID = b.readUint()
  const localID = b.readUint()
  if (b.length < LEAST_LENGTH) return { sessionID, localID }
  const recent = (b.guids ??= new Array(RECENT_GUIDS * 2).fill(undefined)) as (GUID | undefined)[]
  const slot = localID & (RECENT_GUIDS - 1)
  const known = recent[slot]
  if (known !== undefined && known.localID === localID && known.sessionID === sessionID) {
    // freezing takes longer than reading: the second half of the list says what is frozen already
    if (shared.frozen && recent[slot + RECENT_GUIDS] !== known)
      recent[slot + RECENT_GUIDS] = Object.freeze(known)
    return known
  }
  const guid = { sessionID, localID }
  recent[slot] = guid
  return guid
}

function slotOf(data: Uint8Array, at: number): number {
  const a = data[at] | (data[at + 1] << 8) | (data[at + 2] << 16) | (data[at + 3] << 24)
  const b = data[at + 4] | (data[at + 5] << 8) | (data[at + 6] << 16) | (data[at + 7] << 24)
  const c = data[at + 8] | (data[at + 9] << 8) | (data[at + 10] << 16) | (data[at + 11] << 24)
  const mixed = Math.imul(Math.imul(Math.imul(a, 0x9e3779b1) ^ b, 0x85ebca6b) ^ c, 0xc2b2ae35)
  return mixed >>> 20
}

function comesAgain(data: Uint8Array, { start, end }: Known, at: number, length: number): boolean {
  if (at + end - start > length) return false
  for (let i = start, j = at; i < end; i++, j++) if (data[i] !== data[j]) return false
  return true
}

function freeze(value: unknown) {
  // byte arrays can't be frozen
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return
  for (const part of Object.values(value)) freeze(part)
  Object.freeze(value)
}
