import type { ByteBuffer } from './buffer.ts'
import type { GUID } from './types.generated.ts'

/**
 * Messages with fewer bytes than this are too small to contain many repeated values, so they are decoded without the
 * cache.
 */
const LEAST_LENGTH = 4096
const SLOTS = 4096
/**
 * Number of bytes at the start of a value from which its slot in the cache is computed. This is enough to distinguish
 * the most common colours.
 */
const HASHED = 12

interface Known {
  read: (b: ByteBuffer) => unknown
  start: number
  end: number
  value: unknown
  isFrozen: boolean
}

/**
 * Whether objects that several nodes share are frozen. Tests freeze them, to find code that modifies a shared object.
 * The application doesn't: JavaScript engines treat frozen objects as another type, and discard code that was compiled
 * for one type when they meet the other.
 */
export const sharedValues = { frozen: false }

/**
 * Reads a value that is often repeated in documents, such as a list of fills. If the same bytes occurred before in this
 * message, the same object is returned. This saves most of the time and memory for such values. As the object can
 * belong to many nodes, it must be copied before changing it.
 */
export function readRepeated<T>(b: ByteBuffer, read: (b: ByteBuffer) => T): T {
  const { data, position: start } = b
  if (b.length < LEAST_LENGTH || start + HASHED > b.length) return read(b)
  const slots = (b.repeated ??= new Array(SLOTS).fill(undefined)) as (Known | undefined)[]
  const slot = cacheSlotOf(data, start)
  const known = slots[slot]
  if (known !== undefined && known.read === read && hasSameBytes(data, known, start, b.length)) {
    if (sharedValues.frozen && !known.isFrozen) {
      deepFreeze(known.value)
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

/**
 * Reads a GUID. A node's GUID usually occurs again as the parent of its children. The same object is returned for all
 * of them, which saves memory.
 */
export function readKnownGuid(b: ByteBuffer): GUID {
  const sessionID = b.readUint()
  const localID = b.readUint()
  if (b.length < LEAST_LENGTH) return { sessionID, localID }
  const recent = (b.guids ??= new Array(RECENT_GUIDS * 2).fill(undefined)) as (GUID | undefined)[]
  const slot = localID & (RECENT_GUIDS - 1)
  const known = recent[slot]
  if (known !== undefined && known.localID === localID && known.sessionID === sessionID) {
    // Freezing takes longer than reading, so the second half of the array records which GUIDs are already frozen.
    if (sharedValues.frozen && recent[slot + RECENT_GUIDS] !== known)
      recent[slot + RECENT_GUIDS] = Object.freeze(known)
    return known
  }
  const guid = { sessionID, localID }
  recent[slot] = guid
  return guid
}

function cacheSlotOf(data: Uint8Array, offset: number): number {
  const a = data[offset] | (data[offset + 1] << 8) | (data[offset + 2] << 16) | (data[offset + 3] << 24)
  const b = data[offset + 4] | (data[offset + 5] << 8) | (data[offset + 6] << 16) | (data[offset + 7] << 24)
  const c = data[offset + 8] | (data[offset + 9] << 8) | (data[offset + 10] << 16) | (data[offset + 11] << 24)
  const mixed = Math.imul(Math.imul(Math.imul(a, 0x9e3779b1) ^ b, 0x85ebca6b) ^ c, 0xc2b2ae35)
  return mixed >>> 20
}

function hasSameBytes(data: Uint8Array, { start, end }: Known, at: number, length: number): boolean {
  if (at + end - start > length) return false
  for (let i = start, j = at; i < end; i++, j++) if (data[i] !== data[j]) return false
  return true
}

function deepFreeze(value: unknown) {
  // byte arrays can't be frozen
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return
  for (const part of Object.values(value)) deepFreeze(part)
  Object.freeze(value)
}
