import type { McpConnection } from '../../../shared/agents/calls.ts'
import type { AgentToolCall, ToolResult } from '../../../shared/agents/tool-call.ts'
import type { AgentTool } from '../../../shared/agents/tools/index.ts'
import type { GivenTool } from '../../../shared/agents/turns.ts'
import type { Session } from './sessions.ts'

/** A tool that opened a file says so: the client's next calls are about that one. */
export type RunResult = ToolResult & { opened?: string }

/** What the server needs of the rest of the application. */
export interface McpHost {
  readonly version: string
  readonly tools: readonly AgentTool[]
  /** The file in front, when there is one. */
  activeFileKey(): string | null
  isOpen(fileKey: string): boolean
  /** The signal ends when nobody waits for the answer any more. */
  runTool(fileKey: string | null, call: AgentToolCall, signal: AbortSignal): Promise<RunResult>
  /** Whether only a manager's chat may call it. */
  isManagers(name: string): boolean
  /** Whether a chat's call gets there though the tool isn't offered now: it is told why it can't have it. */
  isGated?(name: string): boolean
  /** What a session has beyond the list of tools, such as its chat's connectors. */
  extraTools(session: Session): Promise<GivenTool[]>
  report(fileKey: string, tool: string): void
  onConnections(list: McpConnection[]): void
}
