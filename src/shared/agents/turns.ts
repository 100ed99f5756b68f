import type { TurnAttachment } from './attachments.ts'

/** A page's request for an agent's response in a chat. */
export interface AgentTurnRequest {
  /** Consists of 1 to 80 letters, digits, "-" and "_". */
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
  /** The skill that the user ran with this message. */
  skill?: { name: string; instructions: string }
  /** The agent's own id of the earlier conversation that it should continue. */
  resume?: string
  role?: 'manager' | 'worker'
  /** Instructions to repeat before every request, for agents that don't remember the conversation. */
  instructions?: string
  managerTools?: readonly ToolDescription[]
  /** The team member who should respond. */
  member?: object
  connectors: string[]
}

/** A tool that isn't built in, as described by a page or another program. */
export interface ToolDescription {
  name: string
  title?: string
  description: string
  inputSchema: object
  /**
   * Whether the tool neither changes anything nor creates files. Agent programs may then run it without asking the
   * user.
   */
  onlyReads?: true
  /** Whether the tool may take up to half an hour, because it waits for the user or works for long. */
  takesLong?: true
}

export interface TokenUsage {
  input: number
  output: number
}

/** How much of one of a plan's limits is used. */
export interface UsageWindow {
  label: string
  /** Used share in percent, from 0 to 100. */
  usedPct: number
  /** When the limit starts again, in ms since 1970. */
  resetsAt?: number
  resetText?: string
  group?: string
}

export type AgentEvent =
  /** A status text, shown until the response's first words arrive. `model` is the model that a server uses. */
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
  /** The last event of a response. It is sent exactly once. */
  | { type: 'done'; stopped?: boolean }

export interface TurnEvent {
  turnId: string
  event: AgentEvent
}
