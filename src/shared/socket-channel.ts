/**
 * Sends plain values and byte arrays over a WebSocket, in order. Pages, the main process and the store process use it
 * to talk to each other.
 *
 * A message is a text frame `[value, sizes]`, followed by the bytes of its arrays in binary frames of at most
 * `MAX_FRAME_BYTES` bytes. Values that JSON can't express are encoded as `{"\u0000": [kind, ...]}`.
 */

/** Maximum size of a binary frame, in bytes. */
const MAX_FRAME_BYTES = 128 * 1024
/**
 * Arrays of up to this many bytes are sent together in one frame. Otherwise a journal of 10,000 changes would take
 * 10,000 frames.
 */
const MAX_COMBINED_BYTES = 16 * 1024
/** The sender pauses while more than this many bytes wait in the socket. */
const MAX_BUFFERED_BYTES = 8 * 1024 * 1024
/** Maximum number of bytes in a message, enough for the largest export. */
const MAX_MESSAGE_BYTES = 2 ** 32
/** Key that marks an object as the encoded form of a value that JSON can't express. */
const ENCODED_KEY = '\u0000'

/** The members that a browser's WebSocket and the `ws` library have in common. */
export interface PlainSocket {
  binaryType: string
  readonly readyState: number
  readonly bufferedAmount: number
  send(data: string | Uint8Array<ArrayBuffer>): void
  close(): void
  // Typed as `any`, because browsers and `ws` have different types for their events.
  addEventListener(type: any, listener: (event: any) => void): void
}

type Receive = (value: unknown, arrays: Uint8Array[]) => void

export class SocketChannel {
  #socket: PlainSocket
  #sendQueue: (string | Uint8Array<ArrayBuffer>)[] = []
  #listeners = new Set<Receive>()
  #closeListeners = new Set<() => void>()
  /** Messages received before the first listener was added. */
  #undeliveredMessages: [unknown, Uint8Array[]][] = []
  #timer: ReturnType<typeof setTimeout> | undefined
  #incomingMessage: (Message & { arrays: Uint8Array[]; filled: number }) | null = null
  #incompleteArray: Uint8Array | null = null
  #isClosed = false
  #closesWhenSent = false

  constructor(socket: PlainSocket) {
    this.#socket = socket
    socket.binaryType = 'arraybuffer'
    socket.addEventListener('open', () => this.#sendQueued())
    socket.addEventListener('message', (event: { data: string | ArrayBuffer }) => this.#take(event.data))
    socket.addEventListener('close', () => this.#end())
    socket.addEventListener('error', () => this.#end())
  }

  get closed() {
    return this.#isClosed
  }

  /** Sends a value. Its byte arrays aren't copied, so they must not be changed afterwards. */
  post(value: unknown): void {
    if (this.#isClosed) return
    const arrays: Uint8Array<ArrayBuffer>[] = []
    const packed = encodeValue(value, arrays)
    this.#sendQueue.push(JSON.stringify([packed, arrays.map((a) => a.byteLength)]))
    addBinaryFrames(arrays, this.#sendQueue)
    if (this.#timer === undefined) this.#sendQueued()
  }

  /**
   * Adds a listener for received values. The listener also gets the value's byte arrays as a list. Each array has a
   * separate buffer, so it can be transferred to another thread without copying.
   */
  listen(listener: Receive): () => void {
    this.#listeners.add(listener)
    const early = this.#undeliveredMessages
    this.#undeliveredMessages = []
    for (const message of early) listener(...message)
    return () => this.#listeners.delete(listener)
  }

  /** Calls `listener` once when the connection closes, or immediately if it is already closed. */
  onClose(listener: () => void): () => void {
    if (this.#isClosed) listener()
    else this.#closeListeners.add(listener)
    return () => this.#closeListeners.delete(listener)
  }

  close(): void {
    if (this.#sendQueue.length === 0 || this.#socket.readyState > 1) this.#socket.close()
    else this.#closesWhenSent = true
  }

  #sendQueued() {
    this.#timer = undefined
    if (this.#socket.readyState !== 1) return
    let next = 0
    while (next < this.#sendQueue.length && this.#socket.bufferedAmount < MAX_BUFFERED_BYTES)
      this.#socket.send(this.#sendQueue[next++]!)
    this.#sendQueue = next === this.#sendQueue.length ? [] : this.#sendQueue.slice(next)
    if (this.#sendQueue.length > 0) this.#timer = setTimeout(() => this.#sendQueued(), 2)
    else if (this.#closesWhenSent) this.#socket.close()
  }

  #take(data: string | ArrayBuffer) {
    if (typeof data === 'string') {
      if (this.#incomingMessage) return this.#closeAfterInvalidMessage()
      const message = parseMessage(data)
      if (!message) return this.#closeAfterInvalidMessage()
      if (message.sizes.length === 0) return this.#deliver(message, [])
      this.#incomingMessage = { ...message, arrays: [], filled: 0 }
      this.#deliverIfComplete()
      return
    }
    const inbox = this.#incomingMessage
    if (!inbox) return this.#closeAfterInvalidMessage()
    for (let at = 0; at < data.byteLength; ) {
      const size = inbox.sizes[inbox.arrays.length]
      if (size === undefined) return this.#closeAfterInvalidMessage()
      const length = Math.min(size - inbox.filled, data.byteLength - at)
      if (length === data.byteLength && length === size) {
        inbox.arrays.push(new Uint8Array(data))
      } else {
        this.#incompleteArray ??= new Uint8Array(size)
        this.#incompleteArray.set(new Uint8Array(data, at, length), inbox.filled)
        inbox.filled += length
        if (inbox.filled === size) {
          inbox.arrays.push(this.#incompleteArray)
          this.#incompleteArray = null
          inbox.filled = 0
        }
      }
      at += length
      while (inbox.sizes[inbox.arrays.length] === 0) inbox.arrays.push(new Uint8Array(0))
    }
    this.#deliverIfComplete()
  }

  /**
   * Delivers the incoming message if all its arrays are complete. Empty arrays are added here, because no bytes arrive
   * for them.
   */
  #deliverIfComplete() {
    const inbox = this.#incomingMessage!
    while (inbox.sizes[inbox.arrays.length] === 0) inbox.arrays.push(new Uint8Array(0))
    if (inbox.arrays.length < inbox.sizes.length) return
    this.#incomingMessage = null
    this.#deliver(inbox, inbox.arrays)
  }

  #deliver(message: Message, arrays: Uint8Array[]) {
    const whole = message.marked ? decodeValue(message.value, arrays) : message.value
    if (this.#listeners.size === 0) this.#undeliveredMessages.push([whole, arrays])
    else for (const run of [...this.#listeners]) run(whole, arrays)
  }

  #closeAfterInvalidMessage() {
    this.#socket.close()
    this.#end()
  }

  #end() {
    if (this.#isClosed) return
    this.#isClosed = true
    clearTimeout(this.#timer)
    this.#sendQueue = []
    this.#incomingMessage = null
    for (const run of [...this.#closeListeners]) run()
  }
}

function addBinaryFrames(arrays: Uint8Array<ArrayBuffer>[], frames: (string | Uint8Array<ArrayBuffer>)[]) {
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
    if (array.byteLength > MAX_COMBINED_BYTES || length + array.byteLength > MAX_FRAME_BYTES) join()
    if (array.byteLength > MAX_COMBINED_BYTES) {
      for (let at = 0; at < array.byteLength; at += MAX_FRAME_BYTES)
        frames.push(array.subarray(at, at + MAX_FRAME_BYTES))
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

function parseMessage(text: string): Message | null {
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
  if (sum > MAX_MESSAGE_BYTES) return null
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

/** Encodes all parts of a value that JSON can't express. Returns the same value if there are none. */
function encodeValue(value: unknown, collectedArrays: Uint8Array<ArrayBuffer>[]): unknown {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return value
    case 'number':
      if (Number.isFinite(value) && !Object.is(value, -0)) return value
      return { [ENCODED_KEY]: ['number', Object.is(value, -0) ? '-0' : String(value)] }
    case 'bigint':
      return { [ENCODED_KEY]: ['bigint', String(value)] }
    case 'undefined':
      return { [ENCODED_KEY]: ['undefined'] }
    case 'object':
      return value === null ? null : encodeObject(value, collectedArrays)
    default:
      throw new TypeError(`A ${typeof value} can't be sent`)
  }
}

function encodeObject(value: object, collectedArrays: Uint8Array<ArrayBuffer>[]): unknown {
  if (Array.isArray(value)) {
    let copy: unknown[] | null = null
    for (let i = 0; i < value.length; i++) {
      const packed = encodeValue(value[i], collectedArrays)
      if (packed === value[i]) continue
      copy ??= value.slice()
      copy[i] = packed
    }
    return copy ?? value
  }
  if (ArrayBuffer.isView(value)) {
    const name = value instanceof Uint8Array ? 'Uint8Array' : value.constructor.name
    const bytes = new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength)
    return encodeBytes(name, bytes, collectedArrays)
  }
  if (value instanceof ArrayBuffer) return encodeBytes('ArrayBuffer', new Uint8Array(value), collectedArrays)
  if (value instanceof Map) {
    return {
      [ENCODED_KEY]: [
        'map',
        [...value].map(([k, v]) => [encodeValue(k, collectedArrays), encodeValue(v, collectedArrays)]),
      ],
    }
  }
  if (value instanceof Set)
    return { [ENCODED_KEY]: ['set', [...value].map((v) => encodeValue(v, collectedArrays))] }
  if (value instanceof Date) return { [ENCODED_KEY]: ['date', value.getTime()] }
  if (value instanceof Error) {
    return { [ENCODED_KEY]: ['error', value.name, value.message, encodeValue({ ...value }, collectedArrays)] }
  }
  let copy: Record<string, unknown> | null = null
  for (const key in value) {
    if (!Object.hasOwn(value, key)) continue
    const own = (value as Record<string, unknown>)[key]
    if (own === undefined || typeof own === 'function') continue
    const packed = encodeValue(own, collectedArrays)
    if (packed === own) continue
    copy ??= { ...(value as Record<string, unknown>) }
    setOwnProperty(copy, key, packed)
  }
  // An object with a key equal to `ENCODED_KEY` would be decoded as a special value, so it is encoded as one.
  if (Object.hasOwn(value, ENCODED_KEY)) return { [ENCODED_KEY]: ['object', Object.entries(copy ?? value)] }
  return copy ?? value
}

function encodeBytes(
  typeName: string,
  bytes: Uint8Array<ArrayBuffer>,
  collectedArrays: Uint8Array<ArrayBuffer>[],
) {
  // WebSockets can't send shared memory.
  const shared =
    typeof SharedArrayBuffer !== 'undefined' && (bytes.buffer as unknown) instanceof SharedArrayBuffer
  collectedArrays.push(shared ? new Uint8Array(bytes) : bytes)
  return { [ENCODED_KEY]: ['bytes', typeName, collectedArrays.length - 1] }
}

function decodeValue(value: unknown, arrays: Uint8Array[]): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) {
      const old = value[i]
      if (typeof old === 'object' && old !== null) value[i] = decodeValue(old, arrays)
    }
    return value
  }
  const record = value as Record<string, unknown>
  if (Object.hasOwn(record, ENCODED_KEY)) return decodeSpecialValue(record[ENCODED_KEY] as unknown[], arrays)
  for (const key in record) {
    const old = record[key]
    if (typeof old !== 'object' || old === null) continue
    const next = decodeValue(old, arrays)
    if (next !== old) setOwnProperty(record, key, next)
  }
  return record
}

function decodeSpecialValue(encodedParts: unknown[], arrays: Uint8Array[]): unknown {
  const [kind, a, b, c] = encodedParts
  switch (kind) {
    case 'number':
      return Number(a)
    case 'bigint':
      return BigInt(a as string)
    case 'date':
      return new Date(a as number)
    case 'map':
      return new Map((decodeValue(a, arrays) as [unknown, unknown][]).map(([k, v]) => [k, v]))
    case 'set':
      return new Set(decodeValue(a, arrays) as unknown[])
    case 'error':
      return Object.assign(new Error(b as string), { name: a }, decodeValue(c, arrays))
    case 'object': {
      const made = {}
      for (const [key, own] of a as [string, unknown][]) setOwnProperty(made, key, decodeValue(own, arrays))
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
function setOwnProperty(target: object, key: string, value: unknown) {
  if (key !== '__proto__') (target as Record<string, unknown>)[key] = value
  else Object.defineProperty(target, key, { value, enumerable: true, configurable: true, writable: true })
}
