import { bareHost, isPublicAddress, parseIp } from '../../cloud/addresses.ts'

/** Which addresses agents may open: those of the public web, and what the owner allowed besides. */

/** Names that stand for this computer or its network, with those below them. */
const LOCAL_NAMES = ['localhost', 'local', 'internal', 'lan', 'home', 'home.arpa', 'corp', 'intranet']

/** An entry without a port means the usual one alone. */
const hostAllowed = (host: string, port: string, allowed: readonly string[]): boolean =>
  allowed.some((entry) => {
    const [, name = '', entryPort = ''] = /^(.*?)(?::(\d+))?$/.exec(
      // the colons of a bare IPv6 address begin no port
      entry.includes('[') || entry.split(':').length < 3 ? entry : `[${entry}]`,
    )!
    return bareHost(name.toLowerCase()) === bareHost(host.toLowerCase()) && entryPort === port
  })

export type WebUrlCheck =
  | { ok: false; reason: string }
  | { ok: true; url: URL; host: string; hostPort: string; allowedLocal: boolean; literal: boolean }

export interface WebUrlOptions {
  /** What a page asks for besides its document. */
  subresource?: boolean
  /** The application's own: never, whatever is allowed. */
  ownPorts?: readonly number[]
}

const HOW = '(allow it in Agent settings › Access › Web if it is yours)'
const refused = (reason: string): WebUrlCheck => ({ ok: false, reason })

/** Whoever opens a name that passes still has to look at the addresses that it leads to. */
export function checkWebUrl(
  address: string,
  allowed: readonly string[],
  { subresource = false, ownPorts = [] }: WebUrlOptions = {},
): WebUrlCheck {
  const text = address.trim()
  if (!URL.canParse(text))
    return refused('not a valid URL (give a full address, such as https://example.com/page)')
  const url = new URL(text)
  const { protocol, port } = url
  if (subresource && (protocol === 'data:' || protocol === 'blob:' || url.href === 'about:blank'))
    return { ok: true, url, host: '', hostPort: '', allowedLocal: false, literal: false }
  if (!(subresource ? /^(https?|wss?):$/ : /^https?:$/).test(protocol))
    return refused(`${protocol} addresses can't be opened (only http and https)`)
  if (url.username || url.password) return refused("addresses with a user name or password can't be opened")
  const host = bareHost(url.hostname.toLowerCase())
  if (!host) return refused('the address has no host')
  const hostPort = port ? `${url.hostname.toLowerCase()}:${port}` : host
  const allowedLocal = hostAllowed(host, port, allowed)
  const literal = parseIp(host) !== null
  if (allowedLocal && ownPorts.includes(Number(port))) return refused(`${hostPort} is Mirelo's own address`)
  if (!allowedLocal) {
    if (literal && !isPublicAddress(host)) return refused(`${hostPort} is a local or private address ${HOW}`)
    if (!literal && isLocalName(host)) return refused(`${hostPort} is a local name ${HOW}`)
  }
  return { ok: true, url, host, hostPort, allowedLocal, literal }
}

function isLocalName(host: string): boolean {
  // a dot at the end says that nothing follows
  const name = host.replace(/\.$/, '')
  return !name.includes('.') || LOCAL_NAMES.some((local) => name === local || name.endsWith(`.${local}`))
}

const MOST_SHOWN = 120

/** Host and path. What follows them may hold a secret, and logs keep this. */
export function displayUrl(address: unknown): string {
  const text = typeof address === 'string' ? address.trim() : ''
  const url = URL.canParse(text) ? new URL(text) : null
  const shown = url?.host
    ? `${url.host}${url.pathname.replace(/\/$/, '')}`
    : text.replace(/[?#].*$/s, '').replace(/^.*@/s, '')
  return shown.length > MOST_SHOWN ? `${shown.slice(0, MOST_SHOWN - 1)}…` : shown
}
