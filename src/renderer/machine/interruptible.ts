/**
 * Changes the script interpreter's WebAssembly code so that all its loops can be stopped. Without this change, the
 * interpreter can only be interrupted between two steps of a script. A single step, such as searching an array of 2^53
 * elements, could run forever. In the changed code, each loop counts its iterations and regularly calls an imported
 * function, the clock. If the clock throws an error, the loop stops.
 */

/** Number of loop iterations after which the clock function is called. They take a few microseconds. */
const ITERATIONS_PER_CHECK = 5000
/** Instructions that copy or fill memory count as loop iterations, too: one for each 2^8 = 256 bytes. */
const BYTES_PER_ITERATION_LOG2 = 8
/**
 * The interpreter's main loop is recognised by its jump table, which has more targets than this. It isn't changed,
 * because it can be interrupted anyway.
 */
const MAIN_LOOP_TARGETS = 200

/** The name under which the changed module exports its function table. */
export const TABLE_EXPORT = 'table'

const I32 = 0x7f
const F64 = 0x7c

class ByteReader {
  at = 0
  readonly bytes: Uint8Array
  constructor(bytes: Uint8Array) {
    this.bytes = bytes
  }
  readByte(): number {
    return this.bytes[this.at++]
  }
  /** Reads an unsigned integer in LEB128, the variable-length encoding of WebAssembly. */
  readVarint(): number {
    let value = 0
    let shift = 1
    for (;;) {
      const byte = this.readByte()
      value += (byte & 127) * shift
      shift *= 128
      if (byte < 128) return value
    }
  }
  skipVarints(numbers: number) {
    for (let left = numbers; left > 0; left--) while (this.readByte() >= 128);
  }
  take(length: number): Uint8Array {
    this.at += length
    return this.bytes.subarray(this.at - length, this.at)
  }
}

/** Encodes an unsigned integer in LEB128, as `ByteReader.readVarint` reads it. */
const encodeUnsigned = (value: number): number[] => {
  const bytes: number[] = []
  for (let left = value; ; left = Math.floor(left / 128)) {
    if (left < 128) return [...bytes, left]
    bytes.push((left % 128) + 128)
  }
}
/** Encodes a positive integer as a signed LEB128 number, for operands that could also be negative. */
const encodeSigned = (value: number): number[] => {
  const bytes = encodeUnsigned(value)
  // bit 6 of the last byte is the sign; if it is set, another byte must follow to keep the number positive
  return bytes[bytes.length - 1] < 64 ? bytes : [...bytes.slice(0, -1), bytes[bytes.length - 1] + 128, 0]
}

class ByteWriter {
  private bytes: Uint8Array
  length = 0
  constructor(size: number) {
    this.bytes = new Uint8Array(size)
  }
  append(part: Uint8Array | readonly number[]) {
    if (this.length + part.length > this.bytes.length) {
      const grown = new Uint8Array((this.length + part.length) * 2)
      grown.set(this.bytes)
      this.bytes = grown
    }
    this.bytes.set(part, this.length)
    this.length += part.length
  }
  done(): Uint8Array<ArrayBuffer> {
    return this.bytes.slice(0, this.length)
  }
}

/**
 * Changes the interpreter's module so that its loops can be stopped, and exports its function table. In the result,
 * `clock` is the name of the imported function that the loops call. It can throw an error to stop them.
 */
export function makeLoopsInterruptible(module: Uint8Array): {
  module: Uint8Array<ArrayBuffer>
  clock: string
} {
  const reader = new ByteReader(module)
  const out = new ByteWriter(module.length * 1.2)
  out.append(reader.take(8))
  const types: { parameters: number; clock: boolean }[] = []
  const typeOf: number[] = []
  let clock = { name: '', index: -1 }
  let globals = 0
  while (reader.at < module.length) {
    const id = reader.readByte()
    const size = reader.readVarint()
    const section = new ByteReader(reader.take(size))
    const { bytes } = section
    let changed: Uint8Array | null = null
    if (id === 1) {
      for (let left = section.readVarint(); left > 0; left--) {
        section.readByte()
        const parameters = section.readVarint()
        section.take(parameters)
        const results = section.take(section.readVarint())
        types.push({ parameters, clock: parameters === 0 && results.length === 1 && results[0] === F64 })
      }
    } else if (id === 2) {
      let functions = 0
      for (let left = section.readVarint(); left > 0; left--) {
        section.take(section.readVarint())
        const name = new TextDecoder().decode(section.take(section.readVarint()))
        if (section.readByte() === 0) {
          if (types[section.readVarint()].clock) clock = { name, index: functions }
          functions++
        } else section.skipVarints(section.readByte() & 1 ? 2 : 1)
      }
    } else if (id === 3) {
      for (let left = section.readVarint(); left > 0; left--) typeOf.push(section.readVarint())
    } else if (id === 6) {
      globals = section.readVarint()
      const more = new ByteWriter(bytes.length + 16)
      more.append(encodeUnsigned(globals + 1))
      more.append(bytes.subarray(section.at))
      more.append([I32, 1, 0x41, ...encodeSigned(ITERATIONS_PER_CHECK), 0x0b])
      changed = more.done()
    } else if (id === 7) {
      const more = new ByteWriter(bytes.length + 16)
      more.append(encodeUnsigned(section.readVarint() + 1))
      more.append(bytes.subarray(section.at))
      const name = new TextEncoder().encode(TABLE_EXPORT)
      more.append([name.length, ...name, 1, 0])
      changed = more.done()
    } else if (id === 10) {
      if (clock.index < 0) throw new Error('The interpreter asks for no clock')
      const count = section.readVarint()
      const code = new ByteWriter(bytes.length * 1.2)
      code.append(encodeUnsigned(count))
      for (let i = 0; i < count; i++) {
        const body = section.take(section.readVarint())
        const counted = addLoopCounters(body, types[typeOf[i]].parameters, globals, clock.index)
        code.append(encodeUnsigned(counted.length))
        code.append(counted)
      }
      changed = code.done()
    }
    out.append([id, ...encodeUnsigned((changed ?? bytes).length)])
    out.append(changed ?? bytes)
  }
  return { module: out.done(), clock: clock.name }
}

/**
 * Number of integer operands that follow each instruction, by opcode. `addLoopCounters` reads operands of other types
 * itself.
 */
const OPERANDS = new Uint8Array(256)
for (const [first, last, numbers] of [
  [0x02, 0x04, 1],
  [0x0c, 0x0d, 1],
  [0x10, 0x10, 1],
  [0x11, 0x11, 2],
  [0x20, 0x26, 1],
  [0x28, 0x3e, 2],
  [0x3f, 0x42, 1],
  [0xd0, 0xd0, 1],
  [0xd2, 0xd2, 1],
])
  OPERANDS.fill(numbers, first, last + 1)
const SWITCH = 0x0e
const LOOP = 0x03
const F32_CONST = 0x43
const F64_CONST = 0x44
const TYPED_SELECT = 0x1c
const EXTENDED = 0xfc
const COPY = 10
const FILL = 11

function addLoopCounters(
  functionBody: Uint8Array,
  parameterCount: number,
  counterGlobalIndex: number,
  clockFunctionIndex: number,
): Uint8Array {
  const reader = new ByteReader(functionBody)
  const groups = reader.readVarint()
  const groupsAt = reader.at
  let locals = parameterCount
  for (let i = 0; i < groups; i++) {
    locals += reader.readVarint()
    reader.readByte()
  }
  const codeAt = reader.at
  const places: number[] = []
  let copies = false
  while (reader.at < functionBody.length) {
    const at = reader.at
    const instruction = reader.readByte()
    const operands = OPERANDS[instruction]
    if (operands > 0) {
      reader.skipVarints(operands)
      if (instruction === LOOP) places.push(reader.at)
    } else if (instruction === SWITCH) {
      const targets = reader.readVarint()
      if (targets > MAIN_LOOP_TARGETS) return functionBody
      reader.skipVarints(targets + 1)
    } else if (instruction === F32_CONST) reader.at += 4
    else if (instruction === F64_CONST) reader.at += 8
    else if (instruction === TYPED_SELECT) reader.at += reader.readVarint()
    else if (instruction === EXTENDED) {
      const which = reader.readVarint()
      if (which > FILL || which === 8 || which === 9) throw new Error(`An unknown instruction: 252 ${which}`)
      if (which < COPY) continue
      copies = true
      places.push(-at)
      reader.at += which === COPY ? 2 : 1
    } else if (instruction > 0xd2) throw new Error(`An unknown instruction: ${instruction}`)
  }
  if (places.length === 0) return functionBody

  const get = [0x23, ...encodeUnsigned(counterGlobalIndex)]
  const set = [0x24, ...encodeUnsigned(counterGlobalIndex)]
  // WebAssembly code for: if (counter <= 0) { counter = ITERATIONS_PER_CHECK; clock() }
  const look = [...get, 0x41, 0, 0x4c, 0x04, 0x40, 0x41, ...encodeSigned(ITERATIONS_PER_CHECK), ...set]
  look.push(0x10, ...encodeUnsigned(clockFunctionIndex), 0x1a, 0x0b)
  const pass = new Uint8Array([...get, 0x41, 1, 0x6b, ...set, ...look])
  // Before a copy or fill instruction, the top of the stack is the number of bytes. Store it in an additional local
  // variable, to subtract it from the counter.
  const length = encodeUnsigned(locals)
  const counted = [...get, 0x20, ...length, 0x41, BYTES_PER_ITERATION_LOG2, 0x76, 0x6b, ...set]
  const copy = new Uint8Array([0x22, ...length, ...counted, ...look])

  const out = new ByteWriter(functionBody.length + places.length * copy.length + 8)
  out.append(encodeUnsigned(groups + (copies ? 1 : 0)))
  out.append(functionBody.subarray(groupsAt, codeAt))
  if (copies) out.append([1, I32])
  let from = codeAt
  for (const place of places) {
    const at = Math.abs(place)
    out.append(functionBody.subarray(from, at))
    out.append(place > 0 ? pass : copy)
    from = at
  }
  out.append(functionBody.subarray(from))
  return out.done()
}
