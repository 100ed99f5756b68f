import { decodeText, encodeText, findEndOfText } from './encoded-text.ts'

/**
 * Thrown for bytes that aren't a valid record: they are cut off, contain impossible lengths, or are nested too deeply.
 */
export class DecodeError extends Error {
  constructor(
    message: string,
    /** Byte offset at which reading stopped. */
    readonly position: number,
    /** Type of the record that was being read, if known. */
    readonly record?: string,
  ) {
    super(message)
    this.name = 'DecodeError'
  }
}

/**
 * Thrown for data with so many records that decoding it would exhaust the memory. When compressed, such data can be
 * only a few kilobytes.
 */
export class TooManyRecordsError extends DecodeError {
  override name = 'TooManyRecordsError'
}

/**
 * Maximum number of elements in one list, such as the layers of a document. The largest real documents have a tenth of
 * that.
 */
const MAX_LIST_LENGTH = 2 ** 20
/** Maximum number of elements in all lists of the data together. */
const MAX_LISTED_ELEMENTS = 2 ** 24

/** Maximum nesting depth of records. Real documents stay below 100. */
const MAX_DEPTH = 512
const FIRST_CAPACITY = 1024

const float = new Float32Array(1)
const floatBits = new Uint32Array(float.buffer)

/** A growing byte buffer that writes and reads the basic types of the binary document format. */
export class ByteBuffer {
  /**
   * An unused buffer that is never released. If no buffer existed, a major garbage collection would discard the
   * compiled code of the codec too.
   */
  static readonly kept = new ByteBuffer()

  data: Uint8Array
  /** Byte offset at which the next value is read or written. */
  position = 0
  length: number
  /**
   * Values that `readRepeated` has already decoded from these bytes. They are reused when the same bytes occur again.
   */
  repeated?: unknown[]
  /**
   * GUIDs that `readKnownGuid` has already decoded from these bytes. They are reused when the same GUID occurs again.
   */
  guids?: unknown[]
  private depth = 0
  private listed = 0
  private isBounded = false

  constructor(data?: Uint8Array) {
    this.data = data ?? new Uint8Array(FIRST_CAPACITY)
    this.length = data?.length ?? 0
  }

  /**
   * Creates a buffer for untrusted data. Reading throws a `TooManyRecordsError` if the data contains far more records
   * than real documents.
   */
  static fromUntrusted(data: Uint8Array): ByteBuffer {
    const buffer = new ByteBuffer(data)
    buffer.isBounded = true
    return buffer
  }

  /** Returns a copy of the bytes written so far. */
  toBytes(): Uint8Array {
    return this.data.slice(0, this.position)
  }

  // ---- reading ----

  fail(message: string): never {
    throw new DecodeError(`${message} at byte ${this.position}`, this.position)
  }

  enter() {
    if (++this.depth > MAX_DEPTH) this.fail('Records nested too deeply')
  }

  leave() {
    this.depth--
  }

  readByte(): number {
    if (this.position >= this.length) this.fail('Unexpected end of data')
    return this.data[this.position++]
  }

  /** Skips the next byte if it has this value. Returns whether it did. */
  nextIs(byte: number): boolean {
    if (this.position >= this.length || this.data[this.position] !== byte) return false
    this.position++
    return true
  }

  readBool(): boolean {
    return this.readByte() !== 0
  }

  readUint(): number {
    // Most integers are ids and small counts that take one byte.
    const first = this.data[this.position]
    if (first < 128) {
      this.position++
      return first
    }
    let value = 0
    for (let shift = 0; shift < 35; shift += 7) {
      const byte = this.readByte()
      value |= (byte & 127) << shift
      if (byte < 128) return value >>> 0
    }
    return this.fail('Integer too long')
  }

  readInt(): number {
    const value = this.readUint()
    return value & 1 ? ~(value >>> 1) : value >>> 1
  }

  readUint64(): bigint {
    let value = 0n
    for (let shift = 0n; shift < 56n; shift += 7n) {
      const byte = this.readByte()
      value |= BigInt(byte & 127) << shift
      if (byte < 128) return value
    }
    return value | (BigInt(this.readByte()) << 56n)
  }

  readInt64(): bigint {
    const value = this.readUint64()
    return value & 1n ? ~(value >> 1n) : value >> 1n
  }

  readFloat(): number {
    const first = this.readByte()
    if (first === 0) return 0
    if (this.position + 3 > this.length) this.fail('Unexpected end of data')
    const { data, position } = this
    const bits = first | (data[position] << 8) | (data[position + 1] << 16) | (data[position + 2] << 24)
    this.position += 3
    floatBits[0] = (bits << 23) | (bits >>> 9)
    const value = float[0]
    return value
  }

  readString(): string {
    const end = findEndOfText(this.data, this.position)
    if (end < 0 || end >= this.length) this.fail('Unexpected end of text')
    const text = decodeText(this.data, this.position, end)
    this.position = end + 1
    return text
  }

  readBytes(): Uint8Array {
    const length = this.readUint()
    if (length > this.length - this.position) this.fail('List longer than the data')
    const bytes = this.data.slice(this.position, this.position + length)
    this.position += length
    return bytes
  }

  /**
   * Reads the number of elements in a list. Throws if the remaining bytes can't contain that many elements of at least
   * `minElementSize` bytes.
   */
  readCount(minElementSize: number): number {
    const count = this.readUint()
    if (count * minElementSize > this.length - this.position) this.fail('List longer than the data')
    this.listed += count
    if (this.isBounded && (count > MAX_LIST_LENGTH || this.listed > MAX_LISTED_ELEMENTS)) {
      throw new TooManyRecordsError('Too many records', this.position)
    }
    return count
  }

  // ---- writing ----

  /**
   * Makes sure that the buffer has space for this many more bytes. Growing copies the whole buffer, so callers that
   * know the total size should call this once.
   */
  room(byteCount: number) {
    const needed = this.position + byteCount
    if (needed <= this.data.length) return
    const grown = new Uint8Array(Math.max(needed, this.data.length * 2))
    grown.set(this.data.subarray(0, this.position))
    this.data = grown
  }

  writeByte(value: number) {
    this.room(1)
    this.data[this.position++] = value
  }

  writeBool(value: boolean) {
    this.writeByte(value ? 1 : 0)
  }

  writeUint(value: number) {
    this.room(5)
    let rest = value >>> 0
    while (rest > 127) {
      this.data[this.position++] = (rest & 127) | 128
      rest >>>= 7
    }
    this.data[this.position++] = rest
  }

  writeInt(value: number) {
    this.writeUint((value << 1) ^ (value >> 31))
  }

  writeUint64(value: bigint) {
    this.room(9)
    let rest = BigInt.asUintN(64, value)
    for (let i = 0; i < 8 && rest > 127n; i++) {
      this.data[this.position++] = Number(rest & 127n) | 128
      rest >>= 7n
    }
    this.data[this.position++] = Number(rest)
  }

  writeInt64(value: bigint) {
    const kept = BigInt.asIntN(64, value)
    this.writeUint64((kept << 1n) ^ (kept >> 63n))
  }

  writeFloat(value: number) {
    float[0] = value
    const bits = (floatBits[0] >>> 23) | (floatBits[0] << 9)
    // An exponent of 0 means zero, or a number so small that it is stored as zero. Both take a single byte.
    if ((bits & 255) === 0) {
      this.writeByte(0)
      return
    }
    this.room(4)
    const { data, position } = this
    data[position] = bits
    data[position + 1] = bits >>> 8
    data[position + 2] = bits >>> 16
    data[position + 3] = bits >>> 24
    this.position += 4
  }

  writeString(value: string) {
    this.room(value.length * 3 + 1)
    this.position = encodeText(value, this.data, this.position)
  }

  writeBytes(value: Uint8Array) {
    this.writeUint(value.length)
    this.room(value.length)
    this.data.set(value, this.position)
    this.position += value.length
  }
}
