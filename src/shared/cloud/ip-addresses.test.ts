/*
 * Checks parsing, formatting, range matching and the public or local decision with tables of
 * literal addresses. The later groups build on the earlier ones: `isLocalHost` relies on
 * `isPublicIp`, which matches ranges through `isIpInCidr` and `parseIp`.
 */
import { expect, test } from 'vitest'
import { formatIp, isIpInCidr, isLocalHost, isPublicIp, normalizeCidr, parseIp } from './ip-addresses.ts'

test('formats IP addresses in their shortest form', () => {
  // Of two equally long runs of zeros, the first becomes "::", because a later run must be longer
  // to replace it. A single zero group stays as "0".
  for (const [typed, written] of [
    ['0:0:0:0:0:0:0:0', '::'],
    ['2001:db8:0:0:1:0:0:1', '2001:db8::1:0:0:1'],
    ['2001:DB8:0:1:1:1:1:1', '2001:db8:0:1:1:1:1:1'],
    ['0:0:0:0:0:0:0:1', '::1'],
    ['1::', '1::'],
    ['::ffff:192.0.2.128', '::ffff:c000:280'],
    ['198.51.100.7', '198.51.100.7'],
  ] as const)
    expect(formatIp(parseIp(typed) ?? []), typed).toBe(written)
  // The last entry has 14 bytes before "::" and 2 after it, which leaves no group for "::" to
  // replace.
  for (const bad of [
    '',
    'localhost',
    '1.2.3.256',
    '1.2.3',
    '01.2.3.4',
    '::1::',
    '12345::',
    '1:2:3:4:5:6:7',
    '1.2.3.4::',
    '1:2:3:4:5:6:7::8',
  ])
    expect(parseIp(bad), bad).toBeNull()
})

test('normalises IP ranges, and refuses network ranges that are too wide', () => {
  // The third column is null where the prefix is shorter than 16 for IPv4 or 32 for IPv6. In the
  // /25 row, 77 is below 128, so the last byte's only network bit is 0 and the result ends in .0.
  for (const [typed, range, network] of [
    ['203.0.113.77/24', '203.0.113.0/24', '203.0.113.0/24'],
    [' 192.0.2.77/25 ', '192.0.2.0/25', '192.0.2.0/25'],
    ['198.51.100.7', '198.51.100.7/32', '198.51.100.7/32'],
    ['203.0.113.9/024', '203.0.113.0/24', '203.0.113.0/24'],
    ['2001:db8::1/48', '2001:db8::/48', '2001:db8::/48'],
    ['::ffff:192.0.2.128/120', '::ffff:c000:200/120', '::ffff:c000:200/120'],
    ['0.0.0.0/0', '0.0.0.0/0', null],
    ['10.1.2.3/8', '10.0.0.0/8', null],
    ['2001:db8::/31', '2001:db8::/31', null],
    ['203.0.113.5/33', null, null],
    ['203.0.113.5/', null, null],
    ['1.2.3.4/24/1', null, null],
    ['192.0.2.1/0001', null, null],
  ] as const) {
    expect(normalizeCidr(typed), typed).toBe(range)
    expect(normalizeCidr(typed, 'network'), typed).toBe(network)
  }
})

test('matches addresses with ranges of the same IP version, including IPv4 addresses in IPv6 form', () => {
  // An IPv4 address in IPv6 form is reduced to 4 bytes only if the range is IPv4. The reverse
  // pairing compares 4 bytes with 16 and doesn't match.
  for (const [ip, range, inside] of [
    ['203.0.113.24', '203.0.113.0/24', true],
    ['203.0.113.24', '0.0.0.0/0', true],
    ['::ffff:203.0.113.24', '203.0.113.0/24', true],
    ['203.0.113.24', '::ffff:cb00:7100/120', false],
    ['203.0.113.25', '203.0.113.24', false],
    ['2001:db8:4::1a', '2001:db8::/32', true],
    ['nonsense', '0.0.0.0/0', false],
  ] as const)
    expect(isIpInCidr(ip, range), `${ip} in ${range}`).toBe(inside)
})

test.each([
  ['93.184.216.34', true],
  ['100.63.255.255', true],
  ['100.64.0.1', false],
  ['169.254.169.254', false],
  ['203.0.113.9', false],
  ['255.255.255.255', false],
  ['2606:4700::1111', true],
  ['::', false],
  ['::1', false],
  ['fe80::1%eth0', false],
  ['fec0::1', false],
  ['[fd00::1]', false],
  ['2001:db8::1', false],
  // IPv6 addresses that contain an IPv4 address
  ['::ffff:10.0.0.1', false],
  ['::ffff:8.8.8.8', true],
  ['::7f00:1', false],
  ['64:ff9b::a00:1', false],
  ['64:ff9b:1::a00:1', false],
  ['2002:c0a8:101::', false],
  ['192.0.0.8', false],
  ['::127.0.0.1', false],
  ['1::2::3', false],
  ['1:2:3:4:5:6:7', false],
  ['example.com', false],
])('%s is public: %s', (address, is) => expect(isPublicIp(address)).toBe(is))

test('recognises local host names without a DNS lookup', () => {
  for (const host of ['localhost', 'a.localhost', 'Printer.local.', '[::1]', '10.1.2.3'])
    expect(isLocalHost(host), host).toBe(true)
  // `mylocal` isn't local because the pattern needs a dot before "local".
  for (const host of ['example.com', 'mylocal', '[2606:4700::1]']) expect(isLocalHost(host), host).toBe(false)
})
