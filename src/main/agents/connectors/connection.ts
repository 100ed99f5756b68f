import { MCP_CLIENT_PROTOCOL, type McpClient, type RequestOptions, SessionLost } from './mcp-client.ts'

const INITIALIZE_PARAMS = {
  protocolVersion: MCP_CLIENT_PROTOCOL,
  capabilities: {},
  clientInfo: { name: 'quorix-connectors', title: 'Mirelo', version: '1' },
}

/**
 * How long to wait for the server to confirm the last message of the handshake, in ms. Many servers refuse requests
 * that arrive before this message, but some never confirm it.
 */
const INITIALIZED_TIMEOUT_MS = 3000

/**
 * A connection to a connector's server. All requests share one handshake, which is repeated if the server has lost the
 * session.
 */
export class McpConnection {
  readonly #client: McpClient
  #handshake: Promise<void> | null = null

  constructor(client: McpClient) {
    this.#client = client
  }

  async request(method: string, params?: object, options?: RequestOptions): Promise<unknown> {
    const greeted = this.#shakeHands()
    await greeted
    try {
      return await this.#client.request(method, params, options)
    } catch (error) {
      if (!(error instanceof SessionLost)) throw error
      // if several requests fail at once, only the first starts a new handshake
      if (this.#handshake === greeted) this.#handshake = null
      await this.#shakeHands()
      return this.#client.request(method, params, options)
    }
  }

  #shakeHands(): Promise<void> {
    this.#handshake ??= this.#client.request('initialize', INITIALIZE_PARAMS).then(
      async () => {
        const heard = this.#client.notify('notifications/initialized')
        await Promise.race([heard, new Promise((late) => setTimeout(late, INITIALIZED_TIMEOUT_MS).unref())])
      },
      (error) => {
        this.#handshake = null
        this.#client.close()
        throw error
      },
    )
    return this.#handshake
  }

  close(): void {
    this.#client.close()
  }
}

/** The first message of the handshake. Sent alone, it shows whether the server requires signing in. */
export const initializeMessage = { jsonrpc: '2.0', id: 1, method: 'initialize', params: INITIALIZE_PARAMS }
