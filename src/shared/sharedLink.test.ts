/*
 * Checks which links yield a file key, and that an intent written to an address is read back
 * unchanged.
 */
import { expect, test } from 'vitest'
import { intentFromLink, intentQuery, keyFromLink } from './sharedLink.ts'

// "abcde" is refused while "abcdef", one character longer, is accepted even with spaces around it.
test.each([
  ['https://example.test/f/abc_DEF-1?m=dev', 'abc_DEF-1'],
  ['quorix://open?key=abcdef', 'abcdef'],
  ['  abcdef ', 'abcdef'],
  ['abcde', null],
  ['https://example.test/', null],
])('the key of %s', (link, key) => {
  expect(keyFromLink(link)).toBe(key)
})

test('an intent survives its way through an address', () => {
  const intent = { nodeId: '12:3', mode: 'dev', devMode: 'ready', commentId: 'thread1' } as const
  expect(intentFromLink(`https://x.test/?editor${intentQuery(intent)}`)).toEqual(intent)
  expect(intentFromLink('')).toEqual({})
})
