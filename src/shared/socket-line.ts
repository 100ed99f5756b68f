/**
 * Sends plain values and byte arrays over a WebSocket, in order. Pages, the main process and the store process use it
 * to talk to each other.
 *
 * A message is a text frame `[value, sizes]`, followed by the bytes of its arrays in binary frames of at most `CHUNK`
 * bytes. Values that JSON can't express are encoded as `{"\u0000": [kind, ...]}`.
 */

/** Maximum size of a binary frame, in bytes. */
const CHUNK = 128 * 1024
/**
 * Arrays of up to this many bytes are sent together in one frame. Otherwise a journal of 10,000 changes would take
 * 10,000 frames.
 */
const SMALL = 16 * 1024
/** The sender pauses while more than this many bytes wait in the socket. */
const FULL = 8 * 1024 * 1024
/** Maximum number of bytes in a message, enough for the largest export. */
const MOST_BYTES = 2 ** 32
/** Key of the objects that encode values unknown to JSON. */
const MARK = '\u0000'

/** The members that a browser's WebSocket and the `ws` library have in common. */
export interface PlainSocket {
  binaryType: string
  readonly readyState: number
  readonly bufferedAmount: number
  send(data: string | Uint8Array<ArrayBuffer>): void
  close(): void
  // browsers and `ws` type their events differently
  addEventListener(type: any, listener: (event: any) => void): void
}

type Receive = (value: unknown, arrays: Uint8Array[]) => void

export class SocketLine {
  #socket: PlainSocket
  #out: (string | Uint8Array<ArrayBuffer>)[] = []
  #listeners = new Set<Receive>()
  #closers = new Set<() => void>()
  /** Messages received before the first listener was added. */
  #early: [unknown, Uint8Array[]][] = []
  #timer: ReturnType<typeof setTimeout> | undefined
  #inbox: (Message & { arrays: Uint8Array[]; filled: number }) | null = null
  #part: Uint8Array | null = null
  #ended = false
  #closing = false

  constructor(socket: PlainSocket) {
    this.#socket = socket
    socket.binaryType = 'arraybuffer'
    socket.addEventListener('open', () => this.#pump())
    socket.addEventListener('message', (event: { data: string | ArrayBuffer }) => this.#take(event.data))
    socket.addEventListener('close', () => this.#end())
    socket.addEventListener('error', () => this.#end())
  }

  get closed() {
    return this.#ended
  }

  /** Sends a value. Its byte arrays aren't copied, so they must not be changed afterwards. */
  post(value: unknown): void {
    if (this.#ended) return
    const arrays: Uint8Array<ArrayBuffer>[] = []
    const packed = pack(value, arrays)
    this.#out.push(JSON.stringify([packed, arrays.map((a) => a.byteLength)]))
    pushFrames(arrays, this.#out)
    if (this.#timer === undefined) this.#pump()
  }

  /**
   * Adds a listener for received values. It also gets the value's byte arrays as a list. Each array has its own buffer,
   * so it can be transferred to another thread without copying.
   */
  listen(run: Receive): () => void {
    this.#listeners.add(run)
    const early = this.#early
    this.#early = []
    for (const message of early) run(...message)
    return () => this.#listeners.delete(run)
  }

  /** Calls `run` once when the connection closes, or immediately if it is already closed. */
  onClose(run: () => void): () => void {
    if (this.#ended) run()
    else this.#closers.add(run)
    return () => this.#closers.delete(run)
  }

  close(): void {
    if (this.#out.length === 0 || this.#socket.readyState > 1) this.#socket.close()
    else this.#closing = true
  }

  #pump() {
    this.#timer = undefined
    if (this.#socket.readyState !== 1) return
    let next = 0
    while (next < this.#out.length && this.#socket.bufferedAmount < FULL)
      this.#socket.send(this.#out[next++]!)
    this.#out = next === this.#out.length ? [] : this.#out.slice(next)
    if (this.#out.length > 0) this.#timer = setTimeout(() => this.#pump(), 2)
    else if (this.#closing) this.#socket.close()
  }

  #take(data: string | ArrayBuffer) {
    if (typeof data === 'string') {
      if (this.#inbox) return this.#broken()
      const message = parse(data)
      if (!message) return this.#broken()
      if (message.sizes.length === 0) return this.#deliver(message, [])
      this.#inbox = { ...message, arrays: [], filled: 0 }
      this.#skipEmpty()
      return
    }
    const inbox = this.#inbox
    if (!inbox) return this.#broken()
    for (let at = 0; at < data.byteLength; ) {
      const size = inbox.sizes[inbox.arrays.length]
      if (size === undefined) return this.#broken()
      const length = Math.min(size - inbox.filled, data.byteLength - at)
      if (length === data.byteLength && length === size) {
        inbox.arrays.push(new Uint8Array(data))
      } else {
        this.#part ??= new Uint8Array(size)
        this.#part.set(new Uint8Array(data, at, length), inbox.filled)
        inbox.filled += length
        if (inbox.filled === size) {
          inbox.arrays.push(this.#part)
          this.#part = null
          inbox.filled = 0
        }
      }
      at += length
      while (inbox.sizes[inbox.arrays.length] === 0) inbox.arrays.push(new Uint8Array(0))
    }
    this.#skipEmpty()
  }

  /** Adds empty arrays, for which no bytes arrive, and delivers the message if all its arrays are complete. */
  #skipEmpty() {
    const inbox = this.#inbox!
    while (inbox.sizes[inbox.arrays.length] === 0) inbox.arrays.push(new Uint8Array(0))
    if (inbox.arrays.length < inbox.sizes.length) return
    this.#inbox = null
    this.#deliver(inbox, inbox.arrays)
  }

  #deliver(message: Message, arrays: Uint8Array[]) {
    const whole = message.marked ? revive(message.value, arrays) : message.value
    if (this.#listeners.size === 0) this.#early.push([whole, arrays])
    else for (const run of [...this.#listeners]) run(whole, arrays)
  }

  #broken() {
    this.#socket.close()
    this.#end()
  }

  #end() {
    if (this.#ended) return
    this.#ended = true
    clearTimeout(this.#timer)
    this.#out = []
    this.#inbox = null
    for (const run of [...this.#closers]) run()
  }
}

function pushFrames(arrays: Uint8Array<ArrayBuffer>[], frames: (string | Uint8Array<ArrayBuffer>)[]) {
  let small: Uint8Array<ArrayBuffer>[] = []
  let length = 0
  const join = () => {
    if (small.length === 0) return
    const joined = small.length === 1 ? small[0]! : new Uint8Array(length)
    if (small.length > 1) {
      let at = 0
      for (const array of small) {
        joined.set(array, at)
        at += array.byteLength
      }
    }
    frames.push(joined)
    small = []
    length = 0
  }
  for (const array of arrays) {
    if (array.byteLength === 0) continue
    if (array.byteLength > SMALL || length + array.byteLength > CHUNK) join()
    if (array.byteLength > SMALL) {
      for (let at = 0; at < array.byteLength; at += CHUNK) frames.push(array.subarray(at, at + CHUNK))
    } else {
      small.push(array)
      length += array.byteLength
    }
  }
  join()
}

interface Message {
  value: unknown
  /** Whether the value contains something that JSON can't express, such as a date, and has to be decoded. */
  marked: boolean
  sizes: number[]
}

function parse(text: string): Message | null {
  let message: unknown
  try {
    message = JSON.parse(text)
  } catch {
    return null
  }
  if (!Array.isArray(message) || !Array.isArray(message[1])) return null
  const sizes = message[1] as unknown[]
  let sum = 0
  for (const size of sizes) {
    if (!Number.isSafeInteger(size) || (size as number) < 0) return null
    sum += size as number
  }
  if (sum > MOST_BYTES) return null
  return { value: message[0], marked: text.includes('"\\u0000"'), sizes: sizes as number[] }
}

const VIEWS = {
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
  DataView,
}

/** Encodes everything that JSON can't express. Returns the same object if it has nothing to encode. */
function pack(value: unknown, arrays: Uint8Array<ArrayBuffer>[]): unknown {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return value
    case 'number':
      if (Number.isFinite(value) && !Object.is(value, -0)) return value
      return { [MARK]: ['number', Object.is(value, -0) ? '-0' : String(value)] }
    case 'bigint':
      return { [MARK]: ['bigint', String(value)] }
    case 'undefined':
      return { [MARK]: ['undefined'] }
    case 'object':
      return value === null ? null : packObject(value, arrays)
    default:
      throw new TypeError(`A ${typeof value} can't be sent`)
  }
}

function packObject(value: object, arrays: Uint8Array<ArrayBuffer>[]): unknown {
  if (Array.isArray(value)) {
    let copy: unknown[] | null = null
    for (let i = 0; i < value.length; i++) {
      const packed = pack(value[i], arrays)
      if (packed === value[i]) continue
      copy ??= value.slice()
      copy[i] = packed
    }
    return copy ?? value
  }
  if (ArrayBuffer.isView(value)) {
    const name = value instanceof Uint8Array ? 'Uint8Array' : value.constructor.name
    const bytes = new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength)
    return packBytes(name, bytes, arrays)
  }
  if (value instanceof ArrayBuffer) return packBytes('ArrayBuffer', new Uint8Array(value), arrays)
  if (value instanceof Map) {
    return { [MARK]: ['map', [...value].map(([k, v]) => [pack(k, arrays), pack(v, arrays)])] }
  }
  if (value instanceof Set) return { [MARK]: ['set', [...value].map((v) => pack(v, arrays))] }
  if (value instanceof Date) return { [MARK]: ['date', value.getTime()] }
  if (value instanceof Error) {
    return { [MARK]: ['error', value.name, value.message, pack({ ...value }, arrays)] }
  }
  let copy: Record<string, unknown> | null = null
  for (const key in value) {
    if (!Object.hasOwn(value, key)) continue
    const own = (value as Record<string, unknown>)[key]
    if (own === undefined || typeof own === 'function') continue
    const packed = pack(own, arrays)
    if (packed === own) continue
    copy ??= { ...(value as Record<string, unknown>) }
    put(copy, key, packed)
  }
  // An object with a key equal to `MARK` would be decoded as a special value, so it is encoded as one.
  if (Object.hasOwn(value, MARK)) return { [MARK]: ['object', Object.entries(copy ?? value)] }
  return copy ?? value
}

function packBytes(name: string, bytes: Uint8Array<ArrayBuffer>, arrays: Uint8Array<ArrayBuffer>[]) {
  // WebSockets can't send shared memory.
  const shared =
    typeof SharedArrayBuffer !== 'undefined' && (bytes.buffer as unknown) instanceof SharedArrayBuffer
  arrays.push(shared ? new Uint8Array(bytes) : bytes)
  return { [MARK]: ['bytes', name, arrays.length - 1] }
}

function revive(value: unknown, arrays: Uint8Array[]): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) {
      const old = value[i]
      if (typeof old === 'object' && old !== null) value[i] = revive(old, arrays)
    }
    return value
  }
  const record = value as Record<string, unknown>
  if (Object.hasOwn(record, MARK)) return unmark(record[MARK] as unknown[], arrays)
  for (const key in record) {
    const old = record[key]
    if (typeof old !== 'object' || old === null) continue
    const next = revive(old, arrays)
    if (next !== old) put(record, key, next)
  }
  return record
}

function unmark(mark: unknown[], arrays: Uint8Array[]): unknown {
  const [kind, a, b, c] = mark
  switch (kind) {
    case 'number':
      return Number(a)
    case 'bigint':
      return BigInt(a as string)
    case 'date':
      return new Date(a as number)
    case 'map':
      return new Map((revive(a, arrays) as [unknown, unknown][]).map(([k, v]) => [k, v]))
    case 'set':
      return new Set(revive(a, arrays) as unknown[])
    case 'error':
      return Object.assign(new Error(b as string), { name: a }, revive(c, arrays))
    case 'object': {
      const made = {}
      for (const [key, own] of a as [string, unknown][]) put(made, key, revive(own, arrays))
      return made
    }
    case 'bytes': {
      const bytes = arrays[b as number]
      if (!bytes) return undefined
      if (a === 'Uint8Array') return bytes
      if (a === 'ArrayBuffer') return bytes.buffer
      const View = Object.hasOwn(VIEWS, a as string) ? VIEWS[a as keyof typeof VIEWS] : Uint8Array
      return new (View as Uint8ArrayConstructor)(bytes.buffer as ArrayBuffer)
    }
    default:
      return undefined
  }
}

/** Sets a property. A plain assignment to "__proto__" would change the object's prototype instead. */
function put(target: object, key: string, value: unknown) {
  if (key !== '__proto__') (target as Record<string, unknown>)[key] = value
  else Object.defineProperty(target, key, { value, enumerable: true, configurable: true, writable: true })
}
