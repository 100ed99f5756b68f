import { expect, test } from 'vitest'
import { detectAttachmentType, findAttachmentProblem, MAX_ATTACHMENT_BYTES } from './attachments.ts'

const bytes = (start: string, length = 16) => {
  const all = new Uint8Array(length)
  for (let at = 0; at < start.length; at++) all[at] = start.charCodeAt(at)
  return all
}

test.each([
  [bytes('%PDF-1.7'), 'application/pdf'],
  [bytes('\x89PNG\r\n\x1a\n'), 'image/png'],
  [bytes('RIFF....WEBP'), 'image/webp'],
  [bytes('<svg '), null],
])('detects an attachment’s type from its first bytes', (given, type) =>
  expect(detectAttachmentType(given)).toBe(type),
)

test('says why a file can’t be attached', () => {
  expect(findAttachmentProblem('a.pdf', bytes('%PDF-'))).toBeNull()
  expect(findAttachmentProblem('a.pdf', new Uint8Array(0))).toBe('“a.pdf” is empty')
  expect(findAttachmentProblem('a.txt', bytes('hello'))).toBe('“a.txt” isn’t a PDF, PNG, JPEG, WebP or GIF')
  const large = bytes('%PDF-', MAX_ATTACHMENT_BYTES + 1)
  expect(findAttachmentProblem('a.pdf', large)).toBe('“a.pdf” is larger than 20 MB')
})
