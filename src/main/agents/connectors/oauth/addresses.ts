import { t } from '../../../../shared/i18n/index.ts'

const HERE = new Set(['127.0.0.1', 'localhost', '[::1]'])
/** Everything that leads to this computer. */
const isHere = ({ hostname }: URL) =>
  HERE.has(hostname) ||
  hostname.endsWith('.localhost') ||
  /^127\.|^0\.0\.0\.0$|^\[::(?:ffff:7f|\])/.test(hostname)

/**
 * An address that a server names, when secrets may go there: over HTTPS, or on this computer. `from` is the server; one
 * elsewhere can't lead to this computer.
 */
export function safeEndpoint(address: string, from?: string): string {
  const url = new URL(address)
  const refused = (shown: string) =>
    new Error(t("The connector's sign-in isn't on a secure address ({url}).", { url: shown }))
  if (url.username || url.password) throw refused(url.host)
  const isPlain = url.protocol === 'http:' && HERE.has(url.hostname)
  const leadsBack = from !== undefined && isHere(url) && !isHere(new URL(from))
  if ((url.protocol !== 'https:' && !isPlain) || leadsBack) throw refused(`${url.protocol}//${url.host}`)
  return url.href
}

/** Where a server describes itself: the name stands between host and path, else the host's own description counts. */
export function wellKnown(base: string, name: string): string[] {
  const { origin, pathname } = new URL(base)
  const path = pathname.replace(/\/+$/, '')
  return [...new Set([`${origin}/.well-known/${name}${path}`, `${origin}/.well-known/${name}`])]
}

/** The server as its tokens name it. */
export function canonicalResource(serverUrl: string): string {
  const url = new URL(serverUrl)
  url.hash = ''
  return url.pathname === '/' && !url.search ? url.origin : url.href
}

/** Whether the address is the server's own or a folder above it: a token for anything else isn't the server's. */
export function covers(resource: string, serverUrl: string): boolean {
  if (!URL.canParse(resource)) return false
  const [above, own] = [new URL(resource), new URL(serverUrl)]
  const folder = above.pathname.replace(/\/+$/, '')
  return above.origin === own.origin && (own.pathname === folder || own.pathname.startsWith(`${folder}/`))
}

/** What a challenge says besides that it is one. */
export function bearerParams(challenge = ''): Record<string, string> {
  const params = challenge.replace(/^\s*bearer\b/i, '')
  return Object.fromEntries(
    [...params.matchAll(/([\w!#$%&'*+.^`|~-]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s,"]+))/g)].map(
      ([, name, quoted, plain]) => [name!.toLowerCase(), quoted?.replace(/\\(.)/g, '$1') ?? plain ?? ''],
    ),
  )
}
