/** IP addresses and ranges as administrators type them and as requests bring them. */

/** In network order: 4 bytes for IPv4, 16 for IPv6. */
export type IpBytes = number[]

/** The widest range that may restrict a network's access. */
export const NETWORK_MIN_PREFIX = { v4: 16, v6: 32 } as const

/** Reads one address without a prefix; null for anything else. */
export function parseIp(text: string): IpBytes | null {
  if (!text.includes(':')) return parseV4(text)
  const halves = text.split('::')
  if (halves.length > 2) return null
  const head = parseGroups(halves[0] ?? '', halves.length === 1)
  if (halves.length === 1) return head?.length === 16 ? head : null
  const tail = parseGroups(halves[1] ?? '', true)
  // "::" stands for at least one group
  if (!head || !tail || head.length + tail.length > 14) return null
  return [...head, ...new Array<number>(16 - head.length - tail.length).fill(0), ...tail]
}

function parseV4(text: string): IpBytes | null {
  const parts = text.split('.')
  // a leading zero means octal to some programs: nobody should have to guess
  if (parts.length !== 4 || !parts.every((part) => /^(0|[1-9]\d{0,2})$/.test(part))) return null
  const bytes = parts.map(Number)
  return bytes.every((byte) => byte <= 255) ? bytes : null
}

/** Groups between colons; only the address's end may be dotted. */
function parseGroups(text: string, atEnd: boolean): IpBytes | null {
  if (text === '') return []
  const groups = text.split(':')
  const bytes: IpBytes = []
  for (const [at, group] of groups.entries()) {
    if (group.includes('.')) {
      const dotted = atEnd && at === groups.length - 1 ? parseV4(group) : null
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

/** The bits of byte `at` that a prefix covers. */
const maskOf = (prefix: number, at: number) => (0xff00 >> Math.min(8, Math.max(0, prefix - 8 * at))) & 0xff

/** A range as everybody writes it the same: address, slash, prefix, no host bits. Null when it is none. */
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

const isMapped = (bytes: IpBytes) =>
  bytes.length === 16 &&
  bytes.slice(0, 10).every((byte) => byte === 0) &&
  bytes[10] === 255 &&
  bytes[11] === 255

/** Whether an address lies in a range that `normalizeCidr` gave, or is that bare address. */
export function ipInCidr(ip: string, cidr: string): boolean {
  const [base = '', length] = cidr.split('/')
  const range = parseIp(base)
  let address = parseIp(ip)
  if (!range || !address) return false
  if (range.length === 4 && isMapped(address)) address = address.slice(12)
  if (range.length !== address.length) return false
  const prefix = length === undefined ? range.length * 8 : Number(length)
  return range.every((byte, at) => ((byte ^ (address[at] ?? 0)) & maskOf(prefix, at)) === 0)
}

/** All that doesn't lie in the public internet: this machine, networks of one's own, and what nobody may have. */
const PRIVATE = [
  ...['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12'],
  ...['192.0.0.0/24', '192.0.2.0/24', '192.168.0.0/16', '198.18.0.0/15', '198.51.100.0/24', '203.0.113.0/24'],
  '224.0.0.0/3',
  ...['::/127', 'fc00::/7', 'fe80::/10', 'fec0::/10', 'ff00::/8', '2001:db8::/32'],
  // a network's own way from IPv6 to IPv4
  '64:ff9b:1::/48',
]

/** As it stands in a URL, or in a network's settings, without what isn't the address. */
export const bareHost = (host: string): string => host.replace(/^\[|\]$/g, '').replace(/%.*$/, '')

/** Of an address alone: a name may lead anywhere. `besides`: further ranges that aren't public for whoever asks. */
export function isPublicAddress(text: string, besides: readonly string[] = []): boolean {
  const address = bareHost(text)
  const bytes = parseIp(address)
  if (!bytes || [...PRIVATE, ...besides].some((range) => ipInCidr(address, range))) return false
  const inside = addressInside(bytes)
  return inside === null || isPublicAddress(inside.join('.'), besides)
}

/** Whether a name or an address means this machine or its own network. */
export function isLocalHost(hostname: string): boolean {
  const host = bareHost(hostname)
  return parseIp(host) ? !isPublicAddress(host) : /(^|\.)localhost\.?$|\.local\.?$/i.test(host)
}

const startsWith = (bytes: IpBytes, ...start: number[]) => start.every((byte, at) => bytes[at] === byte)
const ZEROS = new Array<number>(10).fill(0)

/** Some IPv6 addresses lead to the IPv4 address that is written in them. */
function addressInside(bytes: IpBytes): IpBytes | null {
  if (bytes.length === 4) return null
  if (startsWith(bytes, 0x20, 0x02)) return bytes.slice(2, 6)
  const leadsOn =
    isMapped(bytes) ||
    startsWith(bytes, ...ZEROS, 0, 0) ||
    startsWith(bytes, 0, 0x64, 0xff, 0x9b, ...ZEROS.slice(0, 8))
  return leadsOn ? bytes.slice(12) : null
}
