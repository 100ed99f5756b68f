/*
 * These tests drive `readVectorClipboard` with a simulated clipboard and a converter that runs in
 * the test's own thread. They check which of the offered types wins and what is skipped. The last
 * test goes through a real worker thread, which needs a bundled script that is built before the
 * tests and deleted after them.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deflateSync } from 'node:zlib'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { convertPdfInWorker } from './convert.ts'
import { createLimitedInflate } from './inflate.ts'
import { firstPageToSvg } from './pdf/page.ts'
import { createTestPagePdf, streamOf } from './pdf/testing.ts'
import { readVectorClipboard } from './vector.ts'

/**
 * The keys are the types on offer. A null value stands for a type that is listed but gives no data
 * when it is read.
 */
const read = (flavours: Record<string, string | Uint8Array | null>) =>
  readVectorClipboard(
    {
      listTypes: async () => ({
        types: Object.keys(flavours),
        read: async (type) => {
          const held = flavours[type]
          return typeof held === 'string' ? Buffer.from(held) : held
        },
      }),
    },
    async (pdf) => firstPageToSvg(pdf, createLimitedInflate()),
  )

/**
 * One filled rectangle and one piece of text, so a conversion gives 1 path and counts 1 skipped
 * text.
 */
const shape = createTestPagePdf('0 0 9 9 re f BT (Hi) Tj ET')

it('prefers an SVG to a PDF, and ignores data that only claims to be an SVG', async () => {
  // The byte order mark is missing from the expected result because `TextDecoder` drops it.
  const svg = '\ufeff<?xml version="1.0"?><!-- a > b --><!DOCTYPE svg>\n<SVG >'
  const none = { text: 0, images: 0 }
  expect(await read({ 'application/pdf': shape, 'image/svg+xml': svg })).toEqual({
    svg: svg.slice(1),
    source: 'SVG',
    skipped: none,
  })
  for (const other of ['<html><svg >', `${' '.repeat(8192)}<svg >`, null])
    expect(await read({ 'application/pdf': shape, 'image/svg+xml': other })).toMatchObject({
      source: 'PDF',
      skipped: { text: 1, images: 0 },
    })
})

it('ignores a PDF of text, and the system’s PDF types unless a drawing program copied them', async () => {
  expect(await read({ 'application/pdf': createTestPagePdf('BT (Hi) Tj ET') })).toBeNull()
  expect(await read({ 'com.adobe.pdf': shape })).toBeNull()
  // The type's name alone unlocks the system's PDF types. Its content is never read.
  const mark = 'application/x;format="com.adobe.illustrator.aicb"'
  expect(await read({ 'com.adobe.pdf': shape, [mark]: 'x' })).toMatchObject({ source: 'PDF' })
})

it('returns null and logs a warning for a PDF that expands beyond the limit', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // 140 MiB of zeros compress to a small stream. Latin-1 keeps each byte as one character, so the
  // binary data survives as a string.
  const bomb = deflateSync(Buffer.alloc(140 * 2 ** 20)).toString('latin1')
  const pdf = createTestPagePdf(
    '/F Do',
    { resources: '/XObject << /F 5 0 R >>' },
    streamOf(bomb, '/Subtype /Form /Filter /Fl'),
  )
  expect(await read({ 'application/pdf': pdf })).toBeNull()
  expect(warn.mock.calls).toMatchObject([['[clipboard] PDF could not be read:', expect.any(Error)]])
})

it('decompresses a stream that lacks its last byte', () => {
  // The cut byte belongs to the checksum at the end of the zlib data, so the content itself is
  // still complete.
  const whole = deflateSync('0 0 9 9 re f')
  expect(Buffer.from(createLimitedInflate()(whole.subarray(0, -1))).toString()).toBe('0 0 9 9 re f')
})

const folder = mkdtempSync(join(tmpdir(), 'mirelo-artwork-'))
const entry = join(folder, 'artwork.mjs')
beforeAll(async () => {
  await build({
    entryPoints: [join(import.meta.dirname, 'thread.ts')],
    outfile: entry,
    bundle: true,
    platform: 'node',
    format: 'esm',
  })
})
afterAll(() => rmSync(folder, { recursive: true }))

it('converts in a worker thread with a time limit', async () => {
  expect(await convertPdfInWorker(entry, shape)).toMatchObject({ paths: 1 })
  await expect(convertPdfInWorker(entry, shape, 0)).rejects.toThrow('too long')
})
