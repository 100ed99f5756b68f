import { SYSTEM_PROMPT } from '../../../shared/agents/prompts.ts'
import { createErrorResult, type ToolResult, textOfResult } from '../../../shared/agents/tool-call.ts'
import type { AgentEvent, TokenUsage, ToolDescription } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { firstLine } from '../cli/parsing.ts'
import type { CliRequest } from '../cli/spec.ts'
import { promptWithContext } from '../prompts.ts'
import { trimBase } from './models.ts'
import {
  authorizationHeader,
  describeFailedResponse,
  extractErrorMessage,
  requestServer,
  type SendRequest,
  withoutKey,
} from './request.ts'
import { readChatResponse, type ServerToolCall } from './stream.ts'

const MAX_ROUNDS = 24
const MOST_HISTORY = 20
const MOST_RESULT = 60_000
const MOST_SUMMARY = 140

export interface ServerTurn {
  baseUrl: string
  apiKey?: string
  model: string
  request: CliRequest
  /**
   * All tools that the model may use. Their order and text must not change during the turn, so that the server can
   * reuse the part of the prompt that it has already processed.
   */
  tools: readonly ToolDescription[]
  runTool(name: string, args: Record<string, unknown>): Promise<ToolResult>
  emit(event: AgentEvent): void
  signal: AbortSignal
  maxRounds?: number
  ask?: SendRequest
}

/**
 * Runs a chat turn with a model on a server. The model can call tools until it responds without a call. Throws if the
 * server fails.
 */
export async function runServerTurn(turn: ServerTurn): Promise<void> {
  const { apiKey, model, request, emit, signal, maxRounds = MAX_ROUNDS, ask = requestServer } = turn
  const messages: object[] = [
    { role: 'system', content: [SYSTEM_PROMPT, request.instructions].filter(Boolean).join('\n\n') },
    ...request.history.slice(-MOST_HISTORY).map(({ role, text }) => ({ role, content: text })),
    {
      role: 'user',
      content: promptWithContext(
        request,
        "You can't open files here: ask the user about them if you need to.",
      ),
    },
  ]
  const tools = turn.tools.map(({ name, description, inputSchema }) => ({
    type: 'function',
    function: { name, description, parameters: inputSchema },
  }))
  const usage: TokenUsage = { input: 0, output: 0 }
  try {
    for (let round = 0; round <= maxRounds; round++) {
      const response = await ask(`${trimBase(turn.baseUrl)}/chat/completions`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...authorizationHeader(apiKey) },
        // in the last round the model gets no tools, so that it has to respond
        body: JSON.stringify({
          model,
          messages,
          ...(round < maxRounds && tools.length > 0 && { tools }),
          stream: true,
          stream_options: { include_usage: true },
        }),
        signal,
      })
      if (!response.ok || !response.body)
        throw new Error(await describeFailedResponse(response, apiKey, extractErrorMessage))
      const reply = await readChatResponse(response.body, (delta) => emit({ type: 'text', delta }))
      usage.input += reply.usage.input
      usage.output += reply.usage.output
      if (reply.toolCalls.length === 0) return
      messages.push({
        role: 'assistant',
        content: reply.text || null,
        tool_calls: reply.toolCalls.map(({ id, name, arguments: args }) => ({
          id,
          type: 'function',
          function: { name, arguments: args || '{}' },
        })),
      })
      for (const call of reply.toolCalls) {
        signal.throwIfAborted()
        messages.push({ role: 'tool', tool_call_id: call.id, content: await runToolCall(turn, call, round) })
      }
    }
    emit({ type: 'error', message: t('The model kept calling tools without answering; stopped.') })
  } catch (error) {
    throw new Error(withoutKey((error as Error).message, apiKey))
  } finally {
    if (usage.input + usage.output > 0) emit({ type: 'usage', usage })
  }
}

async function runToolCall(
  { emit, runTool }: ServerTurn,
  call: ServerToolCall,
  round: number,
): Promise<string> {
  const { name } = call
  // some servers use the same call ids again in each response: without the round, the page would take this call for the
  // earlier one
  const id = round > 0 ? `${call.id}.${round}` : call.id
  const args = parseArguments(call)
  emit({ type: 'tool', id, name, args: args ?? {}, state: 'running' })
  const result = args
    ? await runTool(name, args).catch(createErrorResult)
    : createErrorResult(`The arguments of ${name} aren't a JSON object. Nothing was done: call it again.`)
  const text = textOfResult(result)
  const summary = firstLine(text)?.slice(0, MOST_SUMMARY)
  emit({ type: 'tool', id, name, state: result.isError ? 'error' : 'done', ...(summary && { summary }) })
  return text.slice(0, MOST_RESULT)
}

/** Parses the arguments of a tool call. Null if they aren't a JSON object. */
function parseArguments(call: ServerToolCall): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(call.arguments.trim() || '{}')
    return isObject(value) ? value : null
  } catch {
    return null
  }
}
