// The container format of stored documents: an encoded message and the schema in which it was written, both
// compressed.
import { DOCUMENT_FORMAT_VERSION } from '../schema/index.ts'

/** Thrown when a document container or a ZIP archive can't be read. */
export class FigFormatError extends Error {
  override name = 'FigFormatError'
  constructor(
    readonly code: 'corrupt' | 'unsupported-format',
    message: string,
  ) {
    super(message)
  }
}

/** The compression functions that are available on the current platform. They throw on invalid input. */
export interface CanvasCodecs {
  inflateRaw: (bytes: Uint8Array) => Uint8Array
  deflateRaw?: (bytes: Uint8Array) => Uint8Array
  zstdDecompress?: (bytes: Uint8Array) => Uint8Array
  zstdCompress?: (bytes: Uint8Array, level?: number) => Uint8Array
}

export type Compression = 'zstd' | 'deflate-raw'

export interface CanvasContainer {
  /** eight printable ASCII characters that name the kind of container */
  prelude: string
  version: number
  chunks: Uint8Array[]
}

export interface DecodedCanvas {
  prelude: string
  version: number
  schema: Uint8Array
  message: Uint8Array
  /** how the message is compressed */
  compression: Compression
}

/** Prelude of design files that are exchanged with other applications. */
export const PRELUDE_DESIGN = 'fig-dsgn'
/** Prelude of containers that this application writes. */
export const PRELUDE_OWN = 'fig-mrlo'
const ACCEPTED: ReadonlySet<string> = new Set([PRELUDE_DESIGN, PRELUDE_OWN])

const HEAD = 12
const ZSTD_MAGIC = [0x28, 0xb5, 0x2f, 0xfd]

/**
 * Splits a container into its header and its chunks, which are still compressed. The chunks are views into
 * `bytes`, not copies.
 */
export function readCanvasChunks(bytes: Uint8Array): CanvasContainer {
  if (bytes.length < HEAD) throw new FigFormatError('corrupt', 'not a fig container (too short)')
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const chunks: Uint8Array[] = []
  for (let at = HEAD; at < bytes.length; ) {
    if (bytes.length - at < 4) throw new FigFormatError('corrupt', 'truncated chunk header')
    const length = view.getUint32(at, true)
    at += 4
    if (bytes.length - at < length) throw new FigFormatError('corrupt', 'truncated chunk')
    chunks.push(bytes.subarray(at, at + length))
    at += length
  }
  return { prelude: String.fromCharCode(...bytes.subarray(0, 8)), version: view.getUint32(8, true), chunks }
}

export function writeCanvasChunks({ prelude, version, chunks }: CanvasContainer): Uint8Array {
  if (!/^[\x20-\x7e]{8}$/.test(prelude)) {
    throw new Error(`a prelude is 8 ASCII characters: ${JSON.stringify(prelude)}`)
  }
  const bytes = new Uint8Array(chunks.reduce((size, chunk) => size + 4 + chunk.length, HEAD))
  const view = new DataView(bytes.buffer)
  for (let i = 0; i < 8; i++) bytes[i] = prelude.charCodeAt(i)
  view.setUint32(8, version, true)
  let at = HEAD
  for (const chunk of chunks) {
    view.setUint32(at, chunk.length, true)
    bytes.set(chunk, at + 4)
    at += 4 + chunk.length
  }
  return bytes
}

export const isZstd = (bytes: Uint8Array): boolean => ZSTD_MAGIC.every((byte, i) => bytes[i] === byte)

export function decompressChunk(
  data: Uint8Array,
  codecs: CanvasCodecs,
): { bytes: Uint8Array; compression: Compression } {
  if (!isZstd(data)) return { bytes: codecs.inflateRaw(data), compression: 'deflate-raw' }
  if (!codecs.zstdDecompress) {
    throw new Error('this chunk is zstd-compressed and no zstd decoder is available')
  }
  return { bytes: codecs.zstdDecompress(data), compression: 'zstd' }
}

export function checkPrelude(prelude: string): void {
  if (ACCEPTED.has(prelude)) return
  throw new FigFormatError('unsupported-format', `not a design file (${JSON.stringify(prelude)})`)
}

export function decodeCanvas(
  bytes: Uint8Array,
  codecs: CanvasCodecs,
  options: { allowAnyPrelude?: boolean } = {},
): DecodedCanvas {
  const { prelude, version, chunks } = readCanvasChunks(bytes)
  if (!options.allowAnyPrelude) checkPrelude(prelude)
  if (chunks.length < 2) {
    throw new FigFormatError('corrupt', 'a fig container needs a schema chunk and a data chunk')
  }
  try {
    const schema = decompressChunk(chunks[0], codecs).bytes
    const message = decompressChunk(chunks[1], codecs)
    return { prelude, version, schema, message: message.bytes, compression: message.compression }
  } catch (error) {
    throw new FigFormatError(
      'corrupt',
      `cannot decompress: ${error instanceof Error ? error.message : error}`,
    )
  }
}

export interface CanvasContent {
  /** defaults to this application's own prelude */
  prelude?: string
  version: number
  schema: Uint8Array
  message: Uint8Array
  compression: Compression
  zstdLevel?: number
}

export function encodeCanvas(canvas: CanvasContent, codecs: CanvasCodecs): Uint8Array {
  const compress = compressorFor(canvas, codecs)
  return writeCanvasChunks({
    prelude: canvas.prelude ?? PRELUDE_OWN,
    version: canvas.version,
    chunks: [compress(canvas.schema), compress(canvas.message)],
  })
}

function compressorFor({ compression, zstdLevel }: CanvasContent, codecs: CanvasCodecs) {
  const { deflateRaw, zstdCompress } = codecs
  if (compression === 'zstd' && zstdCompress) return (bytes: Uint8Array) => zstdCompress(bytes, zstdLevel)
  if (compression === 'deflate-raw' && deflateRaw) return deflateRaw
  throw new Error(`no ${compression} encoder is available`)
}

/**
 * Creates a container with this application's own prelude. `schema` and `message` are passed uncompressed.
 */
export const encodeOwnCanvas = (
  schema: Uint8Array,
  message: Uint8Array,
  version: number = DOCUMENT_FORMAT_VERSION,
  codecs: CanvasCodecs,
): Uint8Array => encodeCanvas({ version, schema, message, compression: 'deflate-raw' }, codecs)
