import { BlockList, isIP } from 'node:net'

const NETWORKS: readonly [network: string, bits: number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
]
const LOCAL_4 = new BlockList()
for (const [network, bits] of NETWORKS) LOCAL_4.addSubnet(network, bits, 'ipv4')
const LOCAL_6 = new BlockList()
LOCAL_6.addSubnet('::', 127, 'ipv6')
LOCAL_6.addSubnet('fc00::', 7, 'ipv6')
LOCAL_6.addSubnet('fe80::', 10, 'ipv6')
LOCAL_6.addSubnet('::ffff:0:0', 96, 'ipv6')

/** Whether a name or an address means this machine or its own network. */
export function isLocalHost(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase()
  const kind = isIP(host)
  if (kind === 4) return LOCAL_4.check(host, 'ipv4')
  if (kind === 6) {
    const address = host.split('%', 1)[0]
    if (LOCAL_6.check(address, 'ipv6')) return true
    const inside = addressInside(address)
    return inside !== null && LOCAL_4.check(inside, 'ipv4')
  }
  return /(^|\.)localhost\.?$|\.local\.?$/.test(host)
}

/** Gateways lead some IPv6 addresses to the IPv4 address written in them. */
function addressInside(address: string): string | null {
  const groups = groupsOf(address)
  const [a, b, c] = groups
  const pair = a === 0x2002 ? [b, c] : a === 0x64 && b === 0xff9b ? groups.slice(6) : null
  return pair && pair.flatMap((group) => [group >> 8, group & 255]).join('.')
}

function groupsOf(address: string): number[] {
  // the URL reader writes the last four numbers as hexadecimal too
  const plain = new URL(`http://[${address}]`).hostname.slice(1, -1)
  const [head, tail] = plain.split('::').map((part) => (part ? part.split(':') : []))
  const zeros = Array(8 - head.length - (tail?.length ?? 0)).fill('0')
  return [...head, ...zeros, ...(tail ?? [])].map((group) => Number.parseInt(group, 16))
}
