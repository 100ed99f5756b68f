import { shortJson } from '../json.ts'

/** A tool's call on its way from an agent to whatever runs it, and the answer that goes back. */

export interface AgentToolCall {
  /** The answer of a chat that is being given; null for somebody's own agent. */
  turnId: string | null
  /** The agent's name as people read it. */
  client: string
  /** Of the agents' server. */
  session?: string
  name: string
  args: Record<string, unknown>
}

/** As main sends it to the page of the file. */
export interface PageToolCall extends AgentToolCall {
  reqId: number
  /** When main sent it, in ms. */
  at?: number
}

export type ToolItem =
  | { type: 'text'; text: string }
  /** `data` is base64. */
  | { type: 'image'; data: string; mimeType: string }

/** A file that a tool made for its owner. Bytes, as base64 text of the largest wouldn't pass between processes. */
export interface ToolFile {
  name: string
  data: Uint8Array
  mimeType?: string
}

export interface ToolResult {
  content: ToolItem[]
  isError?: boolean
  /** Ids of the changed layers, for the page alone. */
  touched?: readonly string[]
  files?: readonly ToolFile[]
}

export interface PageToolResult extends ToolResult {
  reqId: number
}

export function textResult(value: unknown, isError = false): ToolResult {
  const text = typeof value === 'string' ? value : shortJson(value)
  return { content: [{ type: 'text', text }], ...(isError ? { isError } : {}) }
}

export const errorResult = (error: unknown): ToolResult =>
  textResult(error instanceof Error ? error.message : String(error), true)

/** What an answer says in words. */
export const resultText = ({ content }: ToolResult): string =>
  content.flatMap((item) => (item.type === 'text' ? [item.text] : [])).join('\n')

const LONG_MS = 30 * 60_000
const TOOL_MS = 120_000

/** How long a page may take for a tool, in ms. */
export const toolTimeLimit = (tool: { takesLong?: true } | undefined): number =>
  tool?.takesLong ? LONG_MS : TOOL_MS
