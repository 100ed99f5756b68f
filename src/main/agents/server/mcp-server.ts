import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { McpConnection } from '../../../shared/agents/calls.ts'
import { createErrorResult, type ToolResult } from '../../../shared/agents/tool-call.ts'
import type { ToolDescription } from '../../../shared/agents/turns.ts'
import { isObject } from '../../../shared/json.ts'
import type { McpHost } from './mcp-host.ts'
import { createRpcError, handleMessage } from './messages.ts'
import { type ChatAccess, type Session, Sessions, type TokenOwner } from './sessions.ts'
import { createServerProof, PROOF_HEADER } from './tokens.ts'
import { callTool, findToolAccessError, listTools } from './tools.ts'

/** Maximum size of a request, in bytes. It is high because agents outside chats may send images as base64. */
const MAX_BODY_BYTES = 32 * 2 ** 20
const ANNOUNCE_MS = 60_000
/**
 * Time after which the server starts a slow response by sending a space, in ms. JSON allows spaces before a value.
 * Without them, many clients would give up after five minutes, but tools may take thirty.
 */
const FIRST_SPACE_AFTER_MS = 10_000
/** How often another space is sent until the response is ready, in ms. */
const SPACE_INTERVAL_MS = 15_000

/**
 * HTTP header with the key of the file that a session works on. The stdio bridge sends the header back, so that a new
 * session continues with this file after the application has restarted.
 */
const FILE_HEADER = 'Quorix-File'

const LOOPBACK = /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/i

class HttpRefusal extends Error {
  constructor(
    readonly status: number,
    readonly code: number,
    message: string,
    readonly headers: Record<string, string> = {},
  ) {
    super(message)
  }
}

/**
 * HTTP server through which agents on this device use the application's tools. Requests are JSON-RPC messages sent by
 * POST. Those from web pages and from other users of the device are refused.
 */
export class McpServer {
  readonly #host: McpHost
  readonly #sessions: Sessions
  readonly #times: { begin: number; blank: number }
  #server: Server | null = null
  #port = 0
  #announceTimer: NodeJS.Timeout | undefined
  #lastAnnounced = ''

  constructor(
    host: McpHost,
    externalToken: string,
    times = { begin: FIRST_SPACE_AFTER_MS, blank: SPACE_INTERVAL_MS },
  ) {
    this.#host = host
    this.#sessions = new Sessions(externalToken)
    this.#times = times
  }

  get url(): string | null {
    return this.#server ? `http://127.0.0.1:${this.#port}/mcp` : null
  }

  get token(): string {
    return this.#sessions.externalToken
  }

  /** Starts the server and returns its port. Null if the requested port isn't available. */
  async start(port = 0): Promise<number | null> {
    const server = await listen(port, (request, response) => {
      this.#serve(request, response).catch((error) => {
        // a client that disconnects in the middle of a request needs no response
        if (!request.destroyed) console.error('[agents]', error)
        response.destroy()
      })
    }).catch((error) => {
      if (port === 0) throw error
      return null
    })
    if (!server) return null
    this.#server = server
    this.#port = (server.address() as AddressInfo).port
    this.#announceTimer = setInterval(() => this.reportConnectionsIfChanged(), ANNOUNCE_MS)
    this.#announceTimer.unref()
    return this.#port
  }

  async stop(): Promise<void> {
    clearInterval(this.#announceTimer)
    const server = this.#server
    this.#server = null
    this.#sessions.clear()
    if (!server) return
    const closed = new Promise((done) => server.close(done))
    server.closeAllConnections()
    await closed
  }

  /** Replaces the shared token. Sessions that were opened with the old one end. */
  replaceSharedToken(token: string): void {
    this.#sessions.replaceSharedToken(token)
  }

  tokenOfApp(app: string): string {
    return this.#sessions.tokenOfApp(app)
  }

  /** Replaces the token of a connected program. Its previous token is no longer accepted. */
  setAppToken(app: string, token: string): void {
    this.#sessions.replaceAppToken(app, token)
  }

  createChatToken(grant: ChatAccess): string {
    return this.#sessions.createChatToken(grant)
  }

  /**
   * Returns functions that list and call a chat's tools without HTTP. Used for chats whose model is called by this
   * process itself.
   */
  createChatToolClient(chat: ChatAccess) {
    const host = this.#host
    const session: Session = {
      id: `chat:${chat.turnId}`,
      owner: chat,
      client: chat.client,
      chat,
      fileKey: chat.fileKey,
      lastSeen: Date.now(),
      isKept: true,
      running: new Map(),
    }
    return {
      list: () => listTools(host, session) as Promise<ToolDescription[]>,
      async call(name: string, args: Record<string, unknown>, signal: AbortSignal): Promise<ToolResult> {
        const refused = await findToolAccessError(host, session, name)
        if (refused === 'unknown') return createErrorResult(`Unknown tool: ${name}`)
        return refused ?? callTool(host, session, name, args, signal)
      },
    }
  }

  updateChatAccess(token: string, patch: Partial<ChatAccess>): void {
    this.#sessions.updateChatAccess(token, patch)
  }

  /** Ends the sessions of a chat. Its token stays valid for the next turn. */
  endChatSessions(token: string): void {
    this.#sessions.endChatSessions(token)
    this.reportConnectionsIfChanged()
  }

  revokeChatToken(token: string): void {
    this.#sessions.revokeChatToken(token)
    this.reportConnectionsIfChanged()
  }

  connections(now = Date.now()): McpConnection[] {
    return this.#sessions.listActiveConnections(now)
  }

  reportConnectionsIfChanged(): void {
    const list = this.connections()
    const text = JSON.stringify(list)
    if (text === this.#lastAnnounced) return
    this.#lastAnnounced = text
    this.#host.onConnections(list)
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await this.#handle(request, response)
    } catch (error) {
      if (!(error instanceof HttpRefusal)) throw error
      const body = error.message ? JSON.stringify(createRpcError(null, error.code, error.message)) : ''
      const type = body ? { 'Content-Type': 'application/json' } : {}
      response.writeHead(error.status, { ...type, ...error.headers }).end(body)
    }
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, headers } = request
    checkHostAndPath(request)
    const asked = headers[PROOF_HEADER]
    if (method === 'GET' && typeof asked === 'string')
      return void response
        .writeHead(200, { [PROOF_HEADER]: createServerProof(this.token, this.#port, asked) })
        .end()
    const owner = this.#authorize(request)
    const given = headers['mcp-session-id']
    const sessionId = typeof given === 'string' ? given : undefined
    if (method === 'DELETE') {
      const session = sessionId === undefined ? undefined : this.#findOwnSession(sessionId, owner)
      if (session) this.#sessions.delete(session.id)
      this.reportConnectionsIfChanged()
      return void response.writeHead(200).end()
    }
    if (method !== 'POST') throw new HttpRefusal(405, 0, '', { Allow: 'POST, DELETE' })
    const body = parseBody(await readBody(request))
    const messages: unknown[] = Array.isArray(body) ? body : [body]
    const starts = messages.some((message) => isObject(message) && message.method === 'initialize')
    const known = sessionId === undefined ? undefined : this.#findOwnSession(sessionId, owner)
    if (sessionId !== undefined && !known && !starts) throw new HttpRefusal(404, -32000, 'Session not found')
    const now = Date.now()
    const session = known ?? this.#sessions.open(owner, now, fileHeaderOf(request))
    session.lastSeen = now
    if (known) session.isKept = true

    const answer = this.#prepareResponse(response, session, messages)
    const replies: object[] = []
    for (const message of messages) {
      // stop if the client's access was revoked while its messages were handled
      if (!this.#sessions.find(session.id)) break
      const reply = await handleMessage(this.#host, session, message, answer.signal)
      if (reply) replies.push(reply)
    }
    this.reportConnectionsIfChanged()
    answer.end(replies.length === 0 ? null : Array.isArray(body) ? replies : replies[0]!)
  }

  #authorize({ headers }: IncomingMessage): TokenOwner {
    const owner = this.#sessions.findTokenOwner(headers.authorization)
    if (owner) return owner
    const sentence = 'Unauthorized: this server needs its token (Agents › Set up agents)'
    throw new HttpRefusal(401, -32001, sentence, { 'WWW-Authenticate': 'Bearer' })
  }

  #findOwnSession(id: string, owner: TokenOwner): Session | undefined {
    const session = this.#sessions.find(id)
    if (session && session.owner !== owner)
      throw new HttpRefusal(403, -32000, 'Session belongs to another token')
    return session
  }

  /**
   * Returns `end`, which sends the response, and `signal`, which aborts when the client disconnects. If the response
   * takes long, spaces are sent until then to keep the connection alive.
   */
  #prepareResponse(response: ServerResponse, session: Session, messages: readonly unknown[]) {
    const left = new AbortController()
    const headers = () => ({
      'Mcp-Session-Id': session.id,
      ...(session.fileKey && { [FILE_HEADER]: session.fileKey }),
    })
    const json = () => ({ ...headers(), 'Content-Type': 'application/json' })
    let timer: NodeJS.Timeout | undefined
    const alive = () => {
      if (!response.headersSent) response.writeHead(200, json())
      response.write(' ')
      timer = setTimeout(alive, this.#times.blank).unref()
    }
    // notifications get no response, so only requests need the spaces
    if (messages.some((message) => isObject(message) && 'id' in message))
      timer = setTimeout(alive, this.#times.begin).unref()
    response.on('close', () => {
      clearTimeout(timer)
      if (!response.writableFinished) left.abort()
    })
    return {
      signal: left.signal,
      end(reply: object | null) {
        clearTimeout(timer)
        if (left.signal.aborted) return
        if (!response.headersSent) response.writeHead(reply ? 200 : 202, reply ? json() : headers())
        response.end(reply ? JSON.stringify(reply) : undefined)
      },
    }
  }
}

function listen(
  port: number,
  serve: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<Server> {
  return new Promise((done, fail) => {
    const server = createServer(serve)
    // Clients keep their connection open. If the server closed it just when a client sends a call, the call would be
    // lost.
    server.keepAliveTimeout = 5 * 60_000
    server.once('error', fail)
    server.listen(port, '127.0.0.1', () => {
      server.off('error', fail)
      server.on('error', (error) => console.error('[agents]', error))
      server.unref()
      done(server)
    })
  })
}

function checkHostAndPath({ headers, url = '' }: IncomingMessage): void {
  // refuse other host names, to prevent DNS rebinding: a website could let its domain name resolve to this device, to
  // get around the browser's protection
  if (!LOOPBACK.test(headers.host ?? '')) throw new HttpRefusal(403, -32000, 'Forbidden host')
  if (headers.origin && headers.origin !== 'null') throw new HttpRefusal(403, -32000, 'Forbidden origin')
  if (url.split('?')[0] !== '/mcp') throw new HttpRefusal(404, -32000, 'Not found')
}

function fileHeaderOf({ headers }: IncomingMessage): string | null {
  const file = headers[FILE_HEADER.toLowerCase()]
  return typeof file === 'string' ? file : null
}

function parseBody(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString('utf8'))
  } catch {
    throw new HttpRefusal(400, -32700, 'Parse error')
  }
}

function readBody(request: IncomingMessage): Promise<Buffer> {
  return new Promise((done, fail) => {
    const parts: Buffer[] = []
    let size = 0
    request.on('data', (part: Buffer) => {
      size += part.length
      if (size <= MAX_BODY_BYTES) parts.push(part)
      // go on reading without storing the data: a client that is still sending wouldn't receive the response
      else parts.length = 0
    })
    request.on('end', () => {
      if (size <= MAX_BODY_BYTES) return done(Buffer.concat(parts))
      const sentence = `The request is larger than ${MAX_BODY_BYTES / 2 ** 20} MB. Send less at once, or give files by their path.`
      fail(new HttpRefusal(413, -32000, sentence))
    })
    request.on('error', fail)
  })
}
