/*
 * Answers the JSON-RPC messages that arrive for an MCP session. `handleMessage` checks the
 * envelope, looks the method up in `METHODS` and runs it with a signal that aborts on either a
 * disconnect or a cancellation. While a request runs, `session.running` holds its controller under
 * the request id, which is where a later cancel message finds it. Handlers return a bare result or
 * throw, and `handleMessage` turns both into the response object.
 */
import { MCP_SERVER_NAME } from '../../../shared/agents/prompts.ts'
import { isObject } from '../../../shared/json.ts'
import { displayNameOfClient } from '../programs/client-names.ts'
import { createInstructions } from './instructions.ts'
import type { McpHost } from './mcp-host.ts'
import type { Session } from './sessions.ts'
import { callTool, findToolAccessError, listTools } from './tools.ts'

/** Supported versions of the Model Context Protocol, the newest first. */
const PROTOCOL_VERSIONS = ['2025-06-18', '2025-03-26', '2024-11-05']

/**
 * A failure that the client may read: `handleMessage` sends its code and message. Other errors are
 * logged, and the client gets only -32603 with a general text.
 */
class RpcError extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}

/**
 * A missing id becomes null, because `JSON.stringify` would leave out an undefined one. HTTP
 * refusals pass null, as they concern no particular message.
 */
export const createRpcError = (id: unknown, code: number, message: string) => ({
  jsonrpc: '2.0',
  id: id ?? null,
  error: { code, message },
})

/** Handles one message from a client and returns the response. Null for a notification, which needs none. */
export async function handleMessage(
  host: McpHost,
  session: Session,
  message: unknown,
  signal: AbortSignal,
): Promise<object | null> {
  // Anything but an object becomes `{}`, so it fails the check below and gets -32600 instead of
  // making the destructuring throw.
  const given = isObject(message) ? message : {}
  const { id, method } = given
  if (given.jsonrpc !== '2.0' || typeof method !== 'string')
    return createRpcError(id, -32600, 'Invalid request')
  // Decided by the presence of the key, not its value: a message with `id: null` still gets a
  // response.
  const isNotice = !('id' in given)
  const params = isObject(given.params) ? given.params : {}
  try {
    // The cancel message comes in a request of its own while the call is still running. Ids are
    // compared as Map keys, so 7 doesn't cancel "7". An id that has already finished isn't found,
    // and nothing happens.
    if (method === 'notifications/cancelled') session.running.get(params.requestId)?.abort()
    const run = METHODS.get(method)
    if (!run) return isNotice ? null : createRpcError(id, -32601, `Method not found: ${method}`)
    const result = await runCancellable(session, id, signal, (ended) => run(host, session, params, ended))
    return isNotice ? null : { jsonrpc: '2.0', id: id ?? null, result }
  } catch (error) {
    if (error instanceof RpcError) return createRpcError(id, error.code, error.message)
    console.error(`[agents] ${method}:`, error)
    return createRpcError(id, -32603, 'Internal error')
  }
}

/**
 * Runs a request, and aborts it if the client cancels it. Impatient clients cancel a request and send it again. If the
 * first one went on, its changes would be made twice.
 */
async function runCancellable<T>(
  { running }: Session,
  requestId: unknown,
  signal: AbortSignal,
  run: (signal: AbortSignal) => T,
): Promise<Awaited<T>> {
  const cancelled = new AbortController()
  running.set(requestId, cancelled)
  try {
    // The `await` matters: without it, `finally` would remove the entry as soon as an asynchronous
    // handler returned its promise, and a cancellation could no longer find the running call.
    return await run(AbortSignal.any([signal, cancelled.signal]))
  } finally {
    // A client may reuse an id while the first request is still running. The second then replaces
    // the first one's entry, and the first must not remove it when it ends.
    if (running.get(requestId) === cancelled) running.delete(requestId)
  }
}

type Params = Record<string, unknown>
type Method = (host: McpHost, session: Session, params: Params, signal: AbortSignal) => unknown

/**
 * Methods without an entry get -32601, or no response if they are notifications. Resources and
 * prompts return empty lists, so clients that ask for them anyway get a valid result.
 */
const METHODS: ReadonlyMap<string, Method> = new Map<string, Method>([
  ['initialize', handleInitialize],
  ['ping', () => ({})],
  ['tools/list', async (host, session) => ({ tools: await listTools(host, session) })],
  ['tools/call', handleToolCall],
  ['resources/list', () => ({ resources: [] })],
  ['prompts/list', () => ({ prompts: [] })],
])

function handleInitialize(host: McpHost, session: Session, { protocolVersion, clientInfo }: Params) {
  // In a chat, the name comes from its access rights, so what the client says about itself is
  // ignored.
  if (!session.chat) session.client = displayNameOfClient(isObject(clientInfo) ? clientInfo.name : undefined)
  // A supported version is repeated to the client, and any other value gets the newest:
  // '2025-03-26' returns itself, while '2023-01-01' returns '2025-06-18'.
  return {
    protocolVersion: PROTOCOL_VERSIONS.find((version) => version === protocolVersion) ?? PROTOCOL_VERSIONS[0],
    capabilities: { tools: { listChanged: false } },
    serverInfo: { name: MCP_SERVER_NAME, title: 'Mirelo', version: host.version || '0' },
    instructions: createInstructions(session.chat !== null),
  }
}

async function handleToolCall(host: McpHost, session: Session, params: Params, signal: AbortSignal) {
  const name = typeof params.name === 'string' ? params.name : ''
  // There are three outcomes: 'unknown' becomes a protocol error, another refusal is returned as
  // an ordinary tool result, and an empty value lets the call go on. The check comes before the
  // arguments are looked at, so a refused tool is reported as refused even if its arguments are
  // malformed.
  const refused = await findToolAccessError(host, session, name)
  if (refused === 'unknown') throw new RpcError(-32602, `Unknown tool: ${name}`)
  if (refused) return refused
  const args = params.arguments ?? {}
  if (!isObject(args)) throw new RpcError(-32602, 'arguments must be an object')
  const { content, isError } = await callTool(host, session, name, args, signal)
  // Passes on just these two fields, and `isError` only when it is true.
  return { content, ...(isError ? { isError } : {}) }
}
