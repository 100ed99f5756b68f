/*
 * Reads and writes ZIP archives that are held completely in memory. Reading starts at the end of
 * the file: the end record gives the position of the central directory, whose headers lead to the
 * local header and data of each file. Sizes and checksums come from the central directory, and a
 * mismatch throws instead of returning damaged data. Writing computes the exact size first, then
 * fills one buffer from front to back, so the position of each local header is known before the
 * directory that refers to it is written. ZIP64 archives can be read but are not written.
 */
import { FigFormatError } from './canvas-container.ts'
import { crc32 } from './crc32.ts'

export interface ZipEntry {
  /** ends in "/" for a folder */
  name: string
  data: Uint8Array
}

const SIG_LOCAL = 0x04034b50
const SIG_CENTRAL = 0x02014b50
const SIG_EOCD = 0x06054b50
const SIG_EOCD64_LOCATOR = 0x07064b50
const SIG_EOCD64 = 0x06064b50

const LOCAL_SIZE = 30
const CENTRAL_SIZE = 46
const END_SIZE = 22
const LONGEST_COMMENT = 65535
/**
 * A 32-bit field with this value means that the real number is in a ZIP64 record.
 */
const IN_ZIP64 = 0xffffffff

const STORED = 0
const DEFLATED = 8
const VERSION = 20
const MADE_ON_UNIX = 0x0314
const UTF8_NAMES = 0x0800

const corrupt = (message: string) => new FigFormatError('corrupt', message)

/**
 * Reads the files in a ZIP archive, in the order of its directory and without folders. Files stored without
 * compression are views into `bytes`, not copies.
 */
export function readZip(bytes: Uint8Array, inflateRaw?: (bytes: Uint8Array) => Uint8Array): ZipEntry[] {
  // `bytes` may be a view into a larger buffer, so its offset must be passed on. Positions then
  // count from the start of the archive.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const { count, offset } = findCentralDirectory(view)
  const entries: ZipEntry[] = []
  let at = offset
  // Bytes of the archive that are not yet accounted for by an entry.
  let left = bytes.length
  for (let i = 0; i < count; i++) {
    const member = readCentralHeader(bytes, view, at)
    at = member.next
    if (member.name.endsWith('/')) continue
    entries.push({ name: member.name, data: readMember(bytes, view, member, inflateRaw) })
    // refuse archives whose entries overlap: thousands of entries could contain the same large file, which would take
    // hours to read
    left -= LOCAL_SIZE + member.compressed
    if (left < 0) throw corrupt('ZIP entries share their bytes')
  }
  return entries
}

/**
 * Finds the end record by searching backwards, because a comment of unknown length may follow it.
 */
function findCentralDirectory(view: DataView): { count: number; offset: number } {
  const size = view.byteLength
  let end = size - END_SIZE
  const first = Math.max(0, end - LONGEST_COMMENT)
  while (end >= first && view.getUint32(end, true) !== SIG_EOCD) end--
  // Also reached if the file is shorter than 22 bytes: `end` is then negative and the loop never
  // runs.
  if (end < first) throw corrupt('not a ZIP file (no end of central directory)')
  const count = view.getUint16(end + 10, true)
  const offset = view.getUint32(end + 16, true)
  // These values may also be real, such as exactly 65,535 files. Without a ZIP64 locator they are
  // used as they are.
  const needsZip64 = count === 0xffff || offset === IN_ZIP64
  if (!needsZip64 || end < 20 || view.getUint32(end - 20, true) !== SIG_EOCD64_LOCATOR)
    return { count, offset }
  // The locator takes the 20 bytes before the end record and holds the position of the ZIP64
  // record at its offset 8.
  const record = Number(view.getBigUint64(end - 12, true))
  if (record + 56 > size || view.getUint32(record, true) !== SIG_EOCD64) {
    throw corrupt('bad ZIP64 end of central directory')
  }
  return {
    count: Number(view.getBigUint64(record + 32, true)),
    offset: Number(view.getBigUint64(record + 48, true)),
  }
}

/**
 * What the central directory says about one entry, after ZIP64 values have replaced the 32-bit
 * ones.
 */
interface Member {
  name: string
  method: number
  crc: number
  compressed: number
  size: number
  /** position of the local header */
  offset: number
  /** position of the next header in the central directory */
  next: number
}

function readCentralHeader(bytes: Uint8Array, view: DataView, at: number): Member {
  // The range is checked first, because reading past the end of a DataView throws a RangeError
  // instead of the format error.
  if (at + CENTRAL_SIZE > bytes.length || view.getUint32(at, true) !== SIG_CENTRAL) {
    throw corrupt('bad ZIP central directory')
  }
  // The name, the extra fields and a comment follow the fixed part. Their lengths determine where
  // the next header starts.
  const nameEnd = at + CENTRAL_SIZE + view.getUint16(at + 28, true)
  const extraEnd = nameEnd + view.getUint16(at + 30, true)
  const next = extraEnd + view.getUint16(at + 32, true)
  if (next > bytes.length) throw corrupt('bad ZIP central directory')
  const member: Member = {
    name: new TextDecoder().decode(bytes.subarray(at + CENTRAL_SIZE, nameEnd)),
    method: view.getUint16(at + 10, true),
    crc: view.getUint32(at + 16, true),
    compressed: view.getUint32(at + 20, true),
    size: view.getUint32(at + 24, true),
    offset: view.getUint32(at + 42, true),
    next,
  }
  applyZip64Sizes(view, nameEnd, extraEnd, member)
  return member
}

/**
 * Walks through the extra fields, each with a 2-byte id, a 2-byte length and its data, and takes
 * the 64-bit values from the one with id 1.
 */
function applyZip64Sizes(view: DataView, start: number, end: number, member: Member) {
  for (let at = start; at + 4 <= end; ) {
    const id = view.getUint16(at, true)
    const recordEnd = Math.min(end, at + 4 + view.getUint16(at + 2, true))
    let value = at + 4
    if (id === 1) {
      // The order is fixed by the format, and a value is present only if its 32-bit field is full.
      // If just `size` and `offset` are full, `offset` is the second value, 8 bytes in.
      for (const field of ['size', 'compressed', 'offset'] as const) {
        if (member[field] !== IN_ZIP64 || value + 8 > recordEnd) continue
        member[field] = Number(view.getBigUint64(value, true))
        value += 8
      }
    }
    at = recordEnd
  }
}

function readMember(
  bytes: Uint8Array,
  view: DataView,
  { name, method, crc, compressed, size, offset }: Member,
  inflateRaw?: (bytes: Uint8Array) => Uint8Array,
): Uint8Array {
  if (offset + LOCAL_SIZE > bytes.length || view.getUint32(offset, true) !== SIG_LOCAL) {
    throw corrupt(`bad ZIP local header for ${name}`)
  }
  // The name and extra lengths are read again from the local header, because its extra fields may
  // differ from those in the directory.
  const start = offset + LOCAL_SIZE + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true)
  if (start + compressed > bytes.length) throw corrupt(`truncated ZIP entry ${name}`)
  let data = bytes.subarray(start, start + compressed)
  if (method === DEFLATED) {
    if (!inflateRaw) {
      throw new FigFormatError(
        'unsupported-format',
        `ZIP entry ${name} is deflated and no inflater is available`,
      )
    }
    data = inflateRaw(data)
  } else if (method !== STORED) {
    throw new FigFormatError('unsupported-format', `ZIP entry ${name} uses compression method ${method}`)
  }
  // For stored entries this also requires the compressed and uncompressed sizes to be equal.
  if (data.length !== size) throw corrupt(`ZIP entry ${name} has the wrong size`)
  if (crc32(data) !== crc) throw corrupt(`ZIP entry ${name} fails its CRC check`)
  return data
}

/** Writes a ZIP archive without compression, because images and PDFs are compressed already. */
export function writeZip(entries: readonly ZipEntry[], options: { date?: Date } = {}): Uint8Array {
  const encoder = new TextEncoder()
  // Names are encoded before anything is measured, because lengths count bytes: "images/süß.png"
  // has 14 characters but 16 bytes.
  const members = entries.map(({ name, data }) => ({
    name: encoder.encode(name),
    data,
    crc: crc32(data),
    at: 0,
  }))
  // Each name counts twice, once for the local and once for the central header. The sum must match
  // what is written below exactly, since it sets the size of the buffer.
  const total = members.reduce(
    (sum, { name, data }) => sum + LOCAL_SIZE + CENTRAL_SIZE + name.length * 2 + data.length,
    END_SIZE,
  )
  // The limits of the 32-bit offsets and the 16-bit file count.
  if (total > 0xffffffff || members.length > 0xffff) {
    throw new Error('An archive holds at most 65,535 files and 4 GB')
  }
  const bytes = new Uint8Array(total)
  const view = new DataView(bytes.buffer)
  const [time, date] = dosDateTime(options.date ?? new Date())
  let at = 0
  const u16 = (value: number) => {
    view.setUint16(at, value, true)
    at += 2
  }
  const u32 = (value: number) => {
    view.setUint32(at, value, true)
    at += 4
  }
  const raw = (value: Uint8Array) => {
    bytes.set(value, at)
    at += value.length
  }
  // writes the fields that a file's local and central headers have in common
  const describe = ({ name, data, crc }: (typeof members)[number]) => {
    // The order of these calls is the order of the fields in the format.
    for (const value of [VERSION, UTF8_NAMES, STORED, time, date]) u16(value)
    for (const value of [crc, data.length, data.length]) u32(value)
    u16(name.length)
    u16(0)
  }
  for (const member of members) {
    // Remembered for the central header, which is written after all the data.
    member.at = at
    u32(SIG_LOCAL)
    describe(member)
    raw(member.name)
    raw(member.data)
  }
  const directory = at
  for (const [i, member] of members.entries()) {
    u32(SIG_CENTRAL)
    u16(MADE_ON_UNIX)
    describe(member)
    // Comment length, disk number and internal attributes.
    for (let unused = 0; unused < 3; unused++) u16(0)
    // The upper 16 bits hold the Unix file mode, which tells folders from ordinary files.
    u32((entries[i].name.endsWith('/') ? 0o40755 : 0o100644) * 65536)
    u32(member.at)
    raw(member.name)
  }
  const directorySize = at - directory
  u32(SIG_EOCD)
  for (const value of [0, 0, members.length, members.length]) u16(value)
  u32(directorySize)
  u32(directory)
  // No comment, so the end record is exactly the last 22 bytes.
  u16(0)
  return bytes
}

/**
 * Packs local time into two 16-bit numbers. 04:05:06 becomes 4 * 2048 + 5 * 32 + 3 = 8355; an odd
 * second is rounded down.
 */
function dosDateTime(date: Date): [time: number, date: number] {
  const time = date.getHours() * 2048 + date.getMinutes() * 32 + (date.getSeconds() >> 1)
  // Years count from 1980, and earlier ones are written as 1980. 3 February 2026 becomes 46 * 512
  // + 2 * 32 + 3 = 23619.
  return [time, Math.max(0, date.getFullYear() - 1980) * 512 + (date.getMonth() + 1) * 32 + date.getDate()]
}
