/**
 * Test servers that provide tools for agents, like the servers that users connect to the application. They use the
 * protocol's official package and share no code with the application.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { Server as HttpServer, IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { DemoInMemoryAuthProvider } from '@modelcontextprotocol/sdk/examples/server/demoInMemoryOAuthProvider.js'
import { InvalidTokenError } from '@modelcontextprotocol/sdk/server/auth/errors.js'
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js'
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js'
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'

const PAGE = 100
const TOOLS = 250

/** Creates a server whose list of tools has several pages. Each tool returns its name as the result. */
function createTestMcpServer(): Server {
  const server = new Server({ name: 'tickets', version: '1' }, { capabilities: { tools: {} } })
  server.setRequestHandler(ListToolsRequestSchema, async ({ params }) => {
    const from = Number(params?.cursor ?? 0)
    const tools = Array.from({ length: Math.min(PAGE, TOOLS - from) }, (_, i) => ({
      name: `tool_${from + i}`,
      inputSchema: { type: 'object' as const },
    }))
    const next = from + PAGE
    return { tools, ...(next < TOOLS && { nextCursor: String(next) }) }
  })
  server.setRequestHandler(CallToolRequestSchema, async ({ params }) => ({
    content: [{ type: 'text', text: `${params.name} did ${JSON.stringify(params.arguments)}` }],
  }))
  return server
}

/** A test account provider that can also renew expired tokens. The package's own test provider can't. */
class Accounts extends DemoInMemoryAuthProvider {
  renewals = 0
  readonly #known = this as unknown as {
    tokens: Map<string, { clientId: string; scopes: string[]; expiresAt: number }>
  }

  override async exchangeAuthorizationCode(
    ...given: Parameters<DemoInMemoryAuthProvider['exchangeAuthorizationCode']>
  ) {
    return { ...(await super.exchangeAuthorizationCode(...given)), refresh_token: 'r0' }
  }

  override async exchangeRefreshToken(client: { client_id: string }, refreshToken: string) {
    // each refresh token works only once, so a client that reuses an old one is refused
    if (refreshToken !== `r${this.renewals}`) throw new Error('used before')
    const token = randomUUID()
    const expiresAt = Date.now() + 3_600_000
    this.#known.tokens.set(token, { clientId: client.client_id, scopes: [], expiresAt })
    return {
      access_token: token,
      token_type: 'bearer',
      expires_in: 3600,
      refresh_token: `r${++this.renewals}`,
    }
  }

  override async verifyAccessToken(token: string) {
    if (!this.#known.tokens.has(token)) throw new InvalidTokenError('expired')
    return super.verifyAccessToken(token)
  }

  expire() {
    this.#known.tokens.clear()
  }
}

export interface TestMcpServer {
  url: string
  accounts: Accounts
  /** Forgets all sessions, as a restarted server does. */
  restart(): void
  stop(): void
}

/** Starts a tool server over HTTP that requires users to sign in. */
export async function startTestMcpServer(): Promise<TestMcpServer> {
  const app = createMcpExpressApp()
  const http = app.listen(0, '127.0.0.1') as HttpServer
  await once(http, 'listening')
  const origin = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
  const url = `${origin}/mcp`
  const accounts = new Accounts()
  let sessions = new Map<string, StreamableHTTPServerTransport>()
  app.use(mcpAuthRouter({ provider: accounts, issuerUrl: new URL(origin), resourceServerUrl: new URL(url) }))
  const resourceMetadataUrl = `${origin}/.well-known/oauth-protected-resource/mcp`
  app.use('/mcp', requireBearerAuth({ verifier: accounts, resourceMetadataUrl }))
  app.all('/mcp', async (request: IncomingMessage & { body: unknown }, response: ServerResponse) => {
    const id = request.headers['mcp-session-id'] as string | undefined
    let transport = id === undefined ? undefined : sessions.get(id)
    if (id !== undefined && !transport) return void response.writeHead(404).end()
    if (!transport) {
      const made = new StreamableHTTPServerTransport({
        sessionIdGenerator: randomUUID,
        onsessioninitialized: (session) => void sessions.set(session, made),
      })
      transport = made
      await createTestMcpServer().connect(transport as never)
    }
    await transport.handleRequest(request, response, request.body)
  })
  return {
    url,
    accounts,
    restart() {
      sessions = new Map()
    },
    stop() {
      http.close()
      http.closeAllConnections()
    },
  }
}
