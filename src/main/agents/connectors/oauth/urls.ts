import { t } from '../../../../shared/i18n/index.ts'

const LOOPBACK_HOSTS = new Set(['127.0.0.1', 'localhost', '[::1]'])
const isOnThisDevice = ({ hostname }: URL) =>
  LOOPBACK_HOSTS.has(hostname) ||
  hostname.endsWith('.localhost') ||
  /^127\.|^0\.0\.0\.0$|^\[::(?:ffff:7f|\])/.test(hostname)

/**
 * Returns a sign-in URL that a server has given, or throws if it isn't safe to send secrets there. The URL must use
 * HTTPS or lead to this device. `serverUrl` is the server's own URL: a server on another device can't refer to this
 * one.
 */
export function requireSecureEndpoint(endpointUrl: string, serverUrl?: string): string {
  const url = new URL(endpointUrl)
  const refused = (shown: string) =>
    new Error(t("The connector's sign-in isn't on a secure address ({url}).", { url: shown }))
  if (url.username || url.password) throw refused(url.host)
  const isPlain = url.protocol === 'http:' && LOOPBACK_HOSTS.has(url.hostname)
  const leadsBack = serverUrl !== undefined && isOnThisDevice(url) && !isOnThisDevice(new URL(serverUrl))
  if ((url.protocol !== 'https:' && !isPlain) || leadsBack) throw refused(`${url.protocol}//${url.host}`)
  return url.href
}

/**
 * Returns the URLs at which a server may provide its metadata: first the one for the path of `base`, then the one for
 * the whole host.
 */
export function wellKnownUrls(base: string, name: string): string[] {
  const { origin, pathname } = new URL(base)
  const path = pathname.replace(/\/+$/, '')
  return [...new Set([`${origin}/.well-known/${name}${path}`, `${origin}/.well-known/${name}`])]
}

/** Returns the identifier for which access tokens of a server are requested: its URL without a fragment. */
export function toResourceUrl(serverUrl: string): string {
  const url = new URL(serverUrl)
  url.hash = ''
  return url.pathname === '/' && !url.search ? url.origin : url.href
}

/**
 * Whether an access token for `resource` is valid for a server: `resource` must be the server's URL or a parent path of
 * it.
 */
export function isResourceOfServer(resource: string, serverUrl: string): boolean {
  if (!URL.canParse(resource)) return false
  const [above, own] = [new URL(resource), new URL(serverUrl)]
  const folder = above.pathname.replace(/\/+$/, '')
  return above.origin === own.origin && (own.pathname === folder || own.pathname.startsWith(`${folder}/`))
}

/** Parses the parameters of the header with which a server asks for a token. */
export function parseBearerChallenge(challenge = ''): Record<string, string> {
  const params = challenge.replace(/^\s*bearer\b/i, '')
  return Object.fromEntries(
    [...params.matchAll(/([\w!#$%&'*+.^`|~-]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s,"]+))/g)].map(
      ([, name, quoted, plain]) => [name!.toLowerCase(), quoted?.replace(/\\(.)/g, '$1') ?? plain ?? ''],
    ),
  )
}
