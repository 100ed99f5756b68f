/*
 * Checks how links are read for a file key, a local file, a server and an intent, and that written
 * intents can be read back.
 */
import { expect, test } from 'vitest'
import {
  addIntentToLink,
  fileKeyFromLink,
  formatIntentUrlSuffix,
  localFileKeyFromLink,
  parseOpenIntent,
  serverOriginFromLink,
} from './shared-link.ts'

// A key needs at least 6 characters, so "abcde" fails. Without a key in the link, the whole text
// is tested as one, and the address fails because of its ":" and "/".
test.each([
  ['https://example.test/f/abc_DEF-1?m=dev', 'abc_DEF-1'],
  ['quorix://open?key=abcdef', 'abcdef'],
  ['https://example.test/?editor&file=abc_DEF-1&node-id=1-2', 'abc_DEF-1'],
  ['  abcdef ', 'abcdef'],
  ['abcde', null],
  ['https://example.test/', null],
])('returns the file key of %s', (link, key) => {
  expect(fileKeyFromLink(link)).toBe(key)
})

// For the link with "..", the pattern captures just those two dots, which `isFileKey` must refuse.
test.each([
  ['quorixv2://file/F000000000000000000001', 'F000000000000000000001'],
  ['quorix://file/F000000000000000000001?node-id=1-2', 'F000000000000000000001'],
  ['quorixv2://file/../F000000000000000000001', null],
  ['quorix://open?key=abcdef', null],
])('returns the local file of %s', (link, key) => {
  expect(localFileKeyFromLink(link)).toBe(key)
})

test('an intent is the same after being written to a URL and read again', () => {
  const intent = {
    nodeId: '12:3',
    mode: 'dev',
    devMode: 'ready',
    review: true,
    commentId: 'thread1',
  } as const
  expect(parseOpenIntent(`https://x.test/?editor${formatIntentUrlSuffix(intent)}`)).toEqual(intent)
  // Tested apart from the comment because both use the fragment, where a comment takes precedence
  // over a version.
  const version = { versionId: '0aB_-9' }
  expect(parseOpenIntent(`https://x.test/?editor${formatIntentUrlSuffix(version)}`)).toEqual(version)
  expect(parseOpenIntent(addIntentToLink('quorix://file/F000000000000000000001', version))).toEqual(version)
  expect(parseOpenIntent('')).toEqual({})
})

test('adds a prototype’s screen to a link and keeps its other parameters', () => {
  const link = addIntentToLink('https://x.test/f/abcdef?v=2&m=dev', { nodeId: '12:34', mode: 'proto' })
  expect(link).toBe('https://x.test/f/abcdef?v=2&m=proto&node-id=12-34')
  expect(parseOpenIntent(link)).toEqual({ nodeId: '12:34', mode: 'proto' })
  // Nothing is accepted here: "design" isn't a known mode, "short" has 5 of the 6 characters a
  // comment id needs, and the node id is in the fragment, which is cut off before the parameters
  // are read.
  expect(parseOpenIntent('https://x.test/f/abcdef?m=design&comment=short#node-id=1-2')).toEqual({})
})

// Web links give their own origin, others their decoded "server" parameter, which must be an http
// or https address.
test.each([
  ['https://files.example.com/f/abcdef-123456?node-id=1-2', 'https://files.example.com'],
  ['quorix://open?key=abcdef&server=http%3A%2F%2F127.0.0.1%3A8790&node-id=1-2', 'http://127.0.0.1:8790'],
  ['quorix://open?key=abcdef&server=javascript%3Aalert(1)', null],
  ['quorix://open?key=abcdef', null],
  ['abcdef-123456', null],
])('returns the server of %s', (link, server) => {
  expect(serverOriginFromLink(link)).toBe(server)
})
