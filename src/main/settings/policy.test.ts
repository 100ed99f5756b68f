/*
 * Checks how policies are read, combined and applied, without touching the real registry or any
 * property list. Command output is given as text, either straight to the parsers or through a fake
 * command runner passed to `readPolicy`.
 */
import { expect, test } from 'vitest'
import {
  createProxyEnv,
  describePolicy,
  isOriginAllowed,
  mergePolicySources,
  parsePlistJson,
  parseRegQuery,
  readPolicy,
} from './policy.ts'

/**
 * Imitates the output of `reg query`: a key line without indentation, which the parser must skip,
 * then values indented by four spaces.
 */
const registry = (...lines: string[]) =>
  ['HKEY_LOCAL_MACHINE\\...', ...lines.map((line) => `    ${line}`)].join('\r\n')

test('reads policies from the Windows registry and from property lists', () => {
  expect(
    parseRegQuery(
      registry(
        'DisableUpdater    REG_DWORD    0x1',
        'AllowedOriginHosts    REG_MULTI_SZ    a.example\\0 *.b.example \\0',
        'ProxyUrl    REG_SZ    http://proxy:3128',
        'Other    REG_SZ    x',
      ),
    ),
  ).toEqual({
    DisableUpdater: true,
    AllowedOriginHosts: ['a.example', '*.b.example'],
    ProxyUrl: 'http://proxy:3128',
  })
  // An unreadable value is left out, but a list without data is kept as an empty list.
  expect(
    parseRegQuery(registry('DisableUpdater    REG_SZ    maybe', 'AllowedOriginHosts    REG_MULTI_SZ')),
  ).toEqual({
    AllowedOriginHosts: [],
  })
  expect(parsePlistJson('{"DisableUpdater": false, "AllowedOriginHosts": [1], "ProxyUrl": " "}')).toEqual({
    DisableUpdater: false,
  })
  expect(parsePlistJson('[1]')).toEqual({})
})

test("an empty list for the machine overrides the user's list", async () => {
  // The machine's empty list counts as defined and wins, while `DisableUpdater` comes from the
  // user because the machine doesn't set it.
  const policy = await readPolicy('win32', async (_command, [, key]) =>
    key!.startsWith('HKLM')
      ? registry('AllowedOriginHosts    REG_MULTI_SZ')
      : registry('AllowedOriginHosts    REG_MULTI_SZ    a.example', 'DisableUpdater    REG_DWORD    0x0'),
  )
  expect(policy).toEqual({
    disableUpdater: false,
    allowedOriginHosts: [],
    proxyUrl: null,
    sources: { AllowedOriginHosts: 'HKLM', DisableUpdater: 'HKCU' },
  })
})

// A pattern without a scheme means https, a port must match, a path is ignored, and `*.` needs a
// subdomain.
test.each([
  ['https://a.example', 'a.example', true],
  ['https://a.example:8443', 'a.example', false],
  ['http://a.example', 'a.example', false],
  ['http://a.example', 'http://a.example/path', true],
  ['https://x.b.example', '*.b.example', true],
  ['https://b.example', '*.b.example', false],
  ['https://evilb.example', '*.b.example', false],
  ['nonsense', '*', false],
])('%s against %s: %s', (origin, pattern, allowed) => {
  expect(isOriginAllowed(origin, [pattern])).toBe(allowed)
})

test('warns about an unusable proxy without revealing its password', () => {
  const policy = (ProxyUrl: string) => mergePolicySources([{ source: 'user', values: { ProxyUrl } }])
  expect(createProxyEnv(policy('DIRECT://'))).toEqual({ env: {}, warning: null })
  expect(createProxyEnv(policy('http://p:1')).env.HTTPS_PROXY).toBe('http://p:1')
  const socks = policy('socks5://ann:secret@p:1')
  expect(createProxyEnv(socks).warning + describePolicy(socks)).not.toContain('secret')
})
