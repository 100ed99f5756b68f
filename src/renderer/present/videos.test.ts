/*
 * Checks which video type is told from a file's first bytes; each character becomes one byte.
 */
import { expect, test } from 'vitest'
import { sniffVideoMime } from './videos.ts'

test.each([
  ['....ftypqt  ', 'video/quicktime'],
  ['....ftypisom', 'video/mp4'],
  ['....ftypiso', ''],
  ['\x1a\x45\xdf\xa3', 'video/webm'],
  ['', ''],
])('%j is %s', (bytes, mime) => {
  expect(sniffVideoMime(Uint8Array.from(bytes, (letter) => letter.charCodeAt(0)))).toBe(mime)
})
