import { prettyPrintJson } from '../json.ts'

/** Types of an agent's tool call and its result, on their way between the agent and the process that runs the tool. */

export interface AgentToolCall {
  /** Id of the chat response that makes the call. Null for agents outside the application's chats. */
  turnId: string | null
  /** Name of the agent, as users see it. */
  client: string
  /** Id of the agent's session with the MCP server. */
  session?: string
  name: string
  args: Record<string, unknown>
}

/** A tool call as the main process sends it to the editor page of the file. */
export interface PageToolCall extends AgentToolCall {
  reqId: number
  /** When the main process sent the call, in ms since 1970. */
  at?: number
}

export type ToolItem =
  | { type: 'text'; text: string }
  /** An image, with `data` encoded as base64. */
  | { type: 'image'; data: string; mimeType: string }

/**
 * A file that a tool created for the user. It contains bytes, because base64 of the largest files would be too long to
 * send between processes.
 */
export interface ToolFile {
  name: string
  data: Uint8Array
  mimeType?: string
}

export interface ToolResult {
  content: ToolItem[]
  isError?: boolean
  /** Ids of the layers that the call changed. Only the editor page uses them. */
  touched?: readonly string[]
  files?: readonly ToolFile[]
}

export interface PageToolResult extends ToolResult {
  reqId: number
}

export function createTextResult(value: unknown, isError = false): ToolResult {
  const text = typeof value === 'string' ? value : prettyPrintJson(value)
  return { content: [{ type: 'text', text }], ...(isError ? { isError } : {}) }
}

export const createErrorResult = (error: unknown): ToolResult =>
  createTextResult(error instanceof Error ? error.message : String(error), true)

/** Returns the text of a tool's result, without images. */
export const textOfResult = ({ content }: ToolResult): string =>
  content.flatMap((item) => (item.type === 'text' ? [item.text] : [])).join('\n')

const LONG_MS = 30 * 60_000
const TOOL_MS = 120_000

/** Returns how long a page may take to run a tool, in ms. */
export const toolTimeLimitMs = (tool: { takesLong?: true } | undefined): number =>
  tool?.takesLong ? LONG_MS : TOOL_MS
