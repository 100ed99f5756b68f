/** Settings that an administrator has fixed for all users of this device. */
import { spawn } from 'node:child_process'

const MAC_DOMAIN = 'design.mirelo.desktop'
const WIN_KEY = 'Software\\Policies\\Mirelo'

type PolicyKey = 'DisableUpdater' | 'AllowedOriginHosts' | 'ProxyUrl'
/**
 * A missing key means that the source doesn't define the setting. That differs from false or an
 * empty list, which override sources of lower priority.
 */
type PolicyValues = { DisableUpdater?: boolean; AllowedOriginHosts?: string[]; ProxyUrl?: string }
export interface PolicySource {
  source: string
  values: PolicyValues
}

export interface DesktopPolicy {
  disableUpdater: boolean
  /** The cloud services that users may sign in to; empty to allow any */
  allowedOriginHosts: string[]
  proxyUrl: string | null
  /**
   * Names the source that supplied each setting. A setting that no source defines has no entry.
   */
  sources: Partial<Record<PolicyKey, string>>
}

/** Runs a command and returns its output, or an empty text if it fails. */
export type RunCommand = (command: string, args: string[], input?: string) => Promise<string>

/**
 * A command that takes longer is killed. It then has no exit code of 0, so its result is an empty
 * text.
 */
const LIMIT_MS = 2000

/**
 * Never rejects, so one failing command can't stop the other sources from being read. If both
 * `error` and `close` occur, the first one settles the promise and the second has no effect.
 */
export const runCommand: RunCommand = (command, args, input = '') =>
  new Promise((done) => {
    const child = spawn(command, args, {
      stdio: ['pipe', 'pipe', 'ignore'],
      windowsHide: true,
      timeout: LIMIT_MS,
    })
    let output = ''
    child.stdout.on('data', (part) => {
      output += part
    })
    // Writing to a process that has already ended emits an error here, which would be thrown as
    // uncaught without a listener.
    child.stdin.on('error', () => {})
    child.on('error', () => done(''))
    child.on('close', (code) => done(code === 0 ? output : ''))
    child.stdin.end(input)
  })

/**
 * Goes through text, so the number 1 and ` Yes ` both give true. Unrecognised values give
 * undefined, which callers treat as not set.
 */
function parseBoolean(value: unknown): boolean | undefined {
  if (typeof value === 'boolean') return value
  const text = String(value).trim().toLowerCase()
  if (['1', 'true', 'yes'].includes(text)) return true
  return ['0', 'false', 'no'].includes(text) ? false : undefined
}

/**
 * Checks each setting separately, so an invalid one is dropped without losing the others. The
 * empty text of a failed command isn't valid JSON and gives no settings.
 */
export function parsePlistJson(json: string): PolicyValues {
  let given: Record<string, unknown>
  try {
    given = JSON.parse(json)
  } catch {
    return {}
  }
  if (typeof given !== 'object' || given === null || Array.isArray(given)) return {}
  const values: PolicyValues = {}
  const disabled = parseBoolean(given.DisableUpdater)
  if (disabled !== undefined) values.DisableUpdater = disabled
  const hosts = given.AllowedOriginHosts
  // One entry that isn't a string discards the whole list, while an empty list passes and is kept.
  if (Array.isArray(hosts) && hosts.every((host) => typeof host === 'string'))
    values.AllowedOriginHosts = hosts
  if (typeof given.ProxyUrl === 'string' && given.ProxyUrl.trim()) values.ProxyUrl = given.ProxyUrl.trim()
  return values
}

export function parseRegQuery(output: string): PolicyValues {
  const values: PolicyValues = {}
  for (const line of output.split(/\r?\n/)) {
    const match = /^\s+(\S.*?) {4}(REG_\w+)(?: {4}(.*))?$/.exec(line)
    if (!match) continue
    const [, name, type, raw = ''] = match
    const data = raw.trim()
    if (name === 'DisableUpdater') {
      // Covers REG_DWORD and REG_QWORD, which are printed in hexadecimal: `0x1` gives 1 and so
      // true, `0x0` gives false.
      const number = type!.endsWith('WORD') ? Number.parseInt(data, 16) : Number.NaN
      const value = type!.endsWith('WORD')
        ? Number.isNaN(number)
          ? undefined
          : number !== 0
        : parseBoolean(data)
      if (value !== undefined) values.DisableUpdater = value
    } else if (name === 'AllowedOriginHosts') {
      // `reg query` prints the separators of a list as \0.
      values.AllowedOriginHosts = data
        .split(/\\0|\0/)
        .map((host) => host.trim())
        .filter(Boolean)
    } else if (name === 'ProxyUrl' && (type === 'REG_SZ' || type === 'REG_EXPAND_SZ') && data)
      values.ProxyUrl = data
  }
  return values
}

/** Combines the policies of several sources. For each setting, the first source that defines it has priority. */
export function mergePolicySources(sourcesByPriority: PolicySource[]): DesktopPolicy {
  const sources: DesktopPolicy['sources'] = {}
  const first = <K extends PolicyKey>(key: K): PolicyValues[K] => {
    // Compares with undefined because false and an empty list are valid choices that must win over
    // later sources.
    const found = sourcesByPriority.find(({ values }) => values[key] !== undefined)
    if (found) sources[key] = found.source
    return found?.values[key]
  }
  return {
    disableUpdater: first('DisableUpdater') === true,
    allowedOriginHosts: [...(first('AllowedOriginHosts') ?? [])],
    proxyUrl: first('ProxyUrl') ?? null,
    sources,
  }
}

/**
 * Starts the sources' commands without waiting in between. `Promise.all` keeps the order in which
 * they were added, and that order is their priority: the machine's before the user's. Other
 * platforms have no sources and get the defaults.
 */
export async function readPolicy(platform: string, exec: RunCommand): Promise<DesktopPolicy> {
  const sources: Promise<PolicySource>[] = []
  if (platform === 'darwin') {
    // `-o -` sends the result to the output. Without it, `plutil` would overwrite the property
    // list itself.
    const convert = ['-convert', 'json', '-o', '-']
    for (const folder of ['/Library/Managed Preferences', '/Library/Preferences']) {
      const json = exec('/usr/bin/plutil', [...convert, `${folder}/${MAC_DOMAIN}.plist`])
      sources.push(json.then((text) => ({ source: folder, values: parsePlistJson(text) })))
    }
    const own = exec('/usr/bin/defaults', ['export', MAC_DOMAIN, '-'])
    const json = own.then((plist) => (plist ? exec('/usr/bin/plutil', [...convert, '-'], plist) : ''))
    sources.push(json.then((text) => ({ source: 'user', values: parsePlistJson(text) })))
  } else if (platform === 'win32') {
    for (const root of ['HKLM', 'HKCU']) {
      // `/reg:64` selects the 64-bit view of the registry, whatever the bitness of the calling
      // process.
      const output = exec('reg', ['query', `${root}\\${WIN_KEY}`, '/reg:64'])
      sources.push(output.then((text) => ({ source: root, values: parseRegQuery(text) })))
    }
  }
  return mergePolicySources(await Promise.all(sources))
}

export interface ProxyEnv {
  env: Record<string, string>
  warning: string | null
}

/** Returns the environment variables with which the store process sends its requests through the proxy. */
export function createProxyEnv(policy: DesktopPolicy): ProxyEnv {
  const address = (policy.proxyUrl ?? '').trim()
  if (address === '' || address.toLowerCase() === 'direct://') return { env: {}, warning: null }
  if (!/^https?:\/\/[^\s;=]+$/i.test(address)) {
    const warning = `[policy] ProxyUrl ${withoutPassword(address)} isn't an http(s):// proxy: the store's requests go direct`
    return { env: {}, warning }
  }
  // Local addresses bypass the proxy, and the last variable makes Node's own HTTP clients follow
  // the others.
  const env = {
    HTTP_PROXY: address,
    HTTPS_PROXY: address,
    NO_PROXY: 'localhost,127.0.0.1,::1',
    NODE_USE_ENV_PROXY: '1',
  }
  return { env, warning: null }
}

/** Hides the password in a proxy's URL, for the log. */
const withoutPassword = (address: string) => address.replace(/\/\/[^/@]*@/, '//***@')

/**
 * Returns false for an empty list. Callers for whom an empty list means that any server is allowed
 * must check that first, as `chooseAllowedServer` does.
 */
export function isOriginAllowed(origin: string, patterns: string[]): boolean {
  if (!URL.canParse(origin)) return false
  const { protocol, host } = new URL(origin)
  return patterns.some((raw) => {
    const trimmed = raw.trim().toLowerCase()
    if (trimmed === '') return false
    const pattern = /^[a-z]+:\/\//.test(trimmed) ? trimmed : `https://${trimmed}`
    const [scheme, rest = ''] = pattern.split('://')
    const wanted = rest.split('/')[0]!
    if (`${scheme}:` !== protocol) return false
    if (!wanted.startsWith('*.')) return wanted === host
    // Keeps the dot: `*.b.example` becomes `.b.example`, which `x.b.example` ends with, but
    // `b.example` and `evilb.example` don't.
    const domain = wanted.slice(1)
    return host.endsWith(domain) && host.length > domain.length
  })
}

/**
 * Picks the requested server if the policy allows it, otherwise the default one. `ignored` holds a
 * refused request, and is null if nothing was requested or refused. Slashes at the end are removed
 * from both addresses.
 */
export function chooseAllowedServer(
  requested: string | undefined,
  policy: DesktopPolicy,
  defaultServer: string,
) {
  const fallback = defaultServer.replace(/\/+$/, '')
  const wanted = (requested ?? '').trim().replace(/\/+$/, '')
  if (!wanted) return { server: fallback, ignored: null }
  const allowed = policy.allowedOriginHosts.length === 0 || isOriginAllowed(wanted, policy.allowedOriginHosts)
  return allowed ? { server: wanted, ignored: null } : { server: fallback, ignored: wanted }
}

/**
 * Formats the policy as one line for the log, with each setting's source in parentheses and the
 * proxy's password hidden.
 */
export function describePolicy({
  disableUpdater,
  allowedOriginHosts,
  proxyUrl,
  sources,
}: DesktopPolicy): string {
  const from = (key: PolicyKey) => (sources[key] ? ` (${sources[key]})` : '')
  return (
    `[policy] DisableUpdater=${disableUpdater}${from('DisableUpdater')} ` +
    `AllowedOriginHosts=[${allowedOriginHosts.join(', ')}]${from('AllowedOriginHosts')} ` +
    `ProxyUrl=${proxyUrl === null ? '(system)' : withoutPassword(proxyUrl)}${from('ProxyUrl')}`
  )
}
