import type { TurnAttachment } from './files.ts'

/** One answer of an agent in a chat, as the page asks for it. */
export interface AgentTurnRequest {
  /** 1 to 80 letters, digits, "-" and "_". */
  chatId: string
  providerId: string
  model?: string
  effort?: string
  prompt: string
  history: { role: 'user' | 'assistant'; text: string }[]
  context: {
    fileName: string
    pageName: string
    selection: { type: string; name: string; id: string; width: number; height: number; format?: string }[]
  }
  attachments: Omit<TurnAttachment, 'mime'>[]
  skills: { name: string; description: string }[]
  /** That the person ran. */
  skill?: { name: string; instructions: string }
  /** The agent's own name of the conversation to go on with. */
  resume?: string
  role?: 'manager' | 'worker'
  /** Stand unchanged before the conversation, for agents that remember nothing. */
  instructions?: string
  managerTools?: readonly GivenTool[]
  /** Of the owner's team. */
  member?: object
  connectors: string[]
}

/** A tool that isn't in the list of tools, as a page or another program describes it. */
export interface GivenTool {
  name: string
  title?: string
  description: string
  inputSchema: object
  /** It changes nothing anywhere and leaves no file: programs run it without asking their owner. */
  onlyReads?: true
  /** It waits for the owner or works for long, and may take half an hour. */
  takesLong?: true
}

export interface TokenUsage {
  input: number
  output: number
}

/** How much of a plan's allowance is used. */
export interface UsageWindow {
  label: string
  /** 0 to 100. */
  usedPct: number
  /** In ms. */
  resetsAt?: number
  resetText?: string
  group?: string
}

export type AgentEvent =
  /** Shown until the answer's first word. `model`: the one of a server that answers. */
  | { type: 'status'; text: string; model?: string }
  | { type: 'text'; delta: string }
  | {
      type: 'tool'
      id: string
      name: string
      args?: unknown
      state: 'running' | 'done' | 'error'
      summary?: string
    }
  | { type: 'session'; resume: string; model?: string }
  | { type: 'limits'; windows: UsageWindow[] }
  | { type: 'usage'; usage: TokenUsage }
  | { type: 'error'; message: string }
  /** The last one, once. */
  | { type: 'done'; stopped?: boolean }

export interface TurnEvent {
  turnId: string
  event: AgentEvent
}
