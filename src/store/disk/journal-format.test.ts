import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { encodeFrame, encodeHeader, HEADER_SIZE, parseSegment } from './journal-format.ts'
import { SegmentWriter } from './segment-writer.ts'

/** If set, the next write to disk fails after calling this function. */
let failingSync: (() => void) | null = null
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  const fdatasync = (fd: number, done: (error: Error | null) => void) => {
    const lose = failingSync
    failingSync = null
    if (!lose) return fs.fdatasync(fd, done)
    lose()
    done(new Error('EIO'))
  }
  return { ...fs, fdatasync }
})

const header = {
  formatVersion: 1,
  documentFormatVersion: 1,
  schemaSha1: 'ab'.repeat(20),
  baseSeq: 7,
  createdAt: 1234.5,
}
const frame = (seq: number, message = new Uint8Array([seq]), label = '') =>
  encodeFrame(
    {
      seq,
      sessionID: 4294967295,
      batchSeq: seq,
      wallClock: 0.5,
      hlc: '0123456789abcdef',
      kind: 'undo',
      label,
    },
    message,
  )
const segment = (...frames: Uint8Array[]) => Buffer.concat([encodeHeader(header), ...frames])

test('reads frames as they were written, including large ones', () => {
  const large = Uint8Array.from({ length: 20_000 }, (_, i) => i % 7)
  const scan = parseSegment(segment(frame(7, large, 'Move ünite'), frame(8)))
  expect(scan.header).toEqual(header)
  expect(scan.frames).toMatchObject([
    {
      seq: 7,
      sessionID: 4294967295,
      batchSeq: 7,
      wallClock: 0.5,
      hlc: '0123456789abcdef',
      kind: 'undo',
      label: 'Move ünite',
      message: large,
    },
    { seq: 8, label: '', message: new Uint8Array([8]) },
  ])
  expect([scan.badBytes, scan.droppedFrames]).toEqual([0, 0])
})

const whole = segment(frame(7), frame(8), frame(9))
const inSecond = HEADER_SIZE + frame(7).length + 20
const flipped = Buffer.from(whole)
flipped[inSecond]! ^= 1
test.each([
  ['an incomplete last frame', whole.subarray(0, -1), [7, 8], 0],
  ['a flipped bit', flipped, [7], 1],
  ['a frame out of sequence', segment(frame(7), frame(9), frame(10)), [7], 1],
  ['a header without frames', segment(), [], 0],
])('stops at %s and counts the intact frames after it', (_name, bytes, seqs, dropped) => {
  const scan = parseSegment(bytes)
  expect(scan.frames.map(({ seq }) => seq)).toEqual(seqs)
  expect(scan.droppedFrames).toBe(dropped)
  expect(scan.goodLength + scan.badBytes).toBe(bytes.length)
})

test('rejects a label that is too long for a frame', () => {
  expect(frame(7, undefined, 'x'.repeat(65_535))).toBeTruthy()
  expect(() => frame(7, undefined, 'x'.repeat(65_536))).toThrow('label too long')
  expect(() => parseSegment(new Uint8Array(60))).toThrow('not a journal segment')
})

const folder = mkdtempSync(join(tmpdir(), 'journal-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('continues after the last intact frame', async () => {
  const path = join(folder, 'journal.log')
  writeFileSync(path, whole.subarray(0, -3))
  const { goodLength, frames } = parseSegment(readFileSync(path))
  const writer = await SegmentWriter.reopen(path, header, goodLength, frames.length)
  writer.append(frame(9))
  await writer.close()
  expect(parseSegment(readFileSync(path)).frames.map(({ seq }) => seq)).toEqual([7, 8, 9])
})

test('a change that the disk failed to save is written again', async () => {
  const path = join(folder, 'failing.log')
  const writer = SegmentWriter.create(path, header)
  writer.append(frame(7))
  await writer.sync()
  const kept = writer.size
  writer.append(frame(8))
  failingSync = () => {
    const bytes = readFileSync(path)
    writeFileSync(path, bytes.fill(0, kept))
  }
  await expect(writer.sync()).rejects.toThrow('EIO')
  expect(writer.failing).toBe(true)
  writer.append(frame(9))
  await writer.close()
  expect(writer.failing).toBe(false)
  expect(parseSegment(readFileSync(path)).frames.map(({ seq }) => seq)).toEqual([7, 8, 9])
})

test.each([
  ['deleted', (path: string) => rmSync(path)],
  [
    'replaced by an older one',
    (path: string) => {
      const older = readFileSync(path).subarray(0, HEADER_SIZE)
      rmSync(path)
      writeFileSync(path, older)
    },
  ],
])('a segment file that is %s while in use is restored completely', async (name, disturb) => {
  const path = join(folder, `${name}.log`)
  const writer = SegmentWriter.create(path, header)
  writer.append(frame(7))
  await writer.sync()
  disturb(path)
  writer.append(frame(8))
  await writer.sync()
  writer.append(frame(9))
  await writer.close()
  expect(parseSegment(readFileSync(path)).frames.map(({ seq }) => seq)).toEqual([7, 8, 9])
})
