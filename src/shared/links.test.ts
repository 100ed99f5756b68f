/*
 * Checks how typed, stored and pasted links are read. Typed texts go through `parseLinkTarget`,
 * and stored links make a round trip from target to stored form and back. The keys "here" and
 * "shared" act as those of the current file, so a link to either gives a null file key.
 */
import { expect, test } from 'vitest'
import {
  type LinkTarget,
  linkInputText,
  parseLinkTarget,
  parsePastedUrl,
  readStoredLink,
  toStoredLink,
} from './links.ts'

const node = (nodeId: string, fileKey: string | null = null): LinkTarget => ({
  kind: 'node',
  fileKey,
  nodeId,
})
const url = (address: string): LinkTarget => ({ kind: 'url', url: address })

test.each<[string, LinkTarget | null]>([
  ['12:34', node('12:34')],
  ['12-34', node('12:34')],
  ['1:2:3', null],
  ['quorix://file/abc?node-id=1-2', node('1:2', 'abc')],
  ['quorix://file/here/name?node-id=1-2', node('1:2')],
  ['http://127.0.0.1/?editor&file=abc&node-id=1%3A2', node('1:2', 'abc')],
  ['https://example.com/?editor&file=shared&node-id=1-2', node('1:2')],
  // another application's URL, without "editor"
  ['https://example.com/?file=abc&node-id=1-2', url('https://example.com/?file=abc&node-id=1-2')],
  ['example.com/a', url('https://example.com/a')],
  ['localhost:3000', url('https://localhost:3000/')],
  ['ada@example.com', url('mailto:ada@example.com')],
  ['tel:+490301234', url('tel:+490301234')],
  ['javascript:alert(1)', null],
  ['file:///etc/passwd', null],
  ['quorix://file/abc', null],
  ['two words', null],
  ['  ', null],
])('reads "%s"', (text, target) => {
  expect(parseLinkTarget(text, ['here', 'shared'])).toEqual(target)
})

test('returns the target from which a link was stored, and no URL that starts a program', () => {
  // The URL ends in a slash because reading normalises it; without the slash the result would
  // differ from the target.
  for (const target of [node('1:2'), node('1:2', 'abc'), url('https://example.com/')]) {
    expect(readStoredLink(toStoredLink(target), ['here', 'shared'])).toEqual(target)
    expect(parseLinkTarget(linkInputText(target), ['here', 'shared'])).toEqual(target)
  }
  expect(readStoredLink({ guid: { sessionID: 3, localID: 4 } })).toEqual(node('3:4'))
  // A guid that isn't two numbers is ignored, and the URL is used instead.
  expect(readStoredLink({ guid: 'x', url: 'example.com' })).toEqual(url('https://example.com/'))
  expect(readStoredLink({ url: 'javascript:alert(1)' })).toBeNull()
})

test.each([
  [' HTTPS://example.com/a?b ', 'HTTPS://example.com/a?b'],
  ['www.example.com/help', 'https://www.example.com/help'],
  ['ada@example.com', 'mailto:ada@example.com'],
  ['MAILTO:ada@example.com', 'MAILTO:ada@example.com'],
  ['notes.txt', null],
  ['http://intranet/a.b', null],
  ['www.example.com is down', null],
  ['javascript:a@example.com', null],
])('pasting %s on a text links it to %s', (text, link) => expect(parsePastedUrl(text)).toBe(link))
