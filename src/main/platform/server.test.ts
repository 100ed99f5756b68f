import { join } from 'node:path'
import { expect, test } from 'vitest'
import { inside, rangeOf, sniff, workspaceFile } from './server.ts'

const digest = 'ab'.repeat(20)

test.each([
  [`/_blob/${digest}`, `blobs/ab/${digest}`],
  [`/_blob/${digest.toUpperCase()}`, null],
  [`/_blob/${digest.slice(1)}`, null],
  ['/_thumb/abc_-1.png', 'files/abc_-1/thumbnail.png'],
  ['/_thumb/../x.png', null],
])('%s lies at %s', (address, path) => {
  expect(workspaceFile(address)?.path ?? null).toBe(path)
})

test.each([
  ['assets/a.js', join('/pages', 'assets/a.js')],
  ['%2e%2e/secret', null],
  ['..%2f..%2fsecret', null],
  ['a/../../pages-too/x', null],
  ['', null],
  ['%', null],
  ['a%00.js', null],
])('a page file of %s is %s', (address, path) => {
  expect(inside('/pages', address)).toBe(path)
})

const bytes = (text: string) => new TextEncoder().encode(text)
test.each([
  [new Uint8Array([137, 80, 78, 71]), 'image/png'],
  [bytes('RIFF0000WEBP'), 'image/webp'],
  [bytes('RIFF0000WAVE'), 'application/octet-stream'],
  [bytes('\ufeff \n<svg xmlns'), 'image/svg+xml'],
  [bytes('<?xml version="1.0"?><svg>'), 'image/svg+xml'],
  [bytes('<html><svg>'), 'application/octet-stream'],
])('knows %# by its first bytes', (head, type) => {
  expect(sniff(head)).toBe(type)
})

test.each([
  ['bytes=2-4', { start: 2, end: 4 }],
  ['bytes=-3', { start: 7, end: 9 }],
  ['bytes=8-99', { start: 8, end: 9 }],
  ['bytes=10-', 'impossible'],
  ['bytes=-', null],
  [undefined, null],
])('of ten bytes %s is %j', (header, range) => {
  expect(rangeOf(header, 10)).toEqual(range)
})
