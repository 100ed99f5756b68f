import type { AttachAnswer } from './files.ts'
import type { ConsentRequest } from './questions.ts'
import type { PageToolCall, ToolResult } from './tool-call.ts'

type Off = () => void

/** A client of the agents' server. */
export interface McpConnection {
  id: string
  client: string
  /** Whether a chat of ours started it. */
  chat: boolean
  fileKey: string | null
}
export interface McpState {
  running: boolean
  url: string | null
  connections: McpConnection[]
}

/** A program that can be told of the agents' server. */
export interface OutsideApp {
  id: string
  label: string
  installed: boolean
  configPath: string
  connected: boolean
}
export interface ConnectAnswer {
  ok: boolean
  path: string
  /** The file as it was before our first entry. */
  backup?: string
  error?: string
}

export interface AgentSettings {
  providerId: string | null
  /** Of each provider, the one that was chosen. */
  models: Record<string, string>
  custom: { id: string; label: string; baseUrl: string }[]
  manager?: object
  team?: object
}

/** What Home and editors ask about agents. A member exists once main answers it. */
export interface AgentSetupCalls {
  mcp(): Promise<McpState>
  onMcpState(listener: (state: McpState) => void): Off
  clients(): Promise<OutsideApp[]>
  /** What to paste by hand, and where. */
  clientConfig(client: string): Promise<{ path: string; text: string }>
  connect(client: string): Promise<ConnectAnswer>
  disconnect(client: string): Promise<ConnectAnswer>
  settings(): Promise<AgentSettings>
  setSettings(patch: Partial<Pick<AgentSettings, 'providerId' | 'models'>>): Promise<AgentSettings>
}

/** What an editor has besides. */
export interface AgentCalls extends AgentSetupCalls {
  /**
   * Calls that came before somebody listened come then. The signal ends when nobody waits for the answer any
   * more: nothing may be written for the call from then on.
   */
  onToolCall(run: (call: PageToolCall, signal: AbortSignal) => ToolResult | Promise<ToolResult>): Off
  onConsent(listener: (question: ConsentRequest) => void): Off
  answerConsent(reqId: number, allow: boolean, remember?: boolean, windowId?: string): void
  attach(chatId: string, files: { name: string; bytes: Uint8Array }[]): Promise<AttachAnswer>
  pickAttachments(chatId: string): Promise<AttachAnswer>
  attachClipboard(chatId: string): Promise<AttachAnswer>
  /** The address of a larger PNG; null for what is no picture of a chat. */
  attachmentPreview(path: string): Promise<string | null>
  /** The chat was deleted: its folder goes. */
  forgetChat(chatId: string): Promise<void>
}
