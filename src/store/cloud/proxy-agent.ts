import { Agent, request } from 'node:http'
import { Agent as SecureAgent, request as securedRequest } from 'node:https'
import type { Socket } from 'node:net'
import { connect as secured } from 'node:tls'

/**
 * Returns an agent that opens a WebSocket through a proxy. The proxy learns the host, but can't read an encrypted
 * connection.
 */
export function createProxyAgent(proxy: URL, targetUrl: URL): Agent {
  const isSecure = targetUrl.protocol === 'wss:'
  const port = Number(targetUrl.port) || (isSecure ? 443 : 80)
  const name = [proxy.username, proxy.password].map(decodeURIComponent).join(':')
  const createConnection = (_: unknown, done: (error: Error | null, socket?: Socket) => void) => {
    const asked = (proxy.protocol === 'https:' ? securedRequest : request)({
      host: proxy.hostname,
      port: proxy.port || (proxy.protocol === 'https:' ? 443 : 80),
      method: 'CONNECT',
      path: `${targetUrl.hostname}:${port}`,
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
      done(null, isSecure ? secured({ socket, servername: targetUrl.hostname }) : socket)
    })
    asked.end()
  }
  return Object.assign(isSecure ? new SecureAgent() : new Agent(), { createConnection })
}
