/*
 * Tests the canvas container, the stored deflate streams and the ZIP code through their public
 * exports. Most cases write bytes with one function, then read them back, sometimes after cutting
 * or changing bytes at known offsets so that one particular check has to fail. Node's zlib and
 * Python's `zipfile` serve as independent implementations, so a mistake made in both the writer
 * and the reader still shows. The offsets in the damage cases depend on the exact layout that the
 * writers produce.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import { describe, expect, it } from 'vitest'
import { needs } from '../../../scripts/needs.ts'
import {
  type CanvasCodecs,
  decodeCanvas,
  deflateRawStored,
  encodeCanvas,
  encodeOwnCanvas,
  inflateRawStored,
  PRELUDE_OWN,
  readCanvasChunks,
  readZip,
  writeCanvasChunks,
  writeZip,
} from './index.ts'

const codecs: CanvasCodecs = {
  inflateRaw: (bytes) => inflateRawSync(bytes),
  deflateRaw: (bytes) => deflateRawSync(bytes),
}
const text = (value: string) => new TextEncoder().encode(value)
/**
 * Latin-1 gives one character per byte, so this reverses `text` for ASCII only.
 */
const plain = (bytes: Uint8Array) => Buffer.from(bytes).toString('latin1')

describe('canvas container', () => {
  it('returns schema and message unchanged, whether they were compressed or only stored', () => {
    const canvas = {
      version: 7,
      schema: text('the schema'),
      message: text('a message'),
      compression: 'deflate-raw' as const,
    }
    // These codecs need no compression library. Reading their output with zlib below shows that it
    // is ordinary deflate data.
    const stored: CanvasCodecs = { inflateRaw: inflateRawStored, deflateRaw: deflateRawStored }
    for (const writer of [codecs, stored]) {
      const read = decodeCanvas(encodeCanvas(canvas, writer), codecs)
      expect({ ...read, schema: plain(read.schema), message: plain(read.message) }).toEqual({
        prelude: PRELUDE_OWN,
        version: 7,
        schema: 'the schema',
        message: 'a message',
        compression: 'deflate-raw',
      })
    }
    // Here the stored codecs also do the reading, so the whole round trip works without zlib.
    expect(decodeCanvas(encodeOwnCanvas(text('s'), text('m'), undefined, stored), stored).version).toBe(1)
  })

  it('reports what is wrong with a damaged container', () => {
    // The version is an unsigned 32-bit number, so -1 comes back as 0xffffffff.
    const sound = writeCanvasChunks({ prelude: PRELUDE_OWN, version: -1, chunks: [text('one'), text('two')] })
    expect(readCanvasChunks(sound)).toMatchObject({ version: 0xffffffff, chunks: [text('one'), text('two')] })
    // The start of a zstd chunk is enough, because `codecs` has no zstd decoder and the chunk is
    // refused before its content matters.
    const zstd = new Uint8Array([0x28, 0xb5, 0x2f, 0xfd, 0])
    // The prelude and version take 12 bytes. Cutting at 11 breaks them, at 12 leaves no chunks, at
    // 14 ends inside the first chunk's header, and at 17 ends inside its data, "one".
    for (const [bytes, message] of [
      [sound.subarray(0, 11), 'not a fig container (too short)'],
      [sound.subarray(0, 12), 'a fig container needs a schema chunk and a data chunk'],
      [sound.subarray(0, 14), 'truncated chunk header'],
      [sound.subarray(0, 17), 'truncated chunk'],
      [writeCanvasChunks({ prelude: 'fig-what', version: 1, chunks: [] }), 'not a design file ("fig-what")'],
      [
        writeCanvasChunks({ prelude: PRELUDE_OWN, version: 1, chunks: [zstd, zstd] }),
        'cannot decompress: this chunk is zstd-compressed and no zstd decoder is available',
      ],
    ] as const) {
      // A string passed to `toThrow` only has to occur somewhere in the message.
      expect(() => decodeCanvas(bytes, codecs)).toThrow(message)
    }
    // This prelude has eight characters, but "ä" isn't ASCII.
    expect(() => writeCanvasChunks({ prelude: 'fig-käse', version: 1, chunks: [] })).toThrow(
      '8 ASCII characters',
    )
  })

  it('writes uncompressed blocks that any inflater can read', () => {
    // One block marked as last (1), the length 3 with its low byte first, the same length with all
    // bits flipped (0xfffc), then the data.
    expect([...deflateRawStored(text('abc'))]).toEqual([1, 3, 0, 0xfc, 0xff, 97, 98, 99])
    // Lengths around the limit of 65,535 bytes per block: 0 still needs one block, 65,536 needs a
    // second one for a single byte, 131,070 fills two exactly, and 200,000 takes four.
    for (const length of [0, 1, 65535, 65536, 131070, 200_000]) {
      const bytes = Uint8Array.from({ length }, (_, i) => i * 7)
      const stored = deflateRawStored(bytes)
      expect(Buffer.compare(inflateRawSync(stored), bytes)).toBe(0)
      expect(Buffer.compare(inflateRawStored(stored), bytes)).toBe(0)
    }
    // zlib compresses the repeated letter, so the block type is no longer "stored".
    expect(() => inflateRawStored(deflateRawSync(text('aaaaaaaaaaaa')))).toThrow('a compressed deflate block')
    // The length is 3, but its inverted copy is 0 instead of 0xfffc.
    expect(() => inflateRawStored(new Uint8Array([1, 3, 0, 0, 0, 1, 1, 1]))).toThrow('a damaged stored block')
    // The stream is 8 bytes long, so the header is complete and one data byte is missing.
    expect(() => inflateRawStored(deflateRawStored(text('abc')).subarray(0, 7))).toThrow(
      'truncated stored block',
    )
  })
})

describe('ZIP archive', () => {
  const files = [
    { name: 'canvas.fig', data: text('drawing') },
    { name: 'images/', data: new Uint8Array() },
    { name: 'images/süß.png', data: Uint8Array.from({ length: 70_000 }, (_, i) => i) },
  ]

  it('exchanges archives with another ZIP program in both directions', () => {
    needs('python3')
    const folder = mkdtempSync(join(tmpdir(), 'zip-'))
    try {
      // Months count from 0 in JavaScript, so 1 is the February that Python sees as 2. The seconds
      // are even because ZIP stores them in steps of two.
      writeFileSync(join(folder, 'ours.zip'), writeZip(files, { date: new Date(2026, 1, 3, 4, 5, 6) }))
      // The longest possible archive comment puts the end record as far from the end of the file
      // as it can be, so `readZip` has to search the whole range.
      const script = `
import zipfile, sys
ours = zipfile.ZipFile('ours.zip')
assert ours.testzip() is None
assert ours.getinfo('canvas.fig').date_time == (2026, 2, 3, 4, 5, 6)
assert ours.getinfo('images/').external_attr >> 16 == 0o40755
with zipfile.ZipFile('theirs.zip', 'w', zipfile.ZIP_DEFLATED) as theirs:
  for name in ours.namelist(): theirs.writestr(name, ours.read(name))
  theirs.comment = b'c' * 65535
`
      const run = spawnSync('python3', ['-c', script], { cwd: folder, encoding: 'utf8' })
      // `spawnSync` doesn't throw when the script fails. A failed assertion in Python shows up
      // here as its traceback.
      expect(run.stderr).toBe('')
      const read = readZip(readFileSync(join(folder, 'theirs.zip')), codecs.inflateRaw)
      expect(read.map(({ name, data }) => [name, data.length])).toEqual([
        ['canvas.fig', 7],
        ['images/süß.png', 70_000],
      ])
      expect(() => readZip(readFileSync(join(folder, 'theirs.zip')))).toThrow('canvas.fig is deflated')
    } finally {
      rmSync(folder, { recursive: true })
    }
  })

  // 30 bytes of local header, 46 of central header, 22 of end record, and the one-byte name twice.
  it('stores an empty file in 100 bytes', () => {
    const zip = writeZip([{ name: 'a', data: new Uint8Array() }])
    expect(zip.length).toBe(100)
    const view = new DataView(zip.buffer)
    // The CRC of no data is 0. The directory starts at 31, after the local header and name, and
    // takes 47 bytes, so the end record starts at 78 and holds the directory's offset at 16.
    expect([view.getUint32(14, true), view.getUint32(78 + 16, true)]).toEqual([0, 31])
  })

  it('refuses entries that share their bytes', () => {
    const twice = writeZip([
      { name: 'images/a', data: new Uint8Array(9000) },
      { name: 'images/b', data: new Uint8Array(9000) },
      { name: 'images/c', data: new Uint8Array() },
    ])
    const view = new DataView(twice.buffer)
    // The end record has no comment, so the directory's offset is the field that starts 6 bytes
    // before the end.
    const directory = view.getUint32(twice.length - 6, true)
    // let the second entry refer to the bytes of the first entry, and remove the second entry's bytes from the file
    view.setUint32(directory + 46 + 8 + 42, 0, true)
    // The first entry takes 30 + 8 + 9,000 = 9,038 bytes, so 9,100 bytes contain it completely.
    const [first, rest] = [twice.subarray(0, 9100), twice.subarray(directory)]
    const archive = Buffer.concat([first, rest])
    // The directory has moved to directly after the first part, so the end record must point
    // there.
    archive.writeUInt32LE(first.length, archive.length - 6)
    expect(() => readZip(archive)).toThrow('share their bytes')
  })

  it('refuses damaged archives', () => {
    const archive = writeZip(files)
    expect(readZip(archive).map(({ name }) => name)).toEqual(['canvas.fig', 'images/süß.png'])
    expect(readZip(writeZip([]))).toEqual([])
    // Changes one byte in a copy, so that the cases don't affect each other.
    const damaged = (at: number, value: number) => {
      const copy = archive.slice()
      copy[at] = value
      return copy
    }
    const directory = new DataView(archive.buffer).getUint32(archive.length - 6, true)
    // The data of canvas.fig starts at 30 + 10 = 40, so byte 42 is part of its content. In the
    // central header, 10 is the compression method, 23 the highest byte of the compressed size,
    // which makes it far larger than the archive, and 24 the lowest byte of the uncompressed size.
    for (const [bytes, message] of [
      [archive.subarray(0, 20), 'not a ZIP file'],
      [damaged(directory, 0), 'bad ZIP central directory'],
      [damaged(0, 0), 'bad ZIP local header for canvas.fig'],
      [damaged(42, 0), 'canvas.fig fails its CRC check'],
      [damaged(directory + 10, 12), 'canvas.fig uses compression method 12'],
      [damaged(directory + 24, 9), 'canvas.fig has the wrong size'],
      [damaged(directory + 23, 9), 'truncated ZIP entry canvas.fig'],
    ] as const) {
      expect(() => readZip(bytes)).toThrow(message)
    }
  })
})
