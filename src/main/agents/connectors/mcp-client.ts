import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'

/** The version of the Model Context Protocol that this client supports. */
export const MCP_CLIENT_PROTOCOL = '2025-06-18'
export const RESPONSE_TIMEOUT_MS = 30_000
export const MAX_RESPONSE_BYTES = 16 * 2 ** 20

/** Sends messages to a connector's server, over HTTP or to a local process. */
export interface McpClient {
  request(method: string, params?: object, options?: RequestOptions): Promise<unknown>
  /**
   * Sends a notification, which has no response. Never throws. Resolves when the server has received it, as far as that
   * can be known.
   */
  notify(method: string, params?: object): Promise<void> | void
  close(): void
}

export interface RequestOptions {
  timeoutMs?: number
  /** Cancels the request when the caller no longer needs the response. */
  signal?: AbortSignal
}

/** Thrown if the user has to sign in to the server first. `challenge` is the header in which the server says how. */
export class SignInNeeded extends Error {
  constructor(readonly challenge: string) {
    super(t('This server wants you to sign in.'))
  }
}

/**
 * Thrown if the server has ended or forgotten the session. The request wasn't executed, and can be repeated after a new
 * handshake.
 */
export class SessionLost extends Error {}

export const timeoutError = (ms: number) => new Error(t('No answer in {s} s.', { s: Math.round(ms / 1000) }))
export const cancelledError = () => new Error('Nobody waits for the answer any more.')
export const tooLargeError = () =>
  new Error(t('The answer is larger than {mb} MB.', { mb: MAX_RESPONSE_BYTES / 2 ** 20 }))

export const createRequest = (id: number, method: string, params: object = {}) => ({
  jsonrpc: '2.0',
  id,
  method,
  params,
})
export const createNotification = (method: string, params?: object) => ({
  jsonrpc: '2.0',
  method,
  ...(params && { params }),
})

/** Returns the notification that tells a server to stop working on a request. */
export const cancelNotification = (requestId: number, { message }: Error) =>
  ['notifications/cancelled', { requestId, reason: message }] as const

/** Returns the result in a server's response, or throws the error message that it contains. */
export function getResultOrThrow(response: Record<string, unknown>): unknown {
  const { error } = response
  if (!error) return response.result
  const { message, code } = isObject(error) ? error : {}
  throw new Error(typeof message === 'string' && message ? message : `Error ${code}`)
}
