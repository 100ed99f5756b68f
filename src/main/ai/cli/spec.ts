import type { TurnAttachment } from '../../../shared/agents/files.ts'
import type { AuthState, Install } from '../../../shared/agents/providers.ts'
import type { AgentEvent, AgentTurnRequest, TokenUsage, UsageWindow } from '../../../shared/agents/turns.ts'

/** How an agent's program is asked and understood. Whoever runs it finds and starts it; nothing here does. */
export interface CliSpec {
  id: string
  label: string
  /** Names of its program, the first one found counts. */
  bins: readonly string[]
  /** It starts the servers of the person's own settings along, in chats too: those that this app of `outside-apps/` keeps. */
  ownServersOf?: string
  /** An English key. */
  note?: string
  /** The first is what it takes by itself. */
  models: readonly string[]
  modelsFromStatus?(result: RunResult): { models: string[]; labels: Record<string, string> } | null
  efforts?: readonly string[]
  plan(turn: CliTurn): CliPlan
  /** Never fails, whatever the line holds. */
  parse(line: Line, state: ParseState): AgentEvent[]
  /** Where it saves the pictures of a conversation. */
  imageDirs?(session: string, home: string): string[]
  oneShot?(input: OneShotInput): OneShotPlan
  usage?: { args: readonly string[]; parse(result: RunResult): UsageWindow[] | null }
  auth: {
    status?: {
      args: readonly string[]
      parse(result: RunResult, env: AuthEnv): AuthState | Promise<AuthState>
    }
    fromFiles?(env: AuthEnv): AuthState | Promise<AuthState>
    /** `background`: the person signs in in the browser; `terminal`: they are shown `note`, an English key. */
    login: { kind: 'background' | 'terminal'; args: readonly string[]; note?: string }
    logout: { kind: 'command' | 'terminal'; args: readonly string[]; note?: string }
  }
  install: Install
}

export type Line = Readonly<Record<string, unknown>>

/** What a program said and how it ended. */
export interface RunResult {
  code: number
  stdout: string
  stderr: string
}

/** Files in which programs keep who is signed in. */
export interface AuthEnv {
  home: string
  list?(folder: string): Promise<string[]>
  readFile(path: string): Promise<string | null>
}

/** A request whose files were looked at. */
export type CliRequest = Omit<AgentTurnRequest, 'attachments'> & { attachments: TurnAttachment[] }

export interface CliTurn {
  request: CliRequest
  mcp: { url: string; token: string }
  cwd: string
  /** For a new conversation. */
  sessionId: string
  mcpConfigPath: string
  home: string
  /** Names of servers that the program starts besides ours. Their tools aren't a chat's. */
  otherServers?: readonly string[]
  /** Only when the chat has files. */
  attachmentsDir?: string
}

export interface CliPlan {
  args: string[]
  stdin?: string
  /** Their texts by name; a name that isn't absolute lies in the working folder. */
  files?: Record<string, string>
  env?: Record<string, string>
  /** Those of the files that go when the program has ended. */
  passing?: string[]
}

/** What is known of a turn's earlier lines. */
export interface ParseState {
  /** Names of calls by their ids; an empty one isn't shown. */
  tools: Map<string, string>
  /** The text of this message has come in pieces already. */
  streamed: boolean
  textStep?: string
  /** That was told already. */
  failure?: string
}

export interface OneShotInput {
  system: string
  prompt: string
  schema?: object
  model?: string
  effort?: string
  /** `data` is a PNG as base64; it lies in the working folder under `path`. */
  images?: { name: string; data: string; path: string }[]
  cwd: string
  home: string
}

export interface OneShotPlan extends CliPlan {
  line(line: Line): OneShotStep
}

export interface OneShotStep {
  delta?: string
  result?: string
  json?: unknown
  error?: string
  model?: string
  usage?: TokenUsage
}
