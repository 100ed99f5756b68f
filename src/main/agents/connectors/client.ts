import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'

/** The version of the protocol that we speak. */
export const MCP_CLIENT_PROTOCOL = '2025-06-18'
export const ANSWER_MS = 30_000
export const MOST_ANSWER_BYTES = 16 * 2 ** 20

/** An outside server, however it is reached. */
export interface McpClient {
  request(method: string, params?: object, options?: AskOptions): Promise<unknown>
  /** Never fails; ends when the server has heard it, as far as that can be known. */
  notify(method: string, params?: object): Promise<void> | void
  close(): void
}

export interface AskOptions {
  timeoutMs?: number
  /** Ends when nobody waits any more. */
  signal?: AbortSignal
}

/** The server wants its user to sign in, and says where. */
export class SignInNeeded extends Error {
  constructor(readonly challenge: string) {
    super(t('This server wants you to sign in.'))
  }
}

/** The server has forgotten us, or ended: nothing was carried out, and it has to be greeted again. */
export class SessionLost extends Error {}

export const noAnswer = (ms: number) => new Error(t('No answer in {s} s.', { s: Math.round(ms / 1000) }))
export const nobodyWaits = () => new Error('Nobody waits for the answer any more.')
export const tooMuch = () =>
  new Error(t('The answer is larger than {mb} MB.', { mb: MOST_ANSWER_BYTES / 2 ** 20 }))

export const messageOf = (id: number, method: string, params: object = {}) => ({
  jsonrpc: '2.0',
  id,
  method,
  params,
})
export const noticeOf = (method: string, params?: object) => ({
  jsonrpc: '2.0',
  method,
  ...(params && { params }),
})

/** Tells a server to leave a request: what it would still do for it, nobody wants. */
export const cancelled = (requestId: number, { message }: Error) =>
  ['notifications/cancelled', { requestId, reason: message }] as const

/** What an answer says; fails with the server's own words. */
export function resultOf(answer: Record<string, unknown>): unknown {
  const { error } = answer
  if (!error) return answer.result
  const { message, code } = isObject(error) ? error : {}
  throw new Error(typeof message === 'string' && message ? message : `Error ${code}`)
}
