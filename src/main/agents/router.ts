import { parseStringifiedArgs } from '../../shared/agents/parse-text-args.ts'
import type { AgentToolCall } from '../../shared/agents/tool-call.ts'
import { createErrorResult } from '../../shared/agents/tool-call.ts'
import type { RunningTurn } from './running-turn.ts'
import type { ToolRunResult } from './server/mcp-host.ts'

export interface RoutedCall extends AgentToolCall {
  /** The file that the call works on. Null if none is open. */
  fileKey: string | null
  /** The chat turn that makes the call. Null for agents outside chats. */
  turn: RunningTurn | null
  /** Aborts when the agent no longer waits for the result. Nothing may be changed for the call after that. */
  signal: AbortSignal
}

/** Handles some of the agents' tool calls. Returns null for all others, which go on to the next handler. */
export type ToolCallHandler = (call: RoutedCall) => Promise<ToolRunResult | null> | ToolRunResult | null

/**
 * The order in which handlers receive a call. `owner` asks for the user's permission before any of the later handlers
 * runs something that needs it.
 */
const ORDER = ['skills', 'owner', 'reach', 'connectors', 'manager', 'files', 'page'] as const
export type HandlerName = (typeof ORDER)[number]

/** Passes each tool call of an agent to the handler that runs it. */
export class ToolCallRouter {
  readonly #turns: ReadonlyMap<string, RunningTurn>
  readonly #handlers = new Map<HandlerName, ToolCallHandler>()

  constructor(turns: ReadonlyMap<string, RunningTurn>) {
    this.#turns = turns
  }

  /** Adds a handler. The position of its name in `ORDER` decides when it receives a call. */
  addHandler(name: HandlerName, handler: ToolCallHandler): void {
    this.#handlers.set(name, handler)
  }

  async run(fileKey: string | null, call: AgentToolCall, signal: AbortSignal): Promise<ToolRunResult> {
    const turn = call.turnId === null ? null : (this.#turns.get(call.turnId) ?? null)
    if (call.turnId !== null && !turn)
      return createErrorResult("This chat's answer is over: nothing runs between messages.")
    const args = parseStringifiedArgs(call.name, call.args)
    const ended = turn ? AbortSignal.any([signal, turn.signal]) : signal
    const routed = { ...call, args, fileKey, turn, signal: ended }
    for (const name of ORDER) {
      const answer = await this.#handlers.get(name)?.(routed)
      if (answer) return answer
    }
    return createErrorResult(`Unknown tool ${call.name}`)
  }
}
