// Passes over encoded records without making anything of them.
import type { ModelDefinition, ModelField, SchemaModel } from './model.ts'

/**
 * Bytes that the skimmer doesn't vouch for. They may be broken or merely unusual: the decoder tells. Whatever the
 * skimmer does pass, the decoder reads without an error.
 */
export class Unskimmable extends Error {}

/** What to look out for: the bits that a field sets in `found`, for enumerations by the name of the value. */
export type Lookout = (owner: ModelDefinition, field: ModelField, value?: string) => number

// What a field's value is made of. A step holds its kind in the low bits and a number above them.
const NOTHING = 0
const BYTE = 1
const UINT = 2
const UINT64 = 3
const TEXT = 4
const BYTES = 5
/** So many floats: most structs are just that. */
const FLOATS = 6
/** The number is where its fields' steps begin: by id for a message, in order and up to NOTHING for a struct. */
const MESSAGE = 7
const STRUCT = 8
/** The number is where the step of its elements stands. */
const LIST = 9
/** An enumeration that is looked out for; the number is where its values stand. */
const CHOICE = 10
const KIND_BITS = 4
const KIND = (1 << KIND_BITS) - 1

const NATIVE: Record<string, number> = {
  bool: BYTE,
  byte: BYTE,
  int: UINT,
  uint: UINT,
  int64: UINT64,
  uint64: UINT64,
  string: TEXT,
  float: FLOATS | (1 << KIND_BITS),
}

/** Well below what the decoder follows. */
const MAX_DEPTH = 256

/** A schema as two flat tables: one small loop over them is at full speed sooner than code for each record. */
export class SkimPlan {
  readonly steps: Int32Array
  /** For each step, the bits that it sets. */
  readonly marks: Int32Array
  readonly #starts = new Map<string, number>()

  constructor(model: SchemaModel, root: string, lookout: Lookout) {
    const steps: number[] = []
    const marks: number[] = []
    /** A table of `size` places, with its size in the place before it. */
    const table = (size: number) => {
      const start = steps.push(size)
      marks.push(0)
      for (let i = 0; i < size; i++) {
        steps.push(NOTHING)
        marks.push(0)
      }
      return start
    }
    const sizeById = ({ fields }: ModelDefinition) => Math.max(0, ...fields.map((f) => f.value)) + 1
    const record = (def: ModelDefinition): number => {
      let start = this.#starts.get(def.name)
      if (start !== undefined) return start
      const byId = def.kind === 'MESSAGE'
      start = table(byId ? sizeById(def) : def.fields.length + 1)
      this.#starts.set(def.name, start)
      for (const [i, field] of def.fields.entries()) {
        const at = start + (byId ? field.value : i)
        steps[at] = field.isArray ? list(def, field) : one(def, field)
        marks[at] = lookout(def, field)
      }
      return start
    }
    const list = (owner: ModelDefinition, field: ModelField) => {
      if (field.type === 'byte') return BYTES
      const at = table(1)
      steps[at] = one(owner, field)
      return LIST | (at << KIND_BITS)
    }
    const one = (owner: ModelDefinition, field: ModelField): number => {
      if (!model.has(field.type!)) return NATIVE[field.type!]
      const def = model.def(field.type!)
      if (def.kind === 'MESSAGE') return MESSAGE | (record(def) << KIND_BITS)
      if (def.kind === 'STRUCT') {
        const floats = def.fields.every((f) => f.type === 'float' && !f.isArray)
        return floats ? FLOATS | (def.fields.length << KIND_BITS) : STRUCT | (record(def) << KIND_BITS)
      }
      const watched = def.fields.filter(({ name }) => lookout(owner, field, name))
      if (watched.length === 0) return UINT
      const start = table(sizeById(def))
      for (const { name, value } of watched) marks[start + value] = lookout(owner, field, name)
      return CHOICE | (start << KIND_BITS)
    }
    record(model.def(root))
    this.steps = Int32Array.from(steps)
    this.marks = Int32Array.from(marks)
  }

  /** Where the steps of a record's fields begin. */
  startOf(name: string): number {
    return this.#starts.get(name)!
  }
}

/**
 * Only integers check where the bytes end. That is enough: every message ends with one, and a place beyond the
 * end never comes back.
 */
export class Skimmer {
  position = 0
  /** The bits of all that was passed since somebody last set this to 0. */
  found = 0
  readonly #steps: Int32Array
  readonly #marks: Int32Array

  constructor(
    plan: SkimPlan,
    readonly data: Uint8Array,
  ) {
    this.#steps = plan.steps
    this.#marks = plan.marks
  }

  uint(): number {
    // most are ids and small counts of one byte
    const first = this.data[this.position]
    if (!(first < 128)) return this.#longUint()
    this.position++
    return first
  }

  #longUint(): number {
    const { data } = this
    let value = 0
    for (let shift = 0; shift < 35 && this.position < data.length; shift += 7) {
      const byte = data[this.position++]
      value |= (byte & 127) << shift
      if (byte < 128) return value >>> 0
    }
    throw new Unskimmable()
  }

  /** The length of a list, whose elements take a byte at least. */
  count(): number {
    const count = this.uint()
    if (count > this.data.length - this.position) throw new Unskimmable()
    return count
  }

  text() {
    const { data } = this
    let at = this.position
    while (at < data.length && data[at] !== 0) at++
    this.position = at + 1
  }

  /** Passes the value of a message's field. */
  field(start: number, id: number, depth: number) {
    if (id >= this.#steps[start - 1]) throw new Unskimmable()
    const step = this.#steps[start + id]
    const marks = this.#marks[start + id]
    if (marks !== 0) {
      const kind = step & KIND
      // false and empty lists are as good as absent
      if (this.data[this.position] !== 0 || (kind !== BYTE && kind !== LIST)) this.found |= marks
    }
    this.#value(step, depth)
  }

  /** Small enough to become part of its callers, which spares the common values a call. */
  #value(step: number, depth: number) {
    const kind = step & KIND
    if (kind === FLOATS) {
      const { data } = this
      let at = this.position
      for (let left = step >> KIND_BITS; left > 0; left--) at += data[at] === 0 ? 1 : 4
      this.position = at
    } else if (kind === UINT) this.uint()
    else if (kind === BYTE) this.position++
    else this.#otherValue(step, depth)
  }

  #otherValue(step: number, depth: number) {
    const { data } = this
    const number = step >> KIND_BITS
    switch (step & KIND) {
      case TEXT:
        this.text()
        return
      case MESSAGE:
        if (depth > MAX_DEPTH) break
        for (let id = this.uint(); id !== 0; id = this.uint()) this.field(number, id, depth + 1)
        return
      case STRUCT:
        for (let at = number; this.#steps[at] !== NOTHING; at++) {
          this.found |= this.#marks[at]
          this.#value(this.#steps[at], depth + 1)
        }
        return
      case LIST:
        for (let left = this.count(); left > 0; left--) this.#value(this.#steps[number], depth)
        return
      case BYTES: {
        const length = this.count()
        this.position += length
        return
      }
      case CHOICE: {
        const value = this.uint()
        if (value < this.#steps[number - 1]) this.found |= this.#marks[number + value]
        return
      }
      case UINT64: {
        // the ninth byte is the last, whatever it holds
        const last = this.position + 8
        while (this.position < last && data[this.position] > 127) this.position++
        this.position++
        return
      }
    }
    throw new Unskimmable()
  }
}
