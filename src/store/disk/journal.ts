import { crc32, deflateRawSync, inflateRawSync } from 'node:zlib'
import type { BatchKind } from '../../shared/store/index.ts'
import { plainBytes } from './read.ts'

/**
 * A segment is a header and then frames, back to back. All numbers are little-endian:
 * header: magic 8, format version u32, document format version u32, schema SHA-1 20, base seq u64, created f64
 * frame: magic u32, payload length u32, CRC-32 of the payload u32, payload
 * payload: seq u64, session u32, batch u32, wall clock f64, stamp 16, kind u8, flags u8, label length u16,
 *          label, message
 */
export const HEADER_SIZE = 52
const FRAME_HEAD = 12
const PAYLOAD_FIXED = 44

const JOURNAL_MAGIC = Buffer.from('MRLOJRNL', 'ascii')
const FRAME_MAGIC = 0x4d46524d
const DEFLATED = 1
/** Bytes; a shorter message isn't worth the time. */
const DEFLATE_THRESHOLD = 4096
const STAMP_LENGTH = 16
const LONGEST_LABEL = 65_535

const KINDS: readonly BatchKind[] = ['edit', 'undo', 'redo', 'restore', 'remote', 'merge', 'update']

export function kindCode(kind: BatchKind): number {
  const code = KINDS.indexOf(kind)
  if (code < 0) throw new Error(`unknown batch kind ${kind}`)
  return code
}

/** A kind of a later build reads as an edit: its changes count all the same. */
export const kindName = (code: number): BatchKind => KINDS[code] ?? 'edit'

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

export interface FrameRecord extends FrameMeta {
  message: Uint8Array
  /** Where the frame starts in its segment. */
  offset: number
  size: number
}

export interface SegmentScan {
  header: SegmentHeader
  frames: FrameRecord[]
  /** Bytes of the header and the frames that are sound. */
  goodLength: number
  badBytes: number
  /** Sound frames behind a damaged place: told about, not used. */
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
  if (labelLength > LONGEST_LABEL) throw new Error('label too long')
  if (meta.hlc.length !== STAMP_LENGTH || Buffer.byteLength(meta.hlc) !== STAMP_LENGTH) {
    throw new Error(`an HLC is 16 ASCII bytes: ${meta.hlc}`)
  }
  const deflated = message.length > DEFLATE_THRESHOLD
  const body = deflated ? deflateRawSync(message, { level: 1 }) : message
  const payloadLength = PAYLOAD_FIXED + labelLength + body.length
  const frame = Buffer.allocUnsafe(FRAME_HEAD + payloadLength)
  frame.writeUInt32LE(FRAME_MAGIC, 0)
  frame.writeUInt32LE(payloadLength, 4)
  let at = FRAME_HEAD
  // two halves are quicker than a big integer, and a journal never reaches 2^53 frames
  frame.writeUInt32LE(meta.seq >>> 0, at)
  frame.writeUInt32LE(Math.floor(meta.seq / 2 ** 32), at + 4)
  frame.writeUInt32LE(meta.sessionID >>> 0, at + 8)
  frame.writeUInt32LE(meta.batchSeq >>> 0, at + 12)
  frame.writeDoubleLE(meta.wallClock, at + 16)
  frame.write(meta.hlc, at + 24, 'latin1')
  frame[at + 40] = kindCode(meta.kind)
  frame[at + 41] = deflated ? DEFLATED : 0
  frame.writeUInt16LE(labelLength, at + 42)
  at += PAYLOAD_FIXED
  if (labelLength > 0) frame.write(meta.label, at, 'utf8')
  frame.set(body, at + labelLength)
  frame.writeUInt32LE(checksum(frame, FRAME_HEAD, frame.length), 8)
  return frame
}

/** The frame at the offset, or null when no sound one starts there. Without `bodies` its message is empty. */
export function readFrameAt(bytes: Uint8Array, offset: number, bodies = true): FrameRecord | null {
  const buffer = bytes instanceof Buffer ? bytes : asBuffer(bytes)
  if (offset + FRAME_HEAD > buffer.length || buffer.readUInt32LE(offset) !== FRAME_MAGIC) return null
  const payloadLength = buffer.readUInt32LE(offset + 4)
  const start = offset + FRAME_HEAD
  const end = start + payloadLength
  if (payloadLength < PAYLOAD_FIXED || end > buffer.length) return null
  if (checksum(buffer, start, end) !== buffer.readUInt32LE(offset + 8)) return null
  const labelStart = start + PAYLOAD_FIXED
  const bodyStart = labelStart + buffer.readUInt16LE(start + 42)
  if (bodyStart > end) return null
  let message = NOTHING
  if (bodies) {
    message = new Uint8Array(buffer.buffer, buffer.byteOffset + bodyStart, end - bodyStart)
    if (buffer[start + 41]! & DEFLATED) {
      try {
        message = plainBytes(inflateRawSync(message))
      } catch {
        return null
      }
    }
  }
  return {
    seq: buffer.readUInt32LE(start) + buffer.readUInt32LE(start + 4) * 2 ** 32,
    sessionID: buffer.readUInt32LE(start + 8),
    batchSeq: buffer.readUInt32LE(start + 12),
    wallClock: buffer.readDoubleLE(start + 16),
    hlc: buffer.toString('latin1', start + 24, start + 40),
    kind: kindName(buffer[start + 40]!),
    label: bodyStart > labelStart ? buffer.toString('utf8', labelStart, bodyStart) : '',
    message,
    offset,
    size: FRAME_HEAD + payloadLength,
  }
}

const NOTHING = new Uint8Array(0)

/** Below this many bytes a call into zlib takes longer than the sum itself. */
const SHORT = 512
const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1
  return value
})

function checksum(bytes: Uint8Array, start: number, end: number): number {
  if (end - start > SHORT) return crc32(bytes.subarray(start, end))
  let crc = 0xffffffff
  for (let at = start; at < end; at++) crc = CRC_TABLE[(crc ^ bytes[at]!) & 255]! ^ (crc >>> 8)
  return (crc ^ 0xffffffff) >>> 0
}

/** Reads the sound beginning of a segment: frames in sequence, up to the first thing that isn't one. */
export function scanSegment(bytes: Uint8Array, expectSeq?: number, bodies = true): SegmentScan {
  const header = decodeHeader(bytes)
  const buffer = asBuffer(bytes)
  const frames: FrameRecord[] = []
  let expected = expectSeq ?? header.baseSeq
  let at = HEADER_SIZE
  while (at < bytes.length) {
    const frame = readFrameAt(buffer, at, bodies)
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
    droppedFrames: at < bytes.length ? countFrames(bytes, at + 1) : 0,
  }
}

function countFrames(bytes: Uint8Array, from: number): number {
  const buffer = asBuffer(bytes)
  const magic = Buffer.alloc(4)
  magic.writeUInt32LE(FRAME_MAGIC)
  let count = 0
  for (let at = buffer.indexOf(magic, from); at >= 0; ) {
    const frame = readFrameAt(bytes, at)
    if (frame) count++
    at = buffer.indexOf(magic, at + (frame?.size ?? 1))
  }
  return count
}
