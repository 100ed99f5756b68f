import type { TurnAttachment } from '../../../shared/agents/attachments.ts'
import type { AuthState, Install } from '../../../shared/agents/providers.ts'
import type { AgentEvent, AgentTurnRequest, TokenUsage, UsageWindow } from '../../../shared/agents/turns.ts'

/**
 * Describes an agent's command-line program: how to call it and how to read its output. Other code finds and starts the
 * program.
 */
export interface CliSpec {
  id: string
  label: string
  /** Names that the executable file can have. The first one found is used. */
  bins: readonly string[]
  /**
   * Set if the program starts not only our server in chats, but also those from the user's own settings. The value is
   * the id of the program in `outside-apps/` that has these settings.
   */
  ownServersOf?: string
  /** A key for translation. */
  note?: string
  /** Names of models. The first one is the program's default. */
  models: readonly string[]
  modelsFromStatus?(result: RunResult): { models: string[]; labels: Record<string, string> } | null
  efforts?: readonly string[]
  plan(turn: CliTurn): CliPlan
  /** Converts a line of output to events. Must not throw, whatever the line contains. */
  parse(line: Line, state: ParseState): AgentEvent[]
  /** Returns the folders in which the program saves the images of a conversation. */
  imageDirs?(session: string, home: string): string[]
  oneShot?(input: OneShotInput): OneShotPlan
  usage?: { args: readonly string[]; parse(result: RunResult): UsageWindow[] | null }
  auth: {
    status?: {
      args: readonly string[]
      parse(result: RunResult, env: AuthEnv): AuthState | Promise<AuthState>
    }
    fromFiles?(env: AuthEnv): AuthState | Promise<AuthState>
    /**
     * With `background`, the user signs in in the browser. With `terminal`, a terminal opens and shows `note`, which is
     * a key for translation.
     */
    login: { kind: 'background' | 'terminal'; args: readonly string[]; note?: string }
    logout: { kind: 'command' | 'terminal'; args: readonly string[]; note?: string }
  }
  install: Install
}

export type Line = Readonly<Record<string, unknown>>

/** The output and exit code of a program that has ended. */
export interface RunResult {
  code: number
  stdout: string
  stderr: string
}

/** Access to the files in which programs store who is signed in. */
export interface AuthEnv {
  home: string
  list?(folder: string): Promise<string[]>
  readFile(path: string): Promise<string | null>
}

/** A page's request after its attachments were checked. */
export type CliRequest = Omit<AgentTurnRequest, 'attachments'> & { attachments: TurnAttachment[] }

export interface CliTurn {
  request: CliRequest
  mcp: { url: string; token: string }
  cwd: string
  /** Id to use if the turn starts a new conversation. */
  sessionId: string
  mcpConfigPath: string
  home: string
  /** Names of servers that the program starts besides ours. A chat may not use their tools. */
  otherServers?: readonly string[]
  /** Folder with the chat's attachments, if it has any. */
  attachmentsDir?: string
}

export interface CliPlan {
  args: string[]
  stdin?: string
  /** Texts of files to write before the start, by path. Relative paths are relative to the working directory. */
  files?: Record<string, string>
  env?: Record<string, string>
  /** Paths of those `files` that are deleted after the program has ended. */
  passing?: string[]
}

/** What the parser remembers from earlier lines of a turn. */
export interface ParseState {
  /** Names of tool calls by their ids. A call with an empty name isn't shown. */
  tools: Map<string, string>
  /** Whether text of the current message has already arrived in pieces. */
  streamed: boolean
  textStep?: string
  /** The last error that was reported, to avoid reporting it twice. */
  failure?: string
}

export interface OneShotInput {
  system: string
  prompt: string
  schema?: object
  model?: string
  effort?: string
  /** Images for the question. `data` is a PNG file as base64; `path` is the same image in the working directory. */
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
