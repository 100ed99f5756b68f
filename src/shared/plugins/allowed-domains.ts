type Scheme = 'http' | 'https' | 'ws' | 'wss'

/** An entry of the domain lists in a plugin's manifest. */
export interface DomainRule {
  schemes: Scheme[]
  /** `*` for any host, or `*.d` for all subdomains of d. */
  host: string
  /** Null for the default port of the URL's scheme. */
  port: number | null
  /** Null for any path. A path with a `/` at its end includes everything below it. */
  path: string | null
}

/**
 * The schemes that each scheme in an entry allows. Web page schemes also allow WebSockets, and unencrypted schemes also
 * allow the encrypted ones.
 */
const ALLOWED_SCHEMES: Record<Scheme, readonly Scheme[]> = {
  http: ['http', 'https', 'ws', 'wss'],
  https: ['https', 'wss'],
  ws: ['ws', 'wss'],
  wss: ['wss'],
}
const DEFAULT_PORTS: Record<Scheme, number> = { http: 80, ws: 80, https: 443, wss: 443 }
const HOST_LABEL_PATTERN = /^[a-z0-9_]([a-z0-9_-]{0,61}[a-z0-9_])?$/
const PATH_PATTERN = /^\/[\w\-.~!$&'()*+,=:@%/]*$/
const MAX_ENTRY_LENGTH = 2048

const isScheme = (text: string): text is Scheme => Object.hasOwn(ALLOWED_SCHEMES, text)

function isValidHostPattern(host: string): boolean {
  if (host === 'localhost') return true
  if (/^\d{1,3}(\.\d{1,3}){3}$/.test(host)) return host.split('.').every((group) => Number(group) <= 255)
  if (host.startsWith('[')) return /^\[[\da-f:.]+\]$/.test(host) && URL.canParse(`http://${host}`)
  return host
    .replace(/^\*\./, '')
    .split('.')
    .every((label) => HOST_LABEL_PATTERN.test(label))
}

const ENTRY_PATTERN = /^(?:([a-z]+):\/\/)?(\*\.[^/:?#]+|\[[^\]]*\]|[^/:?#*]+)(?::(\d{1,5}))?(\/[^?#]*)?$/i

function parseDomainRule(entry: unknown): DomainRule | null {
  const text = typeof entry === 'string' ? entry.trim() : ''
  if (!text || text === 'none' || text.length > MAX_ENTRY_LENGTH || /[\s;,"]/.test(text)) return null
  if (text === '*') return { schemes: ['https', 'wss'], host: '*', port: null, path: null }
  const [, given, name = '', digits, after] = ENTRY_PATTERN.exec(text) ?? []
  const scheme = given?.toLowerCase()
  const host = name.toLowerCase()
  if ((scheme !== undefined && !isScheme(scheme)) || !host || !isValidHostPattern(host)) return null
  const port = digits === undefined ? null : Number(digits)
  if (port !== null && (port < 1 || port > 65535)) return null
  const path = after === undefined || after === '/' ? null : after
  if (path !== null && !PATH_PATTERN.test(path)) return null
  return { schemes: scheme ? [scheme] : ['https', 'wss'], host, port, path }
}

/**
 * Returns the kind of error in an entry, or null if the entry is valid. An entry must contain a scheme such as
 * "https://", so that the people who review the manifest know which scheme is meant.
 */
export function findDomainEntryError(entry: unknown): 'scheme' | 'url' | null {
  if (!parseDomainRule(entry)) return 'url'
  return entry === '*' || (entry as string).includes('://') ? null : 'scheme'
}

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

function isAllowedByRule(rule: DomainRule, url: URL): boolean {
  const scheme = url.protocol.slice(0, -1)
  if (!isScheme(scheme) || !rule.schemes.some((each) => ALLOWED_SCHEMES[each].includes(scheme))) return false
  const { host } = rule
  const fits =
    host === '*' || (host.startsWith('*.') ? url.hostname.endsWith(host.slice(1)) : url.hostname === host)
  const usual = DEFAULT_PORTS[scheme]
  if (!fits || (url.port ? Number(url.port) : usual) !== (rule.port ?? usual)) return false
  if (rule.path === null) return true
  const [asked, allowed] = [decodePath(url.pathname), decodePath(rule.path)]
  return allowed.endsWith('/') ? asked.startsWith(allowed) : asked === allowed
}

const findMatchingRules = (entries: readonly string[], address: string): DomainRule[] => {
  const url = URL.canParse(address) ? new URL(address) : null
  if (!url || url.username || url.password) return []
  return entries
    .map(parseDomainRule)
    .filter((rule) => rule !== null && isAllowedByRule(rule, url)) as DomainRule[]
}

/** Whether a plugin with these entries may access the URL. */
export const isUrlAllowed = (entries: readonly string[], address: string): boolean =>
  findMatchingRules(entries, address).length > 0

/**
 * Whether an entry names the URL's host explicitly. This is required for the user's own network, because `*` only means
 * hosts on the internet.
 */
export const isHostNamedExplicitly = (entries: readonly string[], address: string): boolean =>
  findMatchingRules(entries, address).some(({ host }) => !host.startsWith('*'))

export const urlNotAllowedMessage = (address: string): string =>
  `Failed to fetch: ${address} isn't in the plugin's allowed domains (networkAccess in its manifest)`

/** Returns the domains that a running plugin may access. Those in `devAllowed` only count during development. */
export const effectiveAllowedDomains = (
  allowed: readonly string[],
  devAllowed: readonly string[],
  isDevelopment: boolean,
): string[] => (isDevelopment ? [...allowed, ...devAllowed] : [...allowed])

function cspSourcesOf(allowedDomains: readonly string[]): string[] {
  const sources = allowedDomains.flatMap((entry) => {
    const rule = parseDomainRule(entry)
    if (!rule) return []
    const { host, port, path } = rule
    if (host === '*') return ['https:', 'wss:']
    return rule.schemes.map((scheme) => `${scheme}://${host}${port === null ? '' : `:${port}`}${path ?? ''}`)
  })
  return [...new Set(sources)]
}

/** Returns the content security policy for a plugin's window. */
export function createPluginWindowCsp(allowedDomains: readonly string[]): string {
  const sources = cspSourcesOf(allowedDomains)
  const directives: Record<string, readonly string[]> = {
    'default-src': [],
    'script-src': ["'unsafe-inline'", "'unsafe-eval'", 'blob:', 'data:', ...sources],
    'style-src': ["'unsafe-inline'", 'https://fonts.googleapis.com', ...sources],
    'font-src': ['data:', 'https://fonts.gstatic.com', ...sources],
    'img-src': ['data:', 'blob:', ...sources],
    'media-src': ['data:', 'blob:', ...sources],
    'connect-src': sources,
    // embedded pages must use HTTPS, so that they can't be manipulated on the way
    'frame-src': sources.filter((source) => source.startsWith('https:')),
    'worker-src': ['blob:'],
    'form-action': [],
    'base-uri': [],
  }
  return Object.entries(directives)
    .map(([name, list]) => `${name} ${list.length > 0 ? list.join(' ') : "'none'"}`)
    .join('; ')
}
