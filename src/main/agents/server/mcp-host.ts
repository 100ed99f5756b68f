import type { McpConnection } from '../../../shared/agents/calls.ts'
import type { AgentToolCall, ToolResult } from '../../../shared/agents/tool-call.ts'
import type { AgentTool } from '../../../shared/agents/tools/index.ts'
import type { ToolDescription } from '../../../shared/agents/turns.ts'
import type { Session } from './sessions.ts'

/**
 * The result of a tool call. `opened` is the key of a file that the tool has opened. The agent's next calls then work
 * on this file.
 */
export type ToolRunResult = ToolResult & { opened?: string }

/** What the agents' server needs from the rest of the application. */
export interface McpHost {
  readonly version: string
  readonly tools: readonly AgentTool[]
  /** Returns the key of the file that the user is looking at, or null. */
  activeFileKey(): string | null
  isOpen(fileKey: string): boolean
  /** Runs a tool call. `signal` aborts when the agent no longer waits for the result. */
  runTool(fileKey: string | null, call: AgentToolCall, signal: AbortSignal): Promise<ToolRunResult>
  /** Whether only a manager's chat may call this tool. */
  isManagerTool(name: string): boolean
  /** Whether chats may call this tool even if it isn't offered at the moment. They then get an error that says why. */
  isGated?(name: string): boolean
  /** Returns tools that only this session has, such as those of its chat's connectors. */
  extraTools(session: Session): Promise<ToolDescription[]>
  report(fileKey: string, tool: string): void
  onConnections(list: McpConnection[]): void
}
