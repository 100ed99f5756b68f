import { type AskOptions, MCP_CLIENT_PROTOCOL, type McpClient, SessionLost } from './client.ts'

const GREETING = {
  protocolVersion: MCP_CLIENT_PROTOCOL,
  capabilities: {},
  clientInfo: { name: 'quorix-connectors', title: 'Mirelo', version: '1' },
}

/** Many servers refuse whatever overtakes the notice that ends the greeting; some never answer it. */
const HEARD_MS = 3000

/** A server that is greeted once for all who ask, and again when it has forgotten us. */
export class Connection {
  readonly #client: McpClient
  #greeted: Promise<void> | null = null

  constructor(client: McpClient) {
    this.#client = client
  }

  async request(method: string, params?: object, options?: AskOptions): Promise<unknown> {
    const greeted = this.#greet()
    await greeted
    try {
      return await this.#client.request(method, params, options)
    } catch (error) {
      if (!(error instanceof SessionLost)) throw error
      // of several that notice it one greets it
      if (this.#greeted === greeted) this.#greeted = null
      await this.#greet()
      return this.#client.request(method, params, options)
    }
  }

  #greet(): Promise<void> {
    this.#greeted ??= this.#client.request('initialize', GREETING).then(
      async () => {
        const heard = this.#client.notify('notifications/initialized')
        await Promise.race([heard, new Promise((late) => setTimeout(late, HEARD_MS).unref())])
      },
      (error) => {
        this.#greeted = null
        this.#client.close()
        throw error
      },
    )
    return this.#greeted
  }

  close(): void {
    this.#client.close()
  }
}

/** What a server is asked before anybody knows whether it wants a sign-in. */
export const greeting = { jsonrpc: '2.0', id: 1, method: 'initialize', params: GREETING }
