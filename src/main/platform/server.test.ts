/*
 * Checks the server in two ways. One test opens a real port and sends raw upgrade requests that
 * must be refused without ending the process. The tables after it call the exported path, content
 * type and range functions directly, so they need neither a port nor files.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { openPort } from './port.ts'
import {
  detectContentType,
  openServer,
  parseRange,
  resolveInside,
  resolveWorkspaceFile,
  type ServerSources,
} from './server.ts'

test('survives invalid requests and connections that are closed early', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const folder = mkdtempSync(join(tmpdir(), 'port-'))
  const port = await openPort(folder)
  // `isolation` is enough here: the host "x" is refused before `admit` would be called.
  const server = openServer({ isolation: () => 'document' } as ServerSources, port)
  const knock = (path: string, leave: boolean) =>
    new Promise<string>((done) => {
      const socket = connect(port.number, '127.0.0.1')
      socket.on('error', () => {}).on('close', () => done('left'))
      socket.on('data', (answer) => done(String(answer).split('\r\n')[0]!))
      socket.write(
        `GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`,
        () => {
          // A reset, unlike a normal end, can raise an error on the server's socket, which would
          // be thrown if nothing listened for it.
          if (leave) socket.resetAndDestroy()
        },
      )
    })
  for (const path of ['//', '/_main', 'http://[']) {
    expect(await knock(path, false)).toBe('HTTP/1.1 403 Forbidden')
    for (let visitor = 0; visitor < 20; visitor++) await knock(path, true)
  }
  // Gives late socket errors time to appear while the test is still running.
  await sleep(50)
  server.close()
  rmSync(folder, { recursive: true })
})

const digest = 'ab'.repeat(20)

test.each([
  [`/_blob/${digest}`, `blobs/ab/${digest}`],
  [`/_blob/${digest.toUpperCase()}`, null],
  [`/_blob/${digest.slice(1)}`, null],
  ['/_thumb/abc_-1.png', 'files/abc_-1/thumbnail.png'],
  ['/_thumb/../x.png', null],
])('the URL path %s leads to the workspace file %s', (address, path) => {
  expect(resolveWorkspaceFile(address)?.path ?? null).toBe(path)
})

// "a/../../pages-too/x" becomes "/pages-too/x", which starts with "/pages" but not with "/pages/".
// A lone "%" can't be decoded.
test.each([
  ['assets/a.js', join('/pages', 'assets/a.js')],
  ['%2e%2e/secret', null],
  ['..%2f..%2fsecret', null],
  ['a/../../pages-too/x', null],
  ['', null],
  ['%', null],
  ['a%00.js', null],
])('the URL path %s leads to the page file %s', (address, path) => {
  expect(resolveInside('/pages', address)).toBe(path)
})

const bytes = (text: string) => new TextEncoder().encode(text)
// The decoder drops the byte order mark and `trimStart` the white space, so "<svg" comes first.
test.each([
  [new Uint8Array([137, 80, 78, 71, 13, 10, 26, 10]), 'image/png'],
  [bytes('RIFF0000WEBP'), 'image/webp'],
  [bytes('RIFF0000WAVE'), 'application/octet-stream'],
  [bytes('\ufeff \n<svg xmlns'), 'image/svg+xml'],
  [bytes('<?xml version="1.0"?><svg>'), 'image/svg+xml'],
  [bytes('<html><svg>'), 'application/octet-stream'],
])('detects content type %# by the first bytes', (head, type) => {
  expect(detectContentType(head)).toBe(type)
})

// "-3" means the last three bytes: 10 - 3 = 7, up to 9. An end of 99 is cut to 9, whereas a start
// of 10 is already past the last byte.
test.each([
  ['bytes=2-4', { start: 2, end: 4 }],
  ['bytes=-3', { start: 7, end: 9 }],
  ['bytes=8-99', { start: 8, end: 9 }],
  ['bytes=10-', 'impossible'],
  ['bytes=-', null],
  [undefined, null],
])('the range of the header %s in ten bytes is %j', (header, range) => {
  expect(parseRange(header, 10)).toEqual(range)
})
