// Scans encoded records without decoding them.
import type { ModelDefinition, ModelField, SchemaModel } from './model.ts'

/**
 * Thrown for bytes that the skimmer can't validate. They may be damaged or only unusual, so the decoder has to decide.
 * Bytes that the skimmer accepts can always be decoded.
 */
export class UnskimmableError extends Error {}

/**
 * Selects the fields and values to search for. Returns the bits to set in `Skimmer.foundBits` when `field` occurs, or
 * when an enumeration has the given value. Returns 0 for anything that isn't searched for.
 */
export type SearchedBits = (owner: ModelDefinition, field: ModelField, value?: string) => number

// The schema is compiled into steps, one for each field. These constants are the kinds of steps, stored in the low 4
// bits of a step. The number in its higher bits depends on the kind.
const NOTHING = 0
const BYTE = 1
const UINT = 2
const UINT64 = 3
const TEXT = 4
const BYTES = 5
/**
 * A struct that only contains floats, as most structs do. The number in the step's higher bits is the count of floats.
 */
const FLOATS = 6
/**
 * A message. The number in the step's higher bits is the index of the steps for its fields, which are arranged by field
 * id.
 */
const MESSAGE = 7
/**
 * A struct. The number in the step's higher bits is the index of the steps for its fields, which are in order and end
 * with `NOTHING`.
 */
const STRUCT = 8
/** A list. The number in the step's higher bits is the index of the step for its elements. */
const LIST = 9
/**
 * An enumeration that contains searched values. The number in the step's higher bits is the index at which the bits for
 * its values start.
 */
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

/** Maximum nesting depth of messages, well below the decoder's limit. */
const MAX_DEPTH = 256

/**
 * A schema compiled into two flat arrays. JavaScript engines optimise one small loop over these arrays sooner than
 * separate code for each type of record.
 */
export class SkimPlan {
  readonly steps: Int32Array
  /** The bits that each step sets in `Skimmer.foundBits`. */
  readonly foundBitsOfSteps: Int32Array
  readonly #starts = new Map<string, number>()

  constructor(model: SchemaModel, root: string, lookout: SearchedBits) {
    const steps: number[] = []
    const marks: number[] = []
    /** Adds `size` empty steps and returns the index of the first one. The size is stored in front of it. */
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
      const def = model.definition(field.type!)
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
    record(model.definition(root))
    this.steps = Int32Array.from(steps)
    this.foundBitsOfSteps = Int32Array.from(marks)
  }

  /** Returns the index at which the steps for a record's fields start. */
  firstStepOf(name: string): number {
    return this.#starts.get(name)!
  }
}

/**
 * Skips over encoded values and checks that they are valid. Only reading an integer checks for the end of the data.
 * This is enough, because every message ends with an integer and `position` never moves back.
 */
export class Skimmer {
  position = 0
  /** The bits of all fields that were skipped since this was last set to 0. */
  foundBits = 0
  readonly #steps: Int32Array
  readonly #marks: Int32Array

  constructor(
    plan: SkimPlan,
    readonly data: Uint8Array,
  ) {
    this.#steps = plan.steps
    this.#marks = plan.foundBitsOfSteps
  }

  readUint(): number {
    // Most integers are ids and small counts that take one byte.
    const first = this.data[this.position]
    if (!(first < 128)) return this.#readLongUint()
    this.position++
    return first
  }

  #readLongUint(): number {
    const { data } = this
    let value = 0
    for (let shift = 0; shift < 35 && this.position < data.length; shift += 7) {
      const byte = data[this.position++]
      value |= (byte & 127) << shift
      if (byte < 128) return value >>> 0
    }
    throw new UnskimmableError()
  }

  /** Reads the number of elements in a list, each of which takes at least one byte. */
  readCount(): number {
    const count = this.readUint()
    if (count > this.data.length - this.position) throw new UnskimmableError()
    return count
  }

  skipText() {
    const { data } = this
    let at = this.position
    while (at < data.length && data[at] !== 0) at++
    this.position = at + 1
  }

  /** Skips the value of a message's field, and adds the field's bits to `foundBits`. */
  skimField(firstStep: number, fieldId: number, depth: number) {
    if (fieldId >= this.#steps[firstStep - 1]) throw new UnskimmableError()
    const step = this.#steps[firstStep + fieldId]
    const marks = this.#marks[firstStep + fieldId]
    if (marks !== 0) {
      const kind = step & KIND
      // False and empty lists mean the same as a missing field, so they don't count as found.
      if (this.data[this.position] !== 0 || (kind !== BYTE && kind !== LIST)) this.foundBits |= marks
    }
    this.#value(step, depth)
  }

  /** Skips a value. The function is small enough to be inlined, which saves a call for the most common types. */
  #value(step: number, depth: number) {
    const kind = step & KIND
    if (kind === FLOATS) {
      const { data } = this
      let at = this.position
      for (let left = step >> KIND_BITS; left > 0; left--) at += data[at] === 0 ? 1 : 4
      this.position = at
    } else if (kind === UINT) this.readUint()
    else if (kind === BYTE) this.position++
    else this.#skipOtherValue(step, depth)
  }

  #skipOtherValue(step: number, depth: number) {
    const { data } = this
    const number = step >> KIND_BITS
    switch (step & KIND) {
      case TEXT:
        this.skipText()
        return
      case MESSAGE:
        if (depth > MAX_DEPTH) break
        for (let id = this.readUint(); id !== 0; id = this.readUint()) this.skimField(number, id, depth + 1)
        return
      case STRUCT:
        for (let at = number; this.#steps[at] !== NOTHING; at++) {
          this.foundBits |= this.#marks[at]
          this.#value(this.#steps[at], depth + 1)
        }
        return
      case LIST:
        for (let left = this.readCount(); left > 0; left--) this.#value(this.#steps[number], depth)
        return
      case BYTES: {
        const length = this.readCount()
        this.position += length
        return
      }
      case CHOICE: {
        const value = this.readUint()
        if (value < this.#steps[number - 1]) this.foundBits |= this.#marks[number + value]
        return
      }
      case UINT64: {
        // A 64-bit integer takes at most nine bytes, and the ninth uses all its bits for data.
        const last = this.position + 8
        while (this.position < last && data[this.position] > 127) this.position++
        this.position++
        return
      }
    }
    throw new UnskimmableError()
  }
}
