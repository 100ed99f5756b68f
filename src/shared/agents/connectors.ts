/** Outside servers whose tools chats may use. */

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
  /** "sign-in": it wants one; "unknown": nobody has asked it since the start. */
  state: 'connected' | 'sign-in' | 'error' | 'unknown'
  error?: string
}
