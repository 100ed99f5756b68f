// Compares the size and speed of our document format with other formats, for a whole document.
import { FLOAT32_OPTIONS, Packr } from 'msgpackr'
import { decodeMessage, encodeMessage, messageToEngineForm } from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'
import { buildProtobufMessageType, toProtobufRecord } from './_protobuf.ts'

/**
 * Each candidate first gets the same document in the form that its encoder takes, outside the
 * timed code. One encoding per candidate gives its size and the bytes that all its decodes read.
 * The rounds then collect times, whose medians are printed alone and as ratios to the best other
 * format. The first candidate counts as ours, so the order of `candidates` matters. Memory is
 * measured last, for our format only.
 */
const LAYERS = 50_000
const ROUNDS = 15

interface Candidate {
  name: string
  encode: () => Uint8Array
  decode: (bytes: Uint8Array) => unknown
}

// encode and decode the document once. Its objects are then of the same kind as in the application, where all documents
// were decoded from bytes
const document = decodeMessage(encodeMessage(generateDocument({ layers: LAYERS })))
const engineForm = messageToEngineForm(document)
const protobuf = await buildProtobufMessageType()
/**
 * Converted here, so that the time of `encode` doesn't include building protobuf's own objects.
 */
const protobufDocument = protobuf.fromObject(toProtobufRecord('Message', document) as object)
/**
 * With `structures`, the packer remembers record layouts and the bytes can refer to them, so the
 * same `packr` has to read what it wrote. Fractions take four bytes instead of eight.
 */
const packr = new Packr({ structures: [], useFloat32: FLOAT32_OPTIONS.ALWAYS })

const candidates: Candidate[] = [
  { name: 'codec', encode: () => encodeMessage(document), decode: decodeMessage },
  {
    name: 'protobufjs',
    encode: () => protobuf.encode(protobufDocument).finish(),
    decode: (bytes) => protobuf.decode(bytes),
  },
  { name: 'msgpackr', encode: () => packr.pack(document), decode: (bytes) => packr.unpack(bytes) },
  {
    name: 'json',
    encode: () => Buffer.from(JSON.stringify(engineForm)),
    // The offset and length are needed because the bytes may be a view into a larger shared
    // buffer. Without them, the text would include its other contents.
    decode: (bytes) => JSON.parse(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString()),
  },
]

const results = candidates.map(({ name, encode, decode }) => ({
  name,
  bytes: encode(),
  encode,
  decode,
  times: { encode: [] as number[], decode: [] as number[] },
}))
// take turns, so that a busy machine slows down all formats equally
for (let round = 0; round < ROUNDS; round++) {
  for (const { encode, decode, bytes, times } of results) {
    times.encode.push(measureTime(encode))
    times.decode.push(measureTime(() => decode(bytes)))
  }
}

const [ours, ...peers] = results.map(({ name, bytes, times }) => ({
  name,
  size: bytes.length,
  encode: median(times.encode),
  decode: median(times.decode),
}))
for (const { name, size, encode, decode } of [ours, ...peers]) {
  print(`codec.${name}.size`, size / 1e6, 'MB')
  print(`codec.${name}.encode`, encode, 'ms')
  print(`codec.${name}.decode`, decode, 'ms')
}
for (const figure of ['size', 'encode', 'decode'] as const) {
  // Each figure is compared with the best peer for that figure, which can be a different format
  // each time. Below 1, ours is better: 3 MB against 4 and 6 MB gives 0.75.
  print(`codec.${figure}`, ours[figure] / Math.min(...peers.map((peer) => peer[figure])), 'ratio')
}
// Converts ms for the document to ns for a layer: 100 ms / 50,000 × 1e6 = 2,000 ns.
print('codec.encode.layer', (ours.encode / LAYERS) * 1e6, 'ns')
print('codec.decode.layer', (ours.decode / LAYERS) * 1e6, 'ns')
print('codec.encode.allocation', measureResultMemory(() => encodeMessage(document)) / LAYERS, 'bytes/layer')
print(
  'codec.decode.allocation',
  measureResultMemory(() => decodeMessage(results[0].bytes)) / LAYERS,
  'bytes/layer',
)

function measureTime(run: () => unknown): number {
  // Collecting before the clock starts keeps garbage of earlier runs out of this time. `gc` exists
  // only if Node exposes it; otherwise this does nothing.
  globalThis.gc?.()
  const start = performance.now()
  run()
  return performance.now() - start
}

function median(times: number[]): number {
  // Sorts a copy, so the caller's order stays. Of 15 times it takes index 7; of an even number,
  // the upper of the middle two.
  return [...times].sort((a, b) => a - b)[times.length >> 1]
}

/** Returns how much memory the result of a function uses, in bytes. */
function measureResultMemory(run: () => unknown): number {
  const used = () => {
    globalThis.gc?.()
    const { heapUsed, arrayBuffers } = process.memoryUsage()
    // The contents of byte arrays lie outside the JavaScript heap, so the heap alone would miss
    // most of an encoded document.
    return heapUsed + arrayBuffers
  }
  const before = used()
  const result = run()
  const after = used()
  // Using `result` after the second reading also keeps it reachable until then. Otherwise the
  // collection in `used` could free what is being measured.
  if (!result) throw new Error('nothing came back')
  return after - before
}

function print(name: string, value: number, unit: string) {
  // Values from 100 lose their decimals: 123.4 prints as 123, but 0.75 as 0.750.
  console.log(`${name} ${value >= 100 ? Math.round(value) : value.toFixed(3)} ${unit}`)
}
