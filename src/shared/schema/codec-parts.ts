// What the generated codec leans on.
import type { ByteBuffer } from './buffer.ts'
import type { GUID, Message, NodeChange } from './types.generated.ts'

/** The names of an enumeration by number; a number without a name gives nothing. */
export function namesOf<Name extends string>(table: object): (Name | undefined)[] {
  const names: (Name | undefined)[] = []
  for (const [name, number] of Object.entries(table))
    if (typeof number === 'number') names[number] = name as Name
  return names
}

export const numbersOf = (table: object): ReadonlyMap<string, number> =>
  new Map(Object.entries(table).filter(([, number]) => typeof number === 'number'))

/** Where each field stands in the order of declaration, which is the order of writing. */
export class FieldPlaces {
  private readonly places: ReadonlyMap<string, number>
  /** the field that last came after each one, and its place: mostly the one that comes after it again */
  private readonly nextName: string[]
  private readonly nextPlace: number[]

  constructor(names: string[]) {
    this.places = new Map(names.map((name, place) => [name, place]))
    this.nextName = new Array(names.length + 1).fill('')
    this.nextPlace = new Array(names.length + 1).fill(-1)
  }

  /** -1 when the record has no such field. `last` is the place of the field before it, -1 for none. */
  of(name: string, last: number): number {
    if (this.nextName[last + 1] === name) return this.nextPlace[last + 1]
    const place = this.places.get(name) ?? -1
    this.nextName[last + 1] = name
    this.nextPlace[last + 1] = place
    return place
  }
}

/** More than most layers take. Memory that isn't written costs nothing. */
const BYTES_A_NODE = 256

/** The bytes that a message will hardly exceed. */
export const roomOf = ({ nodeChanges, blobs }: Message): number =>
  (blobs ?? []).reduce(
    (sum, { bytes }) => sum + (bytes?.length ?? 0) + 8,
    (nodeChanges?.length ?? 0) * BYTES_A_NODE,
  )

/** Longer lists grow as they are read: lists nested in lists could each claim all the bytes left. */
const MADE_WHOLE = 64

/** A list to fill with `count` elements. */
export const emptyList = <T>(count: number): T[] => (count <= MADE_WHOLE ? new Array(count) : [])

type FieldWriter = (b: ByteBuffer, place: number, value: unknown) => void

/** For records whose fields were set in another order. */
export function writeSorted(b: ByteBuffer, record: object, places: FieldPlaces, write: FieldWriter) {
  const values = record as Record<string, unknown>
  const fields: [place: number, value: unknown][] = []
  for (const name in values) {
    const place = places.of(name, -1)
    if (place >= 0 && values[name] != null) fields.push([place, values[name]])
  }
  for (const [place, value] of fields.sort((x, y) => x[0] - y[0])) write(b, place, value)
}

/**
 * V8 decides from the first values how a field is held. A field that only ever saw numbers gets a box of its
 * own for each, whole numbers too; one that once saw a text holds whole numbers in place. And code that took a field
 * for constant is thrown away when the first record changes, under somebody's hand: so this one changes already.
 */
export function holdAnyNumber(record: object) {
  for (const name in record) (record as Record<string, unknown>)[name] = 0
  seen = record
}
export let seen: unknown

/** How many objects V8 watches before it settles how much room the next ones get. */
const WATCHED = 16

/** A constructor of plain objects with room for the fields that the function sets when it is told to fill them. */
export function plainObjects(fields: (this: Record<string, number>, fill: boolean) => void) {
  fields.prototype = Object.prototype
  const type = fields as unknown as new (fill: boolean) => object
  for (let i = 0; i < WATCHED; i++) holdAnyNumber(new type(true))
  return type
}

/** Not a literal type, or the compiler would complain of the repetition below. */
const AGAIN: string = 'guid'

/**
 * A node that holds its id, with room for 16 fields: V8 makes room for every name in a literal, repeated ones
 * too. Unlike what a constructor makes, objects of a literal are soon put where long-lived ones belong, which
 * spares copying each node of a large document there.
 */
export function nodeWithId(guid: GUID): NodeChange {
  // biome-ignore format: one line says it
  return { guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid, [AGAIN]: guid }
}
