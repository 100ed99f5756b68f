import { isPublicIp, parseIp, unbracketHost } from '../../cloud/ip-addresses.ts'

/** Decides which URLs agents may open: those of the public web, and local ones that the user has allowed. */

/** Names of this device and of local networks. Their subdomains count as local, too. */
const LOCAL_NAMES = ['localhost', 'local', 'internal', 'lan', 'home', 'home.arpa', 'corp', 'intranet']

/** Whether the user has allowed a host and port. An entry without a port allows only the default port. */
const isAllowedHost = (host: string, port: string, allowed: readonly string[]): boolean =>
  allowed.some((entry) => {
    const [, name = '', entryPort = ''] = /^(.*?)(?::(\d+))?$/.exec(
      // an IPv6 address without brackets has several colons, and none of them starts a port
      entry.includes('[') || entry.split(':').length < 3 ? entry : `[${entry}]`,
    )!
    return unbracketHost(name.toLowerCase()) === unbracketHost(host.toLowerCase()) && entryPort === port
  })

export type WebUrlCheck =
  | { ok: false; reason: string }
  | { ok: true; url: URL; host: string; hostPort: string; allowedLocal: boolean; literal: boolean }

export interface WebUrlOptions {
  /** Whether the URL is loaded by a web page, for example as an image or script, and not opened by the agent. */
  subresource?: boolean
  /** The application's own ports. They are refused even if the user has allowed the host. */
  ownPorts?: readonly number[]
}

const HOW = '(allow it in Agent settings › Access › Web if it is yours)'
const createRefusal = (reason: string): WebUrlCheck => ({ ok: false, reason })

/**
 * Checks whether agents may open a URL. Host names are only compared with lists. The caller must also check the IP
 * addresses behind them.
 */
export function checkWebUrl(
  address: string,
  allowedHosts: readonly string[],
  { subresource = false, ownPorts = [] }: WebUrlOptions = {},
): WebUrlCheck {
  const text = address.trim()
  if (!URL.canParse(text))
    return createRefusal('not a valid URL (give a full address, such as https://example.com/page)')
  const url = new URL(text)
  const { protocol, port } = url
  if (subresource && (protocol === 'data:' || protocol === 'blob:' || url.href === 'about:blank'))
    return { ok: true, url, host: '', hostPort: '', allowedLocal: false, literal: false }
  if (!(subresource ? /^(https?|wss?):$/ : /^https?:$/).test(protocol))
    return createRefusal(`${protocol} addresses can't be opened (only http and https)`)
  if (url.username || url.password)
    return createRefusal("addresses with a user name or password can't be opened")
  const host = unbracketHost(url.hostname.toLowerCase())
  if (!host) return createRefusal('the address has no host')
  const hostPort = port ? `${url.hostname.toLowerCase()}:${port}` : host
  const allowedLocal = isAllowedHost(host, port, allowedHosts)
  const literal = parseIp(host) !== null
  if (allowedLocal && ownPorts.includes(Number(port)))
    return createRefusal(`${hostPort} is Mirelo's own address`)
  if (!allowedLocal) {
    if (literal && !isPublicIp(host)) return createRefusal(`${hostPort} is a local or private address ${HOW}`)
    if (!literal && isLocalHostname(host)) return createRefusal(`${hostPort} is a local name ${HOW}`)
  }
  return { ok: true, url, host, hostPort, allowedLocal, literal }
}

function isLocalHostname(host: string): boolean {
  // a complete domain name may end with a dot
  const name = host.replace(/\.$/, '')
  return !name.includes('.') || LOCAL_NAMES.some((local) => name === local || name.endsWith(`.${local}`))
}

const MOST_SHOWN = 120

/** Returns host and path of a URL, for users and logs. The rest is left out because it may contain secrets. */
export function shortenUrlForDisplay(address: unknown): string {
  const text = typeof address === 'string' ? address.trim() : ''
  const url = URL.canParse(text) ? new URL(text) : null
  const shown = url?.host
    ? `${url.host}${url.pathname.replace(/\/$/, '')}`
    : text.replace(/[?#].*$/s, '').replace(/^.*@/s, '')
  return shown.length > MOST_SHOWN ? `${shown.slice(0, MOST_SHOWN - 1)}…` : shown
}
