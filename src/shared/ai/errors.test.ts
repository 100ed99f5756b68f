/*
 * Checks how provider failures become error codes and readable texts, from plain messages to JSON
 * nested inside JSON.
 */
import { expect, test } from 'vitest'
import { classifyProviderError, errorMessageFor, findInnerApiError, toReadableError } from './errors.ts'

// "1429" doesn't count as 429, because the pattern needs word boundaries, so it gets the fallback
// code.
test.each([
  ['Claude Code isn’t signed in', 'signed-out'],
  ['HTTP 401 Unauthorized', 'signed-out'],
  ['429 too many requests', 'rate-limited'],
  ['RESOURCE_EXHAUSTED', 'rate-limited'],
  ['socket hang up', 'network'],
  ['blocked by the safety system', 'refused'],
  ['The model x\ndoes not exist', 'no-model'],
  ['maximum context reached', 'too-large'],
  ['1429 sheep', 'bad-output'],
  ['', 'bad-output'],
])('%j means %s', (message, code) => {
  expect(classifyProviderError(message, 'bad-output')).toMatchObject({
    code,
    message: message || 'The provider failed.',
  })
})

test('returns the innermost message of a nested error', () => {
  const inner = JSON.stringify({ error: { code: 4003, message: 'Your credits have run out' } })
  const outer = JSON.stringify({ error: { message: inner } })
  // After unescaping, the outer message ends at the next quote as "{" and is dropped, so the inner
  // one remains. Only three digits of the code are read: 4003 gives 400.
  expect(findInnerApiError(`[cli] ${JSON.stringify(outer)}`)).toEqual({
    message: 'Your credits have run out',
    code: 400,
  })
  expect(toReadableError('  plain words ')).toBe('plain words')
})

test('only some errors show their own message', () => {
  expect(errorMessageFor('over-limit', 'own')).toBe('own')
  expect(errorMessageFor('network', 'own')).toContain('Check your connection')
  expect(errorMessageFor('nonsense')).toBeUndefined()
})
