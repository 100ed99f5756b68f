import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import {
  cancelledError,
  cancelNotification,
  createNotification,
  createRequest,
  getResultOrThrow,
  MAX_RESPONSE_BYTES,
  MCP_CLIENT_PROTOCOL,
  type McpClient,
  RESPONSE_TIMEOUT_MS,
  type RequestOptions,
  SessionLost,
  SignInNeeded,
  timeoutError,
  tooLargeError,
} from './mcp-client.ts'

/** Provides the access token for a server that the user has signed in to, and renews it when it has expired. */
export interface TokenSource {
  token(): Promise<string | null>
  /** Returns a new token after the server has refused the given one. */
  refresh(refused: string): Promise<string | null>
}

export interface HttpServer {
  name: string
  url: string
  key?: string | null
  auth?: TokenSource
  fetch?: typeof fetch
}

const MOST_REDIRECTS = 5

/** Connects to a server by its URL. Each message is a POST request; the response is JSON or an event stream. */
export class HttpMcpClient implements McpClient {
  readonly #server: HttpServer
  #seq = 0
  #session: string | null = null
  #protocol: string | null = null
  #lastToken: string | null = null

  constructor(server: HttpServer) {
    this.#server = server
  }

  async request(
    method: string,
    params?: object,
    { timeoutMs = RESPONSE_TIMEOUT_MS, signal }: RequestOptions = {},
  ): Promise<unknown> {
    if (signal?.aborted) throw cancelledError()
    const id = ++this.#seq
    const late = AbortSignal.timeout(timeoutMs)
    const ended = new AbortController()
    const signals = [late, ended.signal, ...(signal ? [signal] : [])]
    const isStart = method === 'initialize'
    if (isStart) this.#session = this.#protocol = null
    try {
      const response = await this.#send(createRequest(id, method, params), AbortSignal.any(signals), isStart)
      const result = getResultOrThrow(await readResponse(response, id))
      if (isStart) {
        const { protocolVersion } = isObject(result) ? result : {}
        this.#protocol = typeof protocolVersion === 'string' ? protocolVersion : MCP_CLIENT_PROTOCOL
      }
      return result
    } catch (error) {
      const givenUp = late.aborted ? timeoutError(timeoutMs) : signal?.aborted ? cancelledError() : null
      if (givenUp && !isStart) void this.notify(...cancelNotification(id, givenUp))
      throw givenUp ?? error
    } finally {
      // close the stream, because some servers keep it open after their response
      ended.abort()
    }
  }

  async #send(message: object, signal: AbortSignal, isStart: boolean): Promise<Response> {
    const { auth, key } = this.#server
    const token = (await auth?.token()) ?? null
    const session = this.#session
    let response = await this.#post(message, token, signal)
    if (response.status === 401 && auth && token) {
      const renewed = await auth.refresh(token)
      if (renewed) response = await this.#post(message, renewed, signal)
    }
    this.#session = response.headers.get('mcp-session-id') ?? this.#session
    const { status, statusText, ok } = response
    if (ok) return response
    void response.body?.cancel().catch(() => {})
    const challenge = response.headers.get('www-authenticate') ?? ''
    if (status === 401 && !key && /^\s*bearer\b/i.test(challenge)) throw new SignInNeeded(challenge)
    if (status === 401 || status === 403)
      throw new Error(t('{status}: the server wants a key (or this one isn’t valid)', { status }))
    const reason = `${status} ${statusText}`.trim()
    // the server has forgotten the session, for example in a restart: it hasn't run the request, so the caller can
    // repeat it
    if (session && !isStart && (status === 404 || status === 400)) throw new SessionLost(reason)
    throw new Error(reason)
  }

  #headers(token: string | null): Record<string, string> {
    const bearer = token ?? this.#server.key
    return {
      'Content-Type': 'application/json',
      Accept: 'application/json, text/event-stream',
      ...(bearer && { Authorization: `Bearer ${bearer}` }),
      ...(this.#session && { 'Mcp-Session-Id': this.#session }),
      ...(this.#protocol && { 'MCP-Protocol-Version': this.#protocol }),
    }
  }

  /**
   * Sends a message. Follows redirects only within the server's origin, because messages and keys are meant for the
   * server that the user has added.
   */
  async #post(message: object, token: string | null, signal: AbortSignal): Promise<Response> {
    if (token) this.#lastToken = token
    const { name, fetch: ask = fetch } = this.#server
    const body = JSON.stringify(message)
    let url = this.#server.url
    for (let turn = 0; turn <= MOST_REDIRECTS; turn++) {
      const response = await ask(url, {
        method: 'POST',
        headers: this.#headers(token),
        body,
        redirect: 'manual',
        signal,
      }).catch(() => {
        throw new Error(
          t('{agent} can’t be reached at {address}. Is it running?', { agent: name, address: url }),
        )
      })
      const to = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
      if (to === null) return response
      void response.body?.cancel().catch(() => {})
      const next = URL.canParse(to, url) ? new URL(to, url) : null
      if (next?.origin !== new URL(url).origin)
        throw new Error(
          t('The server leads elsewhere ({url}). Add that address instead.', { url: next?.origin ?? to }),
        )
      url = next.href
    }
    throw new Error(t('The server leads in a circle.'))
  }

  async notify(method: string, params?: object): Promise<void> {
    try {
      const late = AbortSignal.timeout(RESPONSE_TIMEOUT_MS)
      const response = await this.#post(createNotification(method, params), this.#lastToken, late)
      void response.body?.cancel().catch(() => {})
    } catch {
      // ignore the error: if the notification was important, the next request fails and reports it
    }
  }

  close(): void {
    if (!this.#session) return
    const { url, fetch: ask = fetch } = this.#server
    const headers = this.#headers(this.#lastToken)
    this.#session = null
    ask(url, {
      method: 'DELETE',
      headers,
      redirect: 'manual',
      signal: AbortSignal.timeout(RESPONSE_TIMEOUT_MS),
    }).catch(() => {})
  }
}

/**
 * Reads the response to a request from the HTTP body. Returns as soon as it is complete, even if the stream goes on.
 */
async function readResponse(response: Response, requestId: number): Promise<Record<string, unknown>> {
  const isStream = response.headers.get('content-type')?.includes('text/event-stream') ?? false
  const decoder = new TextDecoder()
  let [text, size] = ['', 0]
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    if (size > MAX_RESPONSE_BYTES) throw tooLargeError()
    text += decoder.decode(chunk, { stream: true })
    if (!isStream) continue
    const { answer, rest } = findReplyInEvents(text, requestId)
    if (answer) return answer
    text = rest
  }
  text += decoder.decode()
  const answer = isStream
    ? findReplyInEvents(`${text}\n\n`, requestId).answer
    : findReply(parseJsonOrNull(text), requestId, true)
  if (!answer) throw new Error(t('The server didn’t answer.'))
  return answer
}

/**
 * Searches the complete events of a stream for the response to a request. `rest` is the beginning of an event that is
 * still incomplete.
 */
export function findReplyInEvents(
  text: string,
  requestId: number,
): { answer: Record<string, unknown> | null; rest: string } {
  const events = text.split(/\r?\n\r?\n/)
  const rest = events.pop() ?? ''
  for (const event of events) {
    const data = event
      .split(/\r?\n/)
      .filter((line) => line.startsWith('data:'))
      .map((line) => line.slice(5).trimStart())
      .join('\n')
    const answer = data && findReply(parseJsonOrNull(data), requestId, false)
    if (answer) return { answer, rest: '' }
  }
  return { answer: null, rest }
}

function findReply(value: unknown, requestId: number, acceptsAnyId: boolean): Record<string, unknown> | null {
  const isAnswer = (message: unknown) =>
    isObject(message) && message.id === requestId && !('method' in message)
  if (Array.isArray(value)) return value.find(isAnswer) ?? null
  return isObject(value) && (acceptsAnyId || isAnswer(value)) ? value : null
}

function parseJsonOrNull(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
