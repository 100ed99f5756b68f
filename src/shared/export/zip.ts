import { crc32 } from '../container/crc32.ts'

const MOST_FILES = 65_535
const MOST_BYTES = 0xffffffff
/** The first of January 1980: some programs refuse a month of 0. */
const FIRST_DAY = 0x21

/** An archive of files as they are: pictures and PDFs are packed already. Throws past the format's limits. */
export function zipStored(files: readonly { name: string; bytes: Uint8Array }[]): Uint8Array {
  if (files.length > MOST_FILES) throw new Error('An archive holds at most 65,535 files')
  const entries = files.map((file) => ({ ...file, label: new TextEncoder().encode(file.name) }))
  const local = entries.reduce((sum, e) => sum + 30 + e.label.length + e.bytes.length, 0)
  const directory = entries.reduce((sum, e) => sum + 46 + e.label.length, 0)
  if (local + directory + 22 > MOST_BYTES) throw new Error('An archive stays under 4 GB')
  const archive = new Uint8Array(local + directory + 22)
  const view = new DataView(archive.buffer)
  let at = 0
  let record = local
  for (const { label, bytes } of entries) {
    const crc = crc32(bytes)
    // Both headers share a run of fields; the directory's has one more before it and others behind.
    const fields = (start: number) => {
      view.setUint16(start, 20, true)
      view.setUint16(start + 2, 0x0800, true)
      view.setUint16(start + 8, FIRST_DAY, true)
      view.setUint32(start + 10, crc, true)
      view.setUint32(start + 14, bytes.length, true)
      view.setUint32(start + 18, bytes.length, true)
      view.setUint16(start + 22, label.length, true)
    }
    view.setUint32(at, 0x04034b50, true)
    fields(at + 4)
    archive.set(label, at + 30)
    archive.set(bytes, at + 30 + label.length)
    view.setUint32(record, 0x02014b50, true)
    view.setUint16(record + 4, 20, true)
    fields(record + 6)
    view.setUint32(record + 42, at, true)
    archive.set(label, record + 46)
    at += 30 + label.length + bytes.length
    record += 46 + label.length
  }
  view.setUint32(record, 0x06054b50, true)
  view.setUint16(record + 8, entries.length, true)
  view.setUint16(record + 10, entries.length, true)
  view.setUint32(record + 12, directory, true)
  view.setUint32(record + 16, local, true)
  return archive
}
