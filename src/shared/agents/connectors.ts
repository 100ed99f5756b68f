/** Connectors: external MCP servers whose tools agents may use in chats. */

export type ToolPolicy = 'allow' | 'ask' | 'off'

export type ConnectorTransport =
  { kind: 'http'; url: string } | { kind: 'stdio'; command: string; args: string[] }

export interface ConnectorView {
  id: string
  name: string
  transport:
    | { kind: 'http'; url: string; hasKey: boolean; signedIn?: true }
    | { kind: 'stdio'; command: string; args: string[] }
  enabled: boolean
  tools: { name: string; description?: string; policy: ToolPolicy }[]
  /**
   * "sign-in" means that the server requires a log-in, "unknown" that it hasn't been contacted since the application
   * started.
   */
  state: 'connected' | 'sign-in' | 'error' | 'unknown'
  error?: string
}
