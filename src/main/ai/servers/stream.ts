import type { TokenUsage } from '../../../shared/agents/turns.ts'
import { AiError, classifyProviderError } from '../../../shared/ai/errors.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { BoundedLineSplitter } from '../../bounded-line-splitter.ts'

type Chunk = Record<string, unknown>

const textOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '')
const numberOr = (value: unknown, before: number): number =>
  Number.isFinite(value) ? (value as number) : before

/** Reads a response's body. If the connection breaks off, the error has a message that users can understand. */
async function* readBytes(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  try {
    yield* body as unknown as AsyncIterable<Uint8Array>
  } catch {
    throw new AiError('network', t('The connection broke off in the middle of the answer.'))
  }
}

/** Parses the JSON objects in the "data:" lines of an event stream, as they arrive. */
async function* readChunks(body: ReadableStream<Uint8Array>): AsyncGenerator<Chunk> {
  const decoder = new TextDecoder()
  const lines = new BoundedLineSplitter()
  for await (const bytes of readBytes(body)) {
    for (const line of lines.push(decoder.decode(bytes, { stream: true }))) {
      if (!line.trim().startsWith('data:')) continue
      try {
        const chunk: unknown = JSON.parse(line.trim().slice('data:'.length))
        if (isObject(chunk)) yield chunk
      } catch {
        // ignore "[DONE]" at the end of the stream, and unreadable lines
      }
    }
  }
}

const firstChoiceOf = ({ choices }: Chunk): Chunk | null =>
  Array.isArray(choices) && isObject(choices[0]) ? choices[0] : null

function errorIn({ error }: Chunk): AiError | null {
  if (!error) return null
  return classifyProviderError(
    textOrEmpty(error) || textOrEmpty(isObject(error) && error.message) || 'The server failed.',
  )
}

function updateUsage({ usage }: Chunk, totals: TokenUsage): void {
  if (!isObject(usage)) return
  totals.input = numberOr(usage.prompt_tokens, totals.input)
  totals.output = numberOr(usage.completion_tokens, totals.output)
}

export interface ServerToolCall {
  id: string
  name: string
  /** JSON text as the model has written it. */
  arguments: string
}

export interface StreamedReply {
  text: string
  toolCalls: ServerToolCall[]
  finish?: string
  usage: TokenUsage
}

interface PartialToolCall extends ServerToolCall {
  index: number
  /** Whether the server has sent the id. Otherwise it was generated here. */
  named: boolean
}

/** Reads a model's response in a chat: its text as it arrives, and the tool calls that it requests. */
export async function readChatResponse(
  body: ReadableStream<Uint8Array>,
  onText: (delta: string) => void,
): Promise<StreamedReply> {
  const reply: StreamedReply = { text: '', toolCalls: [], usage: { input: 0, output: 0 } }
  const calls: PartialToolCall[] = []
  for await (const chunk of readChunks(body)) {
    const failure = errorIn(chunk)
    if (failure) throw failure
    updateUsage(chunk, reply.usage)
    const choice = firstChoiceOf(chunk)
    if (!choice) continue
    const delta = isObject(choice.delta) ? choice.delta : {}
    if (textOrEmpty(delta.content)) {
      reply.text += delta.content
      onText(textOrEmpty(delta.content))
    }
    if (Array.isArray(delta.tool_calls))
      for (const piece of delta.tool_calls) if (isObject(piece)) mergeToolCallDelta(piece, calls)
    reply.finish = textOrEmpty(choice.finish_reason) || reply.finish
  }
  if (reply.finish === 'length')
    throw new AiError(
      'too-large',
      t('The answer was cut off: the model’s context is too small for this chat.'),
    )
  // a response without any of these doesn't come from a model, but for example from the log-in page of a public Wi-Fi
  // network
  if (!reply.finish && !reply.text && calls.length === 0)
    throw new AiError('network', t('The server’s answer couldn’t be read.'))
  reply.toolCalls = calls
    .sort((a, b) => a.index - b.index)
    .map(({ id, name, arguments: args }) => ({ id, name, arguments: args }))
  return reply
}

/**
 * Adds a piece of a tool call. Some servers give all calls of a response the same index, so a different id also starts
 * a new call.
 */
function mergeToolCallDelta(delta: Chunk, calls: PartialToolCall[]): void {
  const id = textOrEmpty(delta.id)
  const index = Number.isInteger(delta.index) ? (delta.index as number) : calls.length
  let call = calls.findLast((one) => one.index === index)
  if (!call || (id && call.named && call.id !== id)) {
    const own = id || `call_${call ? calls.length : index}`
    call = { id: own, name: '', arguments: '', index, named: id !== '' }
    calls.push(call)
  } else if (id) Object.assign(call, { id, named: true })
  const { name, arguments: args } = isObject(delta.function) ? delta.function : {}
  call.name += textOrEmpty(name)
  // some servers send the arguments as an object
  call.arguments += isObject(args) ? JSON.stringify(args) : textOrEmpty(args)
}

/** Reads a model's response to a single question. */
export async function readSingleResponse(
  body: ReadableStream<Uint8Array>,
  onDelta: (delta: string) => void,
): Promise<{ text: string; usage: TokenUsage; model?: string }> {
  const usage: TokenUsage = { input: 0, output: 0 }
  let [words, refusal, model] = ['', '', '']
  for await (const chunk of readChunks(body)) {
    const failure = errorIn(chunk)
    if (failure) throw failure
    model = textOrEmpty(chunk.model) || model
    updateUsage(chunk, usage)
    const delta = firstChoiceOf(chunk)?.delta
    if (!isObject(delta)) continue
    refusal += textOrEmpty(delta.refusal)
    if (!textOrEmpty(delta.content)) continue
    words += delta.content
    onDelta(textOrEmpty(delta.content))
  }
  if (refusal && !words) throw new AiError('refused', refusal)
  return { text: words, usage, ...(model && { model }) }
}
