type Scheme = 'http' | 'https' | 'ws' | 'wss'

/** What one entry of a manifest's domain lists means. */
export interface DomainRule {
  schemes: Scheme[]
  /** "*" for any; "*.d" for the hosts below d. */
  host: string
  /** Null: the default port of the address's scheme. */
  port: number | null
  /** Null: any. One that ends in "/" takes what lies below it. */
  path: string | null
}

/** A rule for pages admits their sockets too, and a rule without encryption the encrypted form. */
const COVERS: Record<Scheme, readonly Scheme[]> = {
  http: ['http', 'https', 'ws', 'wss'],
  https: ['https', 'wss'],
  ws: ['ws', 'wss'],
  wss: ['wss'],
}
const DEFAULT_PORT: Record<Scheme, number> = { http: 80, ws: 80, https: 443, wss: 443 }
const HOST_LABEL = /^[a-z0-9_]([a-z0-9_-]{0,61}[a-z0-9_])?$/
const PATH = /^\/[\w\-.~!$&'()*+,=:@%/]*$/
const MOST_CHARACTERS = 2048

const isScheme = (text: string): text is Scheme => Object.hasOwn(COVERS, text)

function validHost(host: string): boolean {
  if (host === 'localhost') return true
  if (/^\d{1,3}(\.\d{1,3}){3}$/.test(host)) return host.split('.').every((group) => Number(group) <= 255)
  if (host.startsWith('[')) return /^\[[\da-f:.]+\]$/.test(host) && URL.canParse(`http://${host}`)
  return host
    .replace(/^\*\./, '')
    .split('.')
    .every((label) => HOST_LABEL.test(label))
}

const ENTRY = /^(?:([a-z]+):\/\/)?(\*\.[^/:?#]+|\[[^\]]*\]|[^/:?#*]+)(?::(\d{1,5}))?(\/[^?#]*)?$/i

function parseDomain(entry: unknown): DomainRule | null {
  const text = typeof entry === 'string' ? entry.trim() : ''
  if (!text || text === 'none' || text.length > MOST_CHARACTERS || /[\s;,"]/.test(text)) return null
  if (text === '*') return { schemes: ['https', 'wss'], host: '*', port: null, path: null }
  const [, given, name = '', digits, after] = ENTRY.exec(text) ?? []
  const scheme = given?.toLowerCase()
  const host = name.toLowerCase()
  if ((scheme !== undefined && !isScheme(scheme)) || !host || !validHost(host)) return null
  const port = digits === undefined ? null : Number(digits)
  if (port !== null && (port < 1 || port > 65535)) return null
  const path = after === undefined || after === '/' ? null : after
  if (path !== null && !PATH.test(path)) return null
  return { schemes: scheme ? [scheme] : ['https', 'wss'], host, port, path }
}

/** What is wrong with an entry; null for a good one. People who review a manifest must see which scheme is meant. */
export function domainEntryError(entry: unknown): 'scheme' | 'url' | null {
  if (!parseDomain(entry)) return 'url'
  return entry === '*' || (entry as string).includes('://') ? null : 'scheme'
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

function ruleAllows(rule: DomainRule, url: URL): boolean {
  const scheme = url.protocol.slice(0, -1)
  if (!isScheme(scheme) || !rule.schemes.some((each) => COVERS[each].includes(scheme))) return false
  const { host } = rule
  const fits =
    host === '*' || (host.startsWith('*.') ? url.hostname.endsWith(host.slice(1)) : url.hostname === host)
  const usual = DEFAULT_PORT[scheme]
  if (!fits || (url.port ? Number(url.port) : usual) !== (rule.port ?? usual)) return false
  if (rule.path === null) return true
  const [asked, allowed] = [decoded(url.pathname), decoded(rule.path)]
  return allowed.endsWith('/') ? asked.startsWith(allowed) : asked === allowed
}

const rulesFor = (entries: readonly string[], address: string): DomainRule[] => {
  const url = URL.canParse(address) ? new URL(address) : null
  if (!url || url.username || url.password) return []
  return entries.map(parseDomain).filter((rule) => rule !== null && ruleAllows(rule, url)) as DomainRule[]
}

export const domainsAllow = (entries: readonly string[], address: string): boolean =>
  rulesFor(entries, address).length > 0

/** Whether an entry names the very host: "any host" means those of the internet, not the person's own machines. */
export const domainsName = (entries: readonly string[], address: string): boolean =>
  rulesFor(entries, address).some(({ host }) => !host.startsWith('*'))

/** The same words wherever a plugin is refused an address. */
export const refusedText = (address: string): string =>
  `Failed to fetch: ${address} isn't in the plugin's allowed domains (networkAccess in its manifest)`

/** The entries in force for a run. */
export const effectiveDomains = (
  allowed: readonly string[],
  devAllowed: readonly string[],
  dev: boolean,
): string[] => (dev ? [...allowed, ...devAllowed] : [...allowed])

function cspSourcesOf(entries: readonly string[]): string[] {
  const sources = entries.flatMap((entry) => {
    const rule = parseDomain(entry)
    if (!rule) return []
    const { host, port, path } = rule
    if (host === '*') return ['https:', 'wss:']
    return rule.schemes.map((scheme) => `${scheme}://${host}${port === null ? '' : `:${port}`}${path ?? ''}`)
  })
  return [...new Set(sources)]
}

/** The content policy of a plugin's own page. */
export function pluginUiCsp(entries: readonly string[]): string {
  const sources = cspSourcesOf(entries)
  const directives: Record<string, readonly string[]> = {
    'default-src': [],
    'script-src': ["'unsafe-inline'", "'unsafe-eval'", 'blob:', 'data:', ...sources],
    'style-src': ["'unsafe-inline'", 'https://fonts.googleapis.com', ...sources],
    'font-src': ['data:', 'https://fonts.gstatic.com', ...sources],
    'img-src': ['data:', 'blob:', ...sources],
    'media-src': ['data:', 'blob:', ...sources],
    'connect-src': sources,
    // a page within it may show only what nobody on the way can change
    'frame-src': sources.filter((source) => source.startsWith('https:')),
    'worker-src': ['blob:'],
    'form-action': [],
    'base-uri': [],
  }
  return Object.entries(directives)
    .map(([name, list]) => `${name} ${list.length > 0 ? list.join(' ') : "'none'"}`)
    .join('; ')
}
