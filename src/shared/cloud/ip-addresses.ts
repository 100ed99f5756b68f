/** Parses, formats and compares IP addresses and ranges. */

/** The bytes of an IP address in network order: 4 for IPv4, 16 for IPv6. */
export type IpBytes = number[]

/** Shortest prefix length allowed in a network restriction. A shorter prefix would cover too many addresses. */
export const NETWORK_MIN_PREFIX = { v4: 16, v6: 32 } as const

/** Parses an IP address. Returns null for anything else, also for an address with a prefix length. */
export function parseIp(text: string): IpBytes | null {
  if (!text.includes(':')) return parseIpv4(text)
  const halves = text.split('::')
  if (halves.length > 2) return null
  const head = parseIpv6Groups(halves[0] ?? '', halves.length === 1)
  if (halves.length === 1) return head?.length === 16 ? head : null
  const tail = parseIpv6Groups(halves[1] ?? '', true)
  // "::" replaces at least one group of 2 bytes
  if (!head || !tail || head.length + tail.length > 14) return null
  return [...head, ...new Array<number>(16 - head.length - tail.length).fill(0), ...tail]
}

function parseIpv4(text: string): IpBytes | null {
  const parts = text.split('.')
  // refuse leading zeros: some programs read such numbers as octal
  if (parts.length !== 4 || !parts.every((part) => /^(0|[1-9]\d{0,2})$/.test(part))) return null
  const bytes = parts.map(Number)
  return bytes.every((byte) => byte <= 255) ? bytes : null
}

/**
 * Parses the groups of an IPv6 address before or after its "::". With `mayEndWithIpv4`, the last group can be an IPv4
 * address with dots.
 */
function parseIpv6Groups(text: string, mayEndWithIpv4: boolean): IpBytes | null {
  if (text === '') return []
  const groups = text.split(':')
  const bytes: IpBytes = []
  for (const [at, group] of groups.entries()) {
    if (group.includes('.')) {
      const dotted = mayEndWithIpv4 && at === groups.length - 1 ? parseIpv4(group) : null
      if (!dotted) return null
      bytes.push(...dotted)
    } else if (/^[0-9a-f]{1,4}$/i.test(group)) {
      const value = Number.parseInt(group, 16)
      bytes.push(value >> 8, value & 255)
    } else return null
  }
  return bytes
}

export function formatIp(bytes: IpBytes): string {
  if (bytes.length === 4) return bytes.join('.')
  const groups = Array.from({ length: 8 }, (_, at) =>
    (((bytes[2 * at] ?? 0) << 8) | (bytes[2 * at + 1] ?? 0)).toString(16),
  )
  let run = { start: 0, length: 1 }
  for (let start = 0; start < 8; start++) {
    let end = start
    while (groups[end] === '0') end++
    if (end - start > run.length) run = { start, length: end - start }
  }
  if (run.length < 2) return groups.join(':')
  return `${groups.slice(0, run.start).join(':')}::${groups.slice(run.start + run.length).join(':')}`
}

/** Returns byte `at` of the network mask for a prefix length. Bits that belong to the prefix are 1. */
const maskOf = (prefix: number, at: number) => (0xff00 >> Math.min(8, Math.max(0, prefix - 8 * at))) & 0xff

/**
 * Normalises an IP range to `address/prefix` with all host bits zero. Returns null if it is invalid, or too
 * wide for a network restriction.
 */
export function normalizeCidr(text: string, kind: 'allowlist' | 'network' = 'allowlist'): string | null {
  const pieces = text.trim().split('/')
  const bytes = pieces.length > 2 ? null : parseIp(pieces[0] ?? '')
  if (!bytes) return null
  const most = bytes.length * 8
  const typed = pieces[1]
  if (typed !== undefined && !/^\d{1,3}$/.test(typed)) return null
  const prefix = typed === undefined ? most : Number(typed)
  if (prefix > most) return null
  if (kind === 'network' && prefix < (most === 32 ? NETWORK_MIN_PREFIX.v4 : NETWORK_MIN_PREFIX.v6))
    return null
  return `${formatIp(bytes.map((byte, at) => byte & maskOf(prefix, at)))}/${prefix}`
}

const isMappedIpv4 = (bytes: IpBytes) =>
  bytes.length === 16 &&
  bytes.slice(0, 10).every((byte) => byte === 0) &&
  bytes[10] === 255 &&
  bytes[11] === 255

/**
 * Whether an IP address is in a range returned by `normalizeCidr`. A range without prefix length contains only one
 * address.
 */
export function isIpInCidr(ip: string, cidr: string): boolean {
  const [base = '', length] = cidr.split('/')
  const range = parseIp(base)
  let address = parseIp(ip)
  if (!range || !address) return false
  if (range.length === 4 && isMappedIpv4(address)) address = address.slice(12)
  if (range.length !== address.length) return false
  const prefix = length === undefined ? range.length * 8 : Number(length)
  return range.every((byte, at) => ((byte ^ (address[at] ?? 0)) & maskOf(prefix, at)) === 0)
}

/**
 * Address ranges that aren't part of the public internet: this device, private networks and reserved ranges.
 */
const PRIVATE = [
  ...['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12'],
  ...['192.0.0.0/24', '192.0.2.0/24', '192.168.0.0/16', '198.18.0.0/15', '198.51.100.0/24', '203.0.113.0/24'],
  '224.0.0.0/3',
  ...['::/127', 'fc00::/7', 'fe80::/10', 'fec0::/10', 'ff00::/8', '2001:db8::/32'],
  // IPv6 addresses with which private networks reach IPv4 addresses
  '64:ff9b:1::/48',
]

/** Removes the brackets that URLs put around an IPv6 address, and its zone such as "%eth0". */
export const unbracketHost = (host: string): string => host.replace(/^\[|\]$/g, '').replace(/%.*$/, '')

/**
 * Whether a text is a public IP address. Host names aren't, because they may resolve to any address.
 * `additionalPrivateRanges` lists additional ranges to treat as private.
 */
export function isPublicIp(text: string, additionalPrivateRanges: readonly string[] = []): boolean {
  const address = unbracketHost(text)
  const bytes = parseIp(address)
  if (!bytes || [...PRIVATE, ...additionalPrivateRanges].some((range) => isIpInCidr(address, range)))
    return false
  const inside = embeddedIpv4Of(bytes)
  return inside === null || isPublicIp(inside.join('.'), additionalPrivateRanges)
}

/** Whether a host name or IP address refers to this device or its local network. */
export function isLocalHost(hostname: string): boolean {
  const host = unbracketHost(hostname)
  return parseIp(host) ? !isPublicIp(host) : /(^|\.)localhost\.?$|\.local\.?$/i.test(host)
}

const startsWith = (bytes: IpBytes, ...start: number[]) => start.every((byte, at) => bytes[at] === byte)
const ZEROS = new Array<number>(10).fill(0)

/**
 * Returns the IPv4 address that is embedded in an IPv6 address, or null if there is none. Requests to such an IPv6
 * address reach the IPv4 address.
 */
function embeddedIpv4Of(bytes: IpBytes): IpBytes | null {
  if (bytes.length === 4) return null
  if (startsWith(bytes, 0x20, 0x02)) return bytes.slice(2, 6)
  const leadsOn =
    isMappedIpv4(bytes) ||
    startsWith(bytes, ...ZEROS, 0, 0) ||
    startsWith(bytes, 0, 0x64, 0xff, 0x9b, ...ZEROS.slice(0, 8))
  return leadsOn ? bytes.slice(12) : null
}
