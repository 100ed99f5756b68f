/** Determines which URLs are requested through the proxy that is set in environment variables. */

type Env = Readonly<Record<string, string | undefined>>

const environment = (): Env => globalThis.process?.env ?? {}

/**
 * Returns the hosts that are reached without a proxy, separated by commas: this device and the hosts in the
 * variable `no_proxy`.
 */
export const hostsWithoutProxy = (env: Env = environment()): string =>
  ['localhost', '127.0.0.1', '[::1]', env.no_proxy ?? env.NO_PROXY].filter(Boolean).join(',')

/** Returns the proxy to use for a URL, or null for a direct connection. */
export function proxyFor(address: URL, env: Env = environment()): URL | null {
  const names = /^(https|wss):$/.test(address.protocol)
    ? ['https_proxy', 'HTTPS_PROXY']
    : ['http_proxy', 'HTTP_PROXY']
  const named = names.map((name) => env[name]).find(Boolean)
  if (!named || !URL.canParse(named)) return null
  const direct = hostsWithoutProxy(env).split(/[\s,]+/)
  const { hostname, host } = address
  const isDirect = direct.some((rule) => {
    const name = rule.replace(/^\*?\./, '')
    return rule === '*' || host === name || hostname === name || hostname.endsWith(`.${name}`)
  })
  return isDirect ? null : new URL(named)
}

export const hasProxy = (env: Env = environment()): boolean =>
  ['http_proxy', 'HTTP_PROXY', 'https_proxy', 'HTTPS_PROXY'].some((name) => env[name])
