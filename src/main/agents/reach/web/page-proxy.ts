import { createServer, type IncomingMessage, request, type Server, type ServerResponse } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { connect as secured } from 'node:tls'
import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import { proxyFor } from '../../../../shared/cloud/proxies.ts'
import type { Address } from '../../../guarded-request.ts'
import { createToken, isSameSecret } from '../../server/tokens.ts'
import { checkDestination, type DestinationParts } from '../check-destination.ts'

export interface PageProxyParts extends DestinationParts {
  allowedHosts: readonly string[]
  /** Connects to an address that has been checked. Only tests replace it. */
  connectTo?(address: Address, port: number): Socket
  mostBytes?: number
  /** Called when the page must not load anything more. */
  stopped?(): void
}

const MIB = 1024 * 1024
const NAME = 'page'
const AUTHENTICATION_HEADERS = {
  'proxy-authenticate': 'Basic realm="Mirelo"',
  'content-length': '0',
  connection: 'close',
}
const TUNNEL_REFUSAL = `HTTP/1.1 407 Proxy Authentication Required\r\n${Object.entries(AUTHENTICATION_HEADERS)
  .map(([name, value]) => `${name}: ${value}\r\n`)
  .join('')}\r\n`
/** How long connecting to a server may take, in ms. */
const CONNECT_MS = 20_000
/** HTTP headers that belong to a single connection and must not be forwarded. */
const HOP_HEADERS = new Set(
  `connection keep-alive proxy-authenticate proxy-authorization proxy-connection te trailer transfer-encoding
  upgrade`.split(/\s+/),
)

/**
 * HTTP proxy through which a captured web page loads everything. For each connection it resolves and checks the host
 * name once, and connects to exactly the address that it has checked. So no kind of request can get around the check.
 */
export class PageProxy {
  readonly #parts: PageProxyParts
  readonly #server: Server
  readonly #sockets = new Set<Duplex>()
  /**
   * Password of this proxy. Every user of the device can reach its port, but only the page's browser knows the
   * password.
   */
  readonly #password = createToken()
  /** The reasons why hosts were refused, by host name and port. */
  readonly refused = new Map<string, string>()
  /** Number of bytes that the page has loaded. */
  bytes = 0
  /** Why the page stopped loading early, or null if it didn't. */
  stopReason: string | null = null

  constructor(parts: PageProxyParts) {
    this.#parts = parts
    this.#server = createServer((asked, answer) => {
      if (!this.#hasPassword(asked)) return void answer.writeHead(407, AUTHENTICATION_HEADERS).end()
      this.#forward(asked, answer).catch(() => answer.destroy())
    })
    this.#server.on('connection', (socket) => this.#trackSocket(socket))
    this.#server.on('connect', (asked: IncomingMessage, client: Duplex, head: Buffer) => {
      client.on('error', () => client.destroy())
      if (!this.#hasPassword(asked)) return void client.end(TUNNEL_REFUSAL)
      this.#tunnel(asked.url ?? '', client, head).catch(() => client.destroy())
    })
    // Refuse protocol upgrades, because their bytes couldn't be counted. WebSockets don't need them: browsers open a
    // tunnel instead.
    this.#server.on('upgrade', (_: IncomingMessage, client: Duplex) => client.destroy())
  }

  /** Starts the proxy. Resolves with its URL for the browser, including user name and password. */
  async start(): Promise<URL> {
    await new Promise<void>((done, fail) => {
      this.#server.once('error', fail)
      this.#server.listen(0, '127.0.0.1', done)
    })
    return new URL(
      `http://${NAME}:${this.#password}@127.0.0.1:${(this.#server.address() as AddressInfo).port}`,
    )
  }

  #hasPassword({ headers }: IncomingMessage): boolean {
    return isSameSecret(headers['proxy-authorization'] ?? '', basicAuthorization(NAME, this.#password))
  }

  close(): void {
    this.#server.close()
    for (const socket of this.#sockets) socket.destroy()
  }

  /** Keeps the page from loading anything more. What it has already loaded stays. */
  stopLoading(reason: string): void {
    if (this.stopReason) return
    this.stopReason = reason
    for (const socket of this.#sockets) socket.destroy()
    this.#parts.stopped?.()
  }

  #trackSocket(socket: Duplex): void {
    this.#sockets.add(socket)
    socket.on('close', () => this.#sockets.delete(socket))
  }

  #count(chunk: Buffer): void {
    this.bytes += chunk.length
    const { mostBytes = REACH_LIMITS.web.bytes } = this.#parts
    if (this.bytes > mostBytes) this.stopLoading(`the page is larger than ${Math.round(mostBytes / MIB)} MB`)
  }

  /** Connects to the server of a URL. Returns null if the page may not access it or the connection fails. */
  async #connect(url: URL): Promise<ServerConnection | null> {
    if (this.stopReason) return null
    const { allowedHosts, connectTo = connectToAddress, proxy = proxyFor } = this.#parts
    const place = await checkDestination(url, allowedHosts, this.#parts)
    if ('reason' in place) {
      this.refused.set(url.host, place.reason)
      return null
    }
    const by = place.byProxy ? proxy(url) : null
    const port = Number((by ?? url).port) || ((by ?? url).protocol === 'https:' ? 443 : 80)
    const socket = place.byProxy ? connectToProxy(by!, port) : connectTo(place.address, port)
    this.#trackSocket(socket)
    socket.on('data', (chunk: Buffer) => this.#count(chunk))
    return new Promise((done) => {
      const late = setTimeout(() => socket.destroy(), CONNECT_MS)
      socket.once('connect', () => done({ socket, by }))
      socket.on('error', () => socket.destroy())
      socket.once('close', () => done(null))
      for (const event of ['connect', 'close']) socket.once(event, () => clearTimeout(late))
    })
  }

  async #tunnel(target: string, client: Duplex, head: Buffer): Promise<void> {
    const url = URL.canParse(`https://${target}`) ? new URL(`https://${target}`) : null
    // a tunnel to port 80 is for a WebSocket without encryption, so check it as an HTTP URL
    const place = url && url.port === '80' ? new URL(`http://${target}`) : url
    const way = place && (await this.#connect(place))
    const server = way && (way.by ? await openTunnel(way, target) : way.socket)
    if (!server || client.destroyed) {
      server?.destroy()
      return void client.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\nConnection: close\r\n\r\n')
    }
    client.write('HTTP/1.1 200 Connection Established\r\n\r\n')
    if (head.length > 0) server.write(head)
    client.pipe(server).pipe(client)
    client.on('close', () => server.destroy())
    server.on('close', () => client.destroy())
  }

  async #forward(asked: IncomingMessage, answer: ServerResponse): Promise<void> {
    const url = /^http:\/\//i.test(asked.url ?? '') && URL.canParse(asked.url!) ? new URL(asked.url!) : null
    const way = url && (await this.#connect(url))
    if (!way) return void answer.writeHead(403, { connection: 'close' }).end()
    const { socket, by } = way
    const headers = Object.entries(asked.headers).filter(([name]) => !HOP_HEADERS.has(name))
    const sent = request(
      url,
      {
        // if this device needs a proxy itself, that proxy gets the complete URL instead of the path
        ...(by && { path: url.href }),
        method: asked.method,
        headers: {
          ...Object.fromEntries(headers),
          ...proxyAuthorization(by),
          host: url.host,
          connection: 'close',
        },
        createConnection: () => socket,
      },
      (told) => {
        const back = Object.entries(told.headers).filter(([name]) => !HOP_HEADERS.has(name))
        answer.writeHead(told.statusCode ?? 502, Object.fromEntries(back))
        told.pipe(answer)
        told.on('error', () => answer.destroy())
      },
    )
    sent.on('error', () => answer.destroy())
    answer.on('close', () => socket.destroy())
    asked.pipe(sent)
  }
}

/** A connection to a server. `by` is the URL of the proxy that this device needs for it, or null. */
interface ServerConnection {
  socket: Socket
  by: URL | null
}

const basicAuthorization = (name: string, password: string): string =>
  `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`

const proxyAuthorization = (by: URL | null): Record<string, string> => {
  if (!by?.username) return {}
  return {
    'proxy-authorization': basicAuthorization(
      decodeURIComponent(by.username),
      decodeURIComponent(by.password),
    ),
  }
}

/** Asks the proxy that this device needs to open a tunnel to the target. Returns null if it refuses. */
const openTunnel = ({ socket, by }: ServerConnection, target: string): Promise<Socket | null> =>
  new Promise((done) => {
    const headers = { ...proxyAuthorization(by), host: target }
    const sent = request({ method: 'CONNECT', path: target, headers, createConnection: () => socket })
    const refuse = () => {
      socket.destroy()
      done(null)
    }
    sent.on('connect', ({ statusCode }) => {
      if (statusCode !== 200) return refuse()
      socket.setTimeout(0)
      done(socket)
    })
    sent.on('response', refuse)
    sent.on('error', refuse)
    sent.setTimeout(CONNECT_MS, refuse)
    sent.end()
  })

const connectToProxy = ({ protocol, hostname: host }: URL, port: number): Socket =>
  protocol === 'https:' ? secured({ host, port, servername: host }) : connect(port, host)

const connectToAddress = ({ address, family }: Address, port: number): Socket =>
  connect({ host: address, port, family })
