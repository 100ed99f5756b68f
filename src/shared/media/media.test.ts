/*
 * Feeds short byte strings to the file type detectors, the base64 decoder and the image size
 * reader, and compares what they return. Signatures are written as text, one character for each
 * byte, and `bytes` turns them into the arrays that the functions take. A `null` result stands for
 * input that was not recognised, could not be decoded or is too short.
 */
import { expect, test } from 'vitest'
import { decodeBase64, detectAudioType, detectImageType, detectVideoType } from './detect-file-type.ts'
import { readImageInfo } from './image-info.ts'

const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))

test.each([
  ['\x89PNG\r\n\x1a\n', 'image/png'],
  ['\x89PNG\r\n\x1a', null],
  ['\xff\xd8\xff', 'image/jpeg'],
  ['GIF89a', 'image/gif'],
  ['GIF88a', null],
  ['RIFF0000WEBP', 'image/webp'],
  ['RIFF0000WAVE', null],
])('%j is a picture of the type %s', (text, type) => expect(detectImageType(bytes(text))).toBe(type))

test.each([
  ['RIFF0000WAVE', 'audio/wav'],
  ['0000ftyp', 'audio/mp4'],
  ['ID3', 'audio/mpeg'],
  ['\xff\xf1', 'audio/aac'],
  ['\xff\xf9', 'audio/aac'],
  ['\xff\xfb', 'audio/mpeg'],
  ['\xff\xf3', 'audio/mpeg'],
  ['\xff', null],
])('%j is a sound of the type %s', (text, type) => expect(detectAudioType(bytes(text))).toBe(type))

test('detects the type of videos', () => {
  const types = ['\x1a\x45\xdf\xa3', '0000ftypqt  ', '0000ftypisom', '0000ftypiso', ''].map((text) =>
    detectVideoType(bytes(text)),
  )
  expect(types).toEqual(['video/webm', 'video/quicktime', 'video/mp4', null, null])
})

test.each([
  ['data:image/png;base64,aGV5\nPz8-', 'hey??>'],
  ['abc', 'i·'],
  ['ab==', 'i'],
  ['ab=', null],
  ['a', null],
  ['%%%', null],
  ['data:image/png;base64,', null],
])('%j decodes to %j', (text, expected) => {
  // An empty array is truthy, so the `null` expected for a data URL without content must come from
  // `decodeBase64` itself.
  const found = decodeBase64(text)
  expect(found && String.fromCharCode(...found)).toBe(expected)
})

test('reads an image’s size from its first bytes', () => {
  const png = decodeBase64(
    'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAYAAACddGYaAAAAC0lEQVR42mNgwAYAABoAAfbGFYgAAAAASUVORK5CYII=',
  )!
  expect(readImageInfo(png)).toEqual({ mime: 'image/png', width: 3, height: 2 })
  // The reader has to skip the `\xff\xc4` segment, which holds Huffman tables, and take the size
  // from `\xff\xc2`, where the height 0x102 precedes the width 0x304.
  const frame = bytes('\xff\xd8\xff\xe0\0\x04ab\xff\xc4\0\x02\xff\xc2\0\x11\x08\x01\x02\x03\x04\x03')
  expect(readImageInfo(frame)).toEqual({ mime: 'image/jpeg', width: 0x304, height: 0x102 })
  const webp = (head: string) => readImageInfo(bytes(`RIFF0000WEBP${head.padEnd(18, '\0')}`))
  expect(webp('VP8X\0\0\0\0\0\0\0\0\x07\0\0\x08\0\0')).toEqual({ mime: 'image/webp', width: 8, height: 9 })
  // VP8L packs both sizes minus one into 14 bits each: 0x24007 has 7 in its low bits and 9 above
  // them, hence 8 × 10.
  expect(webp('VP8L\0\0\0\0\x2f\x07\x40\x02\0')).toEqual({ mime: 'image/webp', width: 8, height: 10 })
  // Twenty bytes end right after the width, so the height is missing.
  expect(readImageInfo(png.subarray(0, 20))).toBeNull()
})
