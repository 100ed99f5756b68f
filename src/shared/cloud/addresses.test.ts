/*
 * Checks how IP addresses are parsed and formatted, how CIDR ranges are normalized, and whether an
 * address lies in a range. Each test walks a table of cases and passes the input as the assertion
 * message, so a failure names its case.
 */
import { expect, test } from 'vitest'
import { formatIp, ipInCidr, normalizeCidr, parseIp } from './addresses.ts'

test('addresses are written in their short form, whatever way they came', () => {
  // Of two equally long runs of zeros the first is shortened, and a single zero group stays. In
  // the mapped address, 2.128 becomes hexadecimal 0280, written as 280.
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

test('ranges have one form, and restrictions can be no wider than a network', () => {
  // The last column is the result in `network` mode, where null marks a range that is valid but
  // too wide, such as /8 for IPv4 or /31 for IPv6. Bits after the prefix are cleared: with /25, 77
  // is below 128 and becomes 0.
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

test('an address lies in a range of its own version, also when IPv6 brings an IPv4 address', () => {
  // The mapping works one way: a mapped address matches an IPv4 range, but an IPv4 address doesn't
  // match a mapped range. A range without a prefix covers just that address.
  for (const [ip, range, inside] of [
    ['203.0.113.24', '203.0.113.0/24', true],
    ['203.0.113.24', '0.0.0.0/0', true],
    ['::ffff:203.0.113.24', '203.0.113.0/24', true],
    ['203.0.113.24', '::ffff:cb00:7100/120', false],
    ['203.0.113.25', '203.0.113.24', false],
    ['2001:db8:4::1a', '2001:db8::/32', true],
    ['nonsense', '0.0.0.0/0', false],
  ] as const)
    expect(ipInCidr(ip, range), `${ip} in ${range}`).toBe(inside)
})
