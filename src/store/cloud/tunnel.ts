/*
 * Decides from environment variables whether an address goes through a proxy, and builds the agent
 * that carries a WebSocket through one. `proxyFor` picks the variable by scheme and then drops the
 * proxy for addresses that `directHosts` lists. `tunnelThrough` takes such a proxy URL and returns
 * an agent that opens its sockets with a CONNECT request.
 */
import { Agent, request } from 'node:http'
import { Agent as SecureAgent, request as securedRequest } from 'node:https'
import type { Socket } from 'node:net'
import { connect as secured } from 'node:tls'

type Env = Readonly<Record<string, string | undefined>>

/** What never goes through a proxy: this computer's own addresses, and what the environment leaves out. */
export const directHosts = (env: Env = process.env): string =>
  ['localhost', '127.0.0.1', '[::1]', env.no_proxy ?? env.NO_PROXY].filter(Boolean).join(',')

/** The proxy that the environment names for an address; null where there is none. */
export function proxyFor(address: URL, env: Env = process.env): URL | null {
  const names = /^(https|wss):$/.test(address.protocol)
    ? ['https_proxy', 'HTTPS_PROXY']
    : ['http_proxy', 'HTTP_PROXY']
  // The lowercase variable comes first and so wins when both are set; an empty one counts as
  // unset.
  const named = names.map((name) => env[name]).find(Boolean)
  if (!named || !URL.canParse(named)) return null
  const direct = directHosts(env).split(/[\s,]+/)
  const { hostname, host } = address
  const isDirect = direct.some((rule) => {
    // `.example.com` and `*.example.com` both become `example.com`, which then covers the host
    // itself and its subdomains.
    const name = rule.replace(/^\*?\./, '')
    return rule === '*' || host === name || hostname === name || hostname.endsWith(`.${name}`)
  })
  return isDirect ? null : new URL(named)
}

export const hasProxy = (env: Env = process.env): boolean =>
  ['http_proxy', 'HTTP_PROXY', 'https_proxy', 'HTTPS_PROXY'].some((name) => env[name])

/** Leads a WebSocket through a proxy, which sees where it goes and nothing of what it says. */
export function tunnelThrough(proxy: URL, address: URL): Agent {
  const isSecure = address.protocol === 'wss:'
  const port = Number(address.port) || (isSecure ? 443 : 80)
  // URL keeps user info percent-encoded, but Basic credentials need the plain characters.
  const name = [proxy.username, proxy.password].map(decodeURIComponent).join(':')
  const createConnection = (_: unknown, done: (error: Error | null, socket?: Socket) => void) => {
    const asked = (proxy.protocol === 'https:' ? securedRequest : request)({
      host: proxy.hostname,
      port: proxy.port || (proxy.protocol === 'https:' ? 443 : 80),
      method: 'CONNECT',
      path: `${address.hostname}:${port}`,
      agent: false,
      ...(proxy.username && {
        headers: { 'proxy-authorization': `Basic ${Buffer.from(name).toString('base64')}` },
      }),
    })
    asked.once('error', done)
    asked.once('connect', ({ statusCode }, socket) => {
      if (statusCode !== 200) {
        socket.destroy()
        return done(new Error(`the proxy answered ${statusCode}`))
      }
      done(null, isSecure ? secured({ socket, servername: address.hostname }) : socket)
    })
    asked.end()
  }
  return Object.assign(isSecure ? new SecureAgent() : new Agent(), { createConnection })
}
