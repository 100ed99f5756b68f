/*
 * Checks how entries of a plugin's domain list are matched against URLs, validated, and turned
 * into a content security policy. All three functions parse entries with the same rules.
 */
import { expect, test } from 'vitest'
import { createPluginWindowCsp, findDomainEntryError, isUrlAllowed } from './allowed-domains.ts'

// A wildcard is compared as the ending `.example.com`, dot included, which excludes both
// `example.com` and `badexample.com`. URL parsing turns `/api/../secret` into `/secret` before
// paths are compared, and reads `example.com@` as a user name.
test.each([
  ['https://example.com', 'https://example.com/anything?at=all', true],
  ['https://example.com', 'wss://example.com/socket', true],
  ['https://example.com', 'http://example.com/', false],
  ['https://example.com', 'https://deeper.example.com/', false],
  ['https://example.com', 'https://example.com.somebody.net/', false],
  ['https://example.com', 'https://somebody.net/example.com', false],
  ['https://example.com', 'https://example.com@somebody.net/', false],
  ['https://example.com', 'https://example.com:8443/', false],
  ['https://example.com:8443', 'https://example.com:8443/', true],
  ['https://*.example.com', 'https://deeper.example.com/', true],
  ['https://*.example.com', 'https://example.com/', false],
  ['https://*.example.com', 'https://badexample.com/', false],
  ['https://example.com/api/', 'https://example.com/api/one', true],
  ['https://example.com/api/', 'https://example.com/apis', false],
  ['https://example.com/api/', 'https://example.com/api/../secret', false],
  ['https://example.com/api', 'https://example.com/api/one', false],
  ['http://localhost:3000', 'http://localhost:3000/', true],
  ['http://localhost:3000', 'http://localhost:3001/', false],
  ['*', 'https://anywhere.example/', true],
  ['*', 'file:///etc/passwd', false],
  ['none', 'https://example.com/', false],
])('a plugin with the domain %s may access %s: %s', (entry, address, allowed) => {
  expect(isUrlAllowed([entry], address)).toBe(allowed)
})

// `example.com` can be parsed but lacks `://`, hence `scheme`. Spaces and semicolons are refused
// because they separate sources and directives in the policy. A `*` may only stand alone or as the
// first label before a dot.
test.each([
  ['https://example.com', null],
  ['*', null],
  ['example.com', 'scheme'],
  ['ftp://example.com', 'url'],
  ['https://example.com; script-src *', 'url'],
  ['https://*', 'url'],
  ['https://a.*.com', 'url'],
])('checks the entry %s (error: %s)', (entry, fault) => {
  expect(findDomainEntryError(entry)).toBe(fault)
})

test('a plugin’s window can’t embed unencrypted pages', () => {
  const policy = createPluginWindowCsp(['http://localhost:3000', 'https://example.com', 'wss://example.com'])
  // The semicolons on both sides prove that this is the only frame source.
  expect(policy).toContain('; frame-src https://example.com;')
  // `[^;]*` keeps the match within `connect-src`, so a source in a later directive can't satisfy
  // it.
  expect(policy).toMatch(/connect-src [^;]*http:\/\/localhost:3000/)
})
