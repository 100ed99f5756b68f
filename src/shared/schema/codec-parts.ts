// Helper functions for the generated codec.
import type { ByteBuffer } from './buffer.ts'
import type { GUID, Message, NodeChange } from './types.generated.ts'

/** Returns an enumeration's names as an array indexed by their numbers. Unused numbers are undefined. */
export function namesOf<Name extends string>(enumTable: object): (Name | undefined)[] {
  const names: (Name | undefined)[] = []
  for (const [name, number] of Object.entries(enumTable))
    if (typeof number === 'number') names[number] = name as Name
  return names
}

export const numbersOf = (table: object): ReadonlyMap<string, number> =>
  new Map(Object.entries(table).filter(([, number]) => typeof number === 'number'))

/** Finds the position of a field in the declaration of its record. Fields are encoded in that order. */
export class FieldPlaces {
  private readonly places: ReadonlyMap<string, number>
  /**
   * For each field, the name of the field that followed it last time. Records usually have the same order again, which
   * saves a lookup in `places`.
   */
  private readonly nextName: string[]
  /** For each field, the position of the field that followed it last time. */
  private readonly nextPlace: number[]

  constructor(names: string[]) {
    this.places = new Map(names.map((name, place) => [name, place]))
    this.nextName = new Array(names.length + 1).fill('')
    this.nextPlace = new Array(names.length + 1).fill(-1)
  }

  /**
   * Returns a field's position, or -1 if the record type doesn't have it. `previousPlace` is the position of the
   * previous field, or -1 for the first one.
   */
  of(name: string, previousPlace: number): number {
    if (this.nextName[previousPlace + 1] === name) return this.nextPlace[previousPlace + 1]
    const place = this.places.get(name) ?? -1
    this.nextName[previousPlace + 1] = name
    this.nextPlace[previousPlace + 1] = place
    return place
  }
}

/**
 * Number of bytes reserved for each node, which is more than most need. Reserved memory that is never written costs
 * nothing.
 */
const BYTES_A_NODE = 256

/** Estimates the size of an encoded message in bytes, so that its buffer rarely has to grow. */
export const roomOf = ({ nodeChanges, blobs }: Message): number =>
  (blobs ?? []).reduce(
    (sum, { bytes }) => sum + (bytes?.length ?? 0) + 8,
    (nodeChanges?.length ?? 0) * BYTES_A_NODE,
  )

/**
 * Longest list that is allocated at its full length. Longer ones grow while they are read: in damaged data, nested
 * lists could each claim to fill all remaining bytes.
 */
const MAX_PREALLOCATED_LENGTH = 64

/** Returns an array to fill with `count` elements. */
export const emptyList = <T>(count: number): T[] => (count <= MAX_PREALLOCATED_LENGTH ? new Array(count) : [])

type FieldWriter = (b: ByteBuffer, place: number, value: unknown) => void

/** Encodes a record whose fields aren't in the order of their declaration, by sorting them first. */
export function writeSorted(b: ByteBuffer, record: object, places: FieldPlaces, writeField: FieldWriter) {
  const values = record as Record<string, unknown>
  const fields: [place: number, value: unknown][] = []
  for (const name in values) {
    const place = places.of(name, -1)
    if (place >= 0 && values[name] != null) fields.push([place, values[name]])
  }
  for (const [place, value] of fields.sort((x, y) => x[0] - y[0])) writeField(b, place, value)
}

/**
 * Makes access to numbers faster in all objects with these fields, by changing each field of a sample object once.
 * - V8 chooses how to store a field by its first values. If all of them are numbers, each number is allocated
 *   separately, even an integer. If one of them is a text, integers are stored directly in the object.
 * - V8 assumes that a field is constant until it changes for the first time, and then discards compiled code. Changing
 *   the sample at startup avoids this interruption during the user's work.
 */
export function holdAnyNumber(record: object) {
  for (const name in record) (record as Record<string, unknown>)[name] = 0
  latestSample = record
}
/**
 * The latest sample object. It is exported only so that JavaScript engines don't optimise away the changes in
 * `holdAnyNumber`.
 */
export let latestSample: unknown

/** After creating this many objects with a constructor, V8 decides how much memory each further one gets. */
const WATCHED = 16

/**
 * Returns a constructor of plain objects with reserved space for the fields that `setFields` sets. `setFields` must
 * only set them if `fill` is true.
 */
export function plainObjects(setFields: (this: Record<string, number>, fill: boolean) => void) {
  setFields.prototype = Object.prototype
  const type = setFields as unknown as new (fill: boolean) => object
  for (let i = 0; i < WATCHED; i++) holdAnyNumber(new type(true))
  return type
}

/**
 * The key "guid", for repeating it in an object literal. Typed as `string`, because the compiler rejects repeated keys
 * that it recognises.
 */
const AGAIN: string = 'guid'

/**
 * Returns a node with its id and reserved space for 16 fields. V8 reserves space for every key of an object literal,
 * including repeated ones.
 * Objects from a constructor would be slower here: V8 soon creates objects from a literal directly in the memory for
 * long-lived objects, which saves copying every node of a large document there.
 */
export function nodeWithId(guid: GUID): NodeChange {
  // biome-ignore format: one line says it
  return { guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid }
}
