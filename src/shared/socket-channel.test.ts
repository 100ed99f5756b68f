/*
 * Checks `SocketChannel` over a pair of linked in-memory sockets. Most tests post a value through
 * a channel on one socket and compare it with what a channel on the other delivers; the last test
 * feeds raw frames straight to a receiver instead. Delivery is synchronous, so results can be read
 * right after `post`, except when a full socket makes the channel wait for its timer.
 */
import { expect, test } from 'vitest'
import { type PlainSocket, SocketChannel } from './socket-channel.ts'

/** Creates two connected sockets that deliver messages in order. */
function pair() {
  const sockets = [0, 1].map(() => {
    const listeners: Record<string, ((event: unknown) => void)[]> = {}
    return {
      binaryType: '',
      readyState: 1,
      bufferedAmount: 0,
      sent: [] as (string | number)[],
      other: null as unknown as { emit(type: string, event: unknown): void },
      addEventListener(type: string, run: (event: unknown) => void) {
        ;(listeners[type] ??= []).push(run)
      },
      emit(type: string, event: unknown) {
        for (const run of listeners[type] ?? []) run(event)
      },
      send(data: string | Uint8Array<ArrayBuffer>) {
        this.sent.push(typeof data === 'string' ? data : data.byteLength)
        // The copy gives the receiver a buffer with exactly the frame's bytes. A frame may be a
        // `subarray`, whose own `buffer` is the whole underlying array.
        this.other.emit('message', { data: typeof data === 'string' ? data : data.slice().buffer })
      },
      // Both ends get the event, but `readyState` changes only on the end that closes.
      close() {
        this.readyState = 3
        this.emit('close', {})
        this.other.emit('close', {})
      },
    }
  })
  sockets[0]!.other = sockets[1]!
  sockets[1]!.other = sockets[0]!
  return sockets as (PlainSocket & { sent: (string | number)[]; emit(type: string, event: unknown): void })[]
}

function through(value: unknown): unknown {
  const [a, b] = pair()
  const sender = new SocketChannel(a!)
  const receiver = new SocketChannel(b!)
  let got: unknown = 'nothing'
  receiver.listen((message) => {
    got = message
  })
  sender.post(value)
  return got
}

// `marked` imitates the channel's own encoding. Unless the sender wraps it as an `object` entry
// list, it would arrive as byte array 0.
test('transfers JSON values and others, such as dates and maps', () => {
  const value = {
    text: 'ğ "\u0000" \ud83d\ude00',
    list: [1, undefined, null, -0, Number.NaN, -Infinity, 12n],
    map: new Map<unknown, unknown>([['a', new Set([1, { b: new Uint8Array([1, 2]) }])]]),
    when: new Date(5),
    empty: new Uint8Array(0),
    floats: new Float32Array([1.5, -2]),
    raw: new Uint8Array([7, 8]).buffer,
    marked: { '\u0000': ['bytes', 'Uint8Array', 0], more: new Uint8Array([3]) },
    deep: [[{ x: new Uint8Array([9]) }]],
  }
  expect(through(value)).toEqual(value)
  // Errors are rebuilt as a plain `Error` with the name copied over, so the fields are compared
  // one by one.
  const error = through(Object.assign(new TypeError('no'), { code: 'EX' })) as Error & { code: string }
  expect([error instanceof Error, error.name, error.message, error.code]).toEqual([
    true,
    'TypeError',
    'no',
    'EX',
  ])
})

test('doesn’t change the sent value or any prototype', () => {
  const value = JSON.parse('{"__proto__": {"evil": true}, "n": 1}')
  // The bytes force the sender to copy the object and the receiver to decode it, the two steps
  // that could mishandle the own key "__proto__".
  value.bytes = new Uint8Array([1])
  const keys = Object.keys(value)
  const got = through(value) as Record<string, unknown>
  expect(Object.keys(value)).toEqual(keys)
  expect(Object.getPrototypeOf(got)).toBe(Object.prototype)
  expect(got.evil).toBeUndefined()
})

test('splits and rejoins large arrays, each with its own buffer', () => {
  const [a, b] = pair()
  const sender = new SocketChannel(a!)
  const big = Uint8Array.from({ length: 300_000 }, (_, i) => i % 251)
  sender.post([big, new Uint8Array([1]), big.subarray(10, 20)])
  const seen: Uint8Array[][] = []
  const receiver = new SocketChannel(b!)
  // The receiving channel exists but has no listener yet, so it holds this message until `listen`.
  // The 300,000 bytes travel as frames of 131,072, 131,072 and 37,856 bytes, and the two small
  // arrays share one of 11.
  sender.post([big, new Uint8Array([1]), big.subarray(10, 20)])
  receiver.listen((value) => seen.push(value as Uint8Array[]))
  const [got] = seen
  expect(got![0]).toEqual(big)
  expect(got![2]).toEqual(big.slice(10, 20))
  expect(new Set(got!.map((array) => array.buffer)).size).toBe(3)
  expect(Math.max(...a!.sent.filter((size) => typeof size === 'number'))).toBe(128 * 1024)
})

test('pauses while the socket is full', async () => {
  const [a, b] = pair()
  const sender = new SocketChannel(a!)
  const receiver = new SocketChannel(b!)
  const got: unknown[] = []
  receiver.listen((value) => got.push(value))
  const socket = a as unknown as { bufferedAmount: number }
  // Above the limit of 8,388,608 bytes, so the first `post` starts a timer and the second only
  // joins the queue.
  socket.bufferedAmount = 9e6
  sender.post(1)
  sender.post(2)
  expect(got).toEqual([])
  socket.bufferedAmount = 0
  await expect.poll(() => got).toEqual([1, 2])
})

// Each of the two large sizes would pass alone; their sum exceeds 2 ** 32.
test.each([
  ['no JSON', 'x'],
  ['no sizes', '{}'],
  ['a negative size', '[1, [-1]]'],
  ['more bytes than any message holds', '[1, [4294967296, 4294967296]]'],
  ['bytes that nobody announced', new ArrayBuffer(4)],
])('closes on %s', (_name, data) => {
  const [a, b] = pair()
  const line = new SocketChannel(b!)
  // A counter shows that the listener runs once, although both the socket's close event and the
  // channel's own cleanup end the channel.
  let closed = 0
  line.onClose(() => closed++)
  b!.emit('message', { data })
  expect([closed, line.closed, a!.readyState === 1]).toEqual([1, true, true])
})
