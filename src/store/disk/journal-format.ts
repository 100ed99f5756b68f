import { crc32, deflateRawSync, inflateRawSync } from 'node:zlib'
import type { BatchKind } from '../../shared/store/index.ts'
import { toPlainBytes } from './read-file.ts'

/**
 * A journal contains the changes to a file, in several segment files. Each of these has a header and one frame per
 * change. All numbers are little-endian.
 *
 * header: magic 8, format version u32, document format version u32, schema SHA-1 20, base seq u64, created f64
 * frame: magic u32, payload length u32, CRC-32 of the payload u32, payload
 * payload: seq u64, session u32, batch u32, wall clock f64, stamp 16, kind u8, flags u8, label length u16,
 *          label, message
 */
export const HEADER_SIZE = 52
const FRAME_HEADER_SIZE = 12
const FIXED_PAYLOAD_SIZE = 44

const JOURNAL_MAGIC = Buffer.from('MRLOJRNL', 'ascii')
const FRAME_MAGIC = 0x4d46524d
const DEFLATED_FLAG = 1
/** Messages up to this many bytes aren't compressed, because it wouldn't be worth the time. */
const DEFLATE_THRESHOLD = 4096
const STAMP_LENGTH = 16
const MAX_LABEL_BYTES = 65_535

const KINDS_BY_CODE: readonly BatchKind[] = ['edit', 'undo', 'redo', 'restore', 'remote', 'merge', 'update']

export function codeOfKind(kind: BatchKind): number {
  const code = KINDS_BY_CODE.indexOf(kind)
  if (code < 0) throw new Error(`unknown batch kind ${kind}`)
  return code
}

/**
 * Returns the kind of a change. Kinds from a newer version of the application are treated as edits, so that the change
 * isn't lost.
 */
export const kindOfCode = (code: number): BatchKind => KINDS_BY_CODE[code] ?? 'edit'

export interface SegmentHeader {
  formatVersion: number
  documentFormatVersion: number
  schemaSha1: string
  baseSeq: number
  createdAt: number
}

export interface FrameMeta {
  seq: number
  sessionID: number
  batchSeq: number
  wallClock: number
  hlc: string
  kind: BatchKind
  label: string
}

/**
 * A journal entry (frame) in the bytes of its segment file. Its fields are decoded when they are read, because opening
 * a file examines thousands of frames and needs little of each.
 */
export class FrameRecord implements FrameMeta {
  constructor(
    private readonly segment: Buffer,
    /** Where the entry starts in its segment file. */
    readonly offset: number,
    readonly size: number,
    readonly seq: number,
    /** The decompressed or converted message. Null if the segment contains the message as it is. */
    private readonly ownMessage: Uint8Array | null,
  ) {}

  get sessionID(): number {
    return this.segment.readUInt32LE(this.offset + FRAME_HEADER_SIZE + 8)
  }

  get batchSeq(): number {
    return this.segment.readUInt32LE(this.offset + FRAME_HEADER_SIZE + 12)
  }

  get wallClock(): number {
    return this.segment.readDoubleLE(this.offset + FRAME_HEADER_SIZE + 16)
  }

  get hlc(): string {
    const start = this.offset + FRAME_HEADER_SIZE + 24
    return this.segment.toString('latin1', start, start + STAMP_LENGTH)
  }

  get kind(): BatchKind {
    return kindOfCode(this.segment[this.offset + FRAME_HEADER_SIZE + 40]!)
  }

  get label(): string {
    return this.segment.toString(
      'utf8',
      this.offset + FRAME_HEADER_SIZE + FIXED_PAYLOAD_SIZE,
      this.#messageStart,
    )
  }

  get message(): Uint8Array {
    if (this.ownMessage) return this.ownMessage
    const { buffer, byteOffset } = this.segment
    const start = this.#messageStart
    return new Uint8Array(buffer, byteOffset + start, this.offset + this.size - start)
  }

  withMessage(message: Uint8Array): FrameRecord {
    return new FrameRecord(this.segment, this.offset, this.size, this.seq, message)
  }

  get #messageStart(): number {
    return messageStartOf(this.segment, this.offset)
  }
}

const messageStartOf = (segment: Buffer, offset: number) =>
  offset + FRAME_HEADER_SIZE + FIXED_PAYLOAD_SIZE + segment.readUInt16LE(offset + FRAME_HEADER_SIZE + 42)

export interface SegmentScan {
  header: SegmentHeader
  frames: FrameRecord[]
  /** Length of the file's header and all intact entries, in bytes. */
  goodLength: number
  /** Number of bytes after the last intact entry. */
  badBytes: number
  /** Number of intact entries after a damaged part of the file. `frames` doesn't contain them. */
  droppedFrames: number
}

export function encodeHeader(header: SegmentHeader): Uint8Array {
  if (!/^[0-9a-f]{40}$/.test(header.schemaSha1)) throw new Error(`bad schema sha1 ${header.schemaSha1}`)
  const bytes = Buffer.alloc(HEADER_SIZE)
  JOURNAL_MAGIC.copy(bytes)
  bytes.writeUInt32LE(header.formatVersion, 8)
  bytes.writeUInt32LE(header.documentFormatVersion, 12)
  bytes.write(header.schemaSha1, 16, 'hex')
  bytes.writeBigUInt64LE(BigInt(header.baseSeq), 36)
  bytes.writeDoubleLE(header.createdAt, 44)
  return bytes
}

const asBuffer = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)

export function decodeHeader(bytes: Uint8Array): SegmentHeader {
  const buffer = asBuffer(bytes)
  if (buffer.length < HEADER_SIZE || !buffer.subarray(0, 8).equals(JOURNAL_MAGIC)) {
    throw new Error('not a journal segment')
  }
  return {
    formatVersion: buffer.readUInt32LE(8),
    documentFormatVersion: buffer.readUInt32LE(12),
    schemaSha1: buffer.toString('hex', 16, 36),
    baseSeq: Number(buffer.readBigUInt64LE(36)),
    createdAt: buffer.readDoubleLE(44),
  }
}

export function encodeFrame(meta: FrameMeta, message: Uint8Array): Uint8Array {
  const labelLength = Buffer.byteLength(meta.label)
  if (labelLength > MAX_LABEL_BYTES) throw new Error('label too long')
  if (meta.hlc.length !== STAMP_LENGTH || Buffer.byteLength(meta.hlc) !== STAMP_LENGTH) {
    throw new Error(`an HLC is 16 ASCII bytes: ${meta.hlc}`)
  }
  const deflated = message.length > DEFLATE_THRESHOLD
  const body = deflated ? deflateRawSync(message, { level: 1 }) : message
  const payloadLength = FIXED_PAYLOAD_SIZE + labelLength + body.length
  const frame = Buffer.allocUnsafe(FRAME_HEADER_SIZE + payloadLength)
  frame.writeUInt32LE(FRAME_MAGIC, 0)
  frame.writeUInt32LE(payloadLength, 4)
  let at = FRAME_HEADER_SIZE
  // Two 32-bit halves are faster than a 64-bit integer, and a journal never has 2^53 entries.
  frame.writeUInt32LE(meta.seq >>> 0, at)
  frame.writeUInt32LE(Math.floor(meta.seq / 2 ** 32), at + 4)
  frame.writeUInt32LE(meta.sessionID >>> 0, at + 8)
  frame.writeUInt32LE(meta.batchSeq >>> 0, at + 12)
  frame.writeDoubleLE(meta.wallClock, at + 16)
  frame.write(meta.hlc, at + 24, 'latin1')
  frame[at + 40] = codeOfKind(meta.kind)
  frame[at + 41] = deflated ? DEFLATED_FLAG : 0
  frame.writeUInt16LE(labelLength, at + 42)
  at += FIXED_PAYLOAD_SIZE
  if (labelLength > 0) frame.write(meta.label, at, 'utf8')
  frame.set(body, at + labelLength)
  frame.writeUInt32LE(checksum(frame, FRAME_HEADER_SIZE, frame.length), 8)
  return frame
}

/**
 * Reads the journal entry at an offset. Returns null if there is no intact one. `shouldDecompress`: whether to
 * decompress its message.
 */
export function readFrameAt(bytes: Uint8Array, offset: number, shouldDecompress = true): FrameRecord | null {
  const buffer = bytes instanceof Buffer ? bytes : asBuffer(bytes)
  if (offset + FRAME_HEADER_SIZE > buffer.length || buffer.readUInt32LE(offset) !== FRAME_MAGIC) return null
  const payloadLength = buffer.readUInt32LE(offset + 4)
  const start = offset + FRAME_HEADER_SIZE
  const end = start + payloadLength
  if (payloadLength < FIXED_PAYLOAD_SIZE || end > buffer.length) return null
  if (checksum(buffer, start, end) !== buffer.readUInt32LE(offset + 8)) return null
  const bodyStart = messageStartOf(buffer, offset)
  if (bodyStart > end) return null
  let unpacked: Uint8Array | null = null
  if (shouldDecompress && buffer[start + 41]! & DEFLATED_FLAG) {
    try {
      unpacked = toPlainBytes(inflateRawSync(buffer.subarray(bodyStart, end)))
    } catch {
      return null
    }
  }
  const seq = buffer.readUInt32LE(start) + buffer.readUInt32LE(start + 4) * 2 ** 32
  return new FrameRecord(buffer, offset, FRAME_HEADER_SIZE + payloadLength, seq, unpacked)
}

/** For fewer bytes than this, calling zlib takes longer than computing the checksum here. */
const MIN_ZLIB_CHECKSUM_BYTES = 512
/**
 * Tables for the CRC-32 checksum. They contain the effect of a byte that is followed by 0, 1, 2 or 3 others, so that
 * four bytes can be processed at once.
 */
const CRC_TABLE = new Uint32Array(4 * 256)
for (let byte = 0; byte < 256; byte++) {
  let value = byte
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1
  CRC_TABLE[byte] = value
}
for (let i = 256; i < CRC_TABLE.length; i++) {
  const before = CRC_TABLE[i - 256]!
  CRC_TABLE[i] = (before >>> 8) ^ CRC_TABLE[before & 255]!
}

function checksum(bytes: Buffer, start: number, end: number): number {
  if (end - start > MIN_ZLIB_CHECKSUM_BYTES) return crc32(bytes.subarray(start, end))
  let crc = -1
  let at = start
  for (; at + 4 <= end; at += 4) {
    crc ^= bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16) | (bytes[at + 3]! << 24)
    crc =
      CRC_TABLE[768 + (crc & 255)]! ^
      CRC_TABLE[512 + ((crc >>> 8) & 255)]! ^
      CRC_TABLE[256 + ((crc >>> 16) & 255)]! ^
      CRC_TABLE[crc >>> 24]!
  }
  for (; at < end; at++) crc = CRC_TABLE[(crc ^ bytes[at]!) & 255]! ^ (crc >>> 8)
  return (crc ^ -1) >>> 0
}

/** Reads the entries of a journal's segment file, up to the first entry that is damaged or out of sequence. */
export function parseSegment(bytes: Uint8Array, firstSeq?: number, shouldDecompress = true): SegmentScan {
  const header = decodeHeader(bytes)
  const buffer = asBuffer(bytes)
  const frames: FrameRecord[] = []
  let expected = firstSeq ?? header.baseSeq
  let at = HEADER_SIZE
  while (at < bytes.length) {
    const frame = readFrameAt(buffer, at, shouldDecompress)
    if (frame?.seq !== expected) break
    frames.push(frame)
    expected++
    at += frame.size
  }
  return {
    header,
    frames,
    goodLength: at,
    badBytes: bytes.length - at,
    droppedFrames: at < bytes.length ? findIntactFrames(bytes, at + 1).length : 0,
  }
}

/** Returns all intact journal entries from an offset on. Damaged parts between them are skipped. */
export function findIntactFrames(bytes: Uint8Array, fromOffset: number): FrameRecord[] {
  const buffer = asBuffer(bytes)
  const magic = Buffer.alloc(4)
  magic.writeUInt32LE(FRAME_MAGIC)
  const frames: FrameRecord[] = []
  for (let at = buffer.indexOf(magic, fromOffset); at >= 0; ) {
    const frame = readFrameAt(buffer, at)
    if (frame) frames.push(frame)
    at = buffer.indexOf(magic, at + (frame?.size ?? 1))
  }
  return frames
}
