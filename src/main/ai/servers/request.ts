import { type ClientRequest, type IncomingMessage, request as plain } from 'node:http'
import { request as secured } from 'node:https'
import { Readable } from 'node:stream'
import { toReadableError } from '../../../shared/ai/errors.ts'
import { readBodyWithLimit } from '../../read-body.ts'

export interface ServerRequest {
  method?: 'GET' | 'POST'
  headers?: Record<string, string>
  body?: string
  signal?: AbortSignal
}
export type SendRequest = (address: string, question?: ServerRequest) => Promise<Response>

const HERE = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/
const isProxied = () =>
  Object.keys(process.env).some((name) => /^https?_proxy$/i.test(name) && process.env[name])

/**
 * Sends a request to a model server. `fetch` is only used for servers on other devices if a proxy is configured, for
 * two reasons: it gives up after five minutes without data, although a local model may still be processing the prompt,
 * and it would also send requests to this device through the proxy.
 */
export const requestServer: SendRequest = (address, question = {}) => {
  const url = new URL(address)
  return isProxied() && !HERE.test(url.hostname) ? fetch(url, question) : requestWithoutProxy(url, question)
}

const requestWithoutProxy = (url: URL, { method = 'GET', headers, body, signal }: ServerRequest) =>
  new Promise<Response>((done, fail) => {
    const begin = url.protocol === 'https:' ? secured : plain
    const asking: ClientRequest = begin(url, { method, headers, signal }, (answer: IncomingMessage) => {
      const { statusCode: status = 500, statusMessage: statusText = '' } = answer
      const isEmpty = status === 204 || status === 304
      if (isEmpty) answer.resume()
      const stream = isEmpty ? null : (Readable.toWeb(answer) as ReadableStream<Uint8Array>)
      try {
        done(new Response(stream, { status: Math.max(200, status), statusText }))
      } catch {
        // The constructor of `Response` throws for some status codes and texts. Reject the promise then, because the
        // caller can't catch an error that is thrown in this event listener.
        answer.destroy()
        fail(new Error(String(status)))
      }
    })
    asking.on('error', (error: NodeJS.ErrnoException) =>
      // if connecting has failed for several IP addresses, the error has a code but no message
      fail(error.message ? error : new Error(error.code ?? 'no connection')),
    )
    asking.end(body)
  })

export const authorizationHeader = (apiKey?: string | null): Record<string, string> =>
  apiKey ? { Authorization: `Bearer ${apiKey}` } : {}

/**
 * Removes the API key from a text. A server may repeat the key that it refuses, and it must not appear in messages or
 * logs.
 */
export const withoutKey = (text: string, apiKey?: string | null): string =>
  apiKey ? text.replaceAll(apiKey, '…') : text

const MOST_BODY = 300
const MOST_READ = 2 ** 20

/**
 * Returns the status and the error text of a failed response. `extractMessage` selects which part of the body to keep.
 */
export async function describeFailedResponse(
  response: Response,
  apiKey?: string,
  extractMessage = (body: string) => body,
): Promise<string> {
  const bytes = await readBodyWithLimit(response, MOST_READ, () => new Error('too large')).catch(() => null)
  const body = withoutKey(bytes ? new TextDecoder().decode(bytes).trim() : '', apiKey)
  const words = extractMessage(body).slice(0, MOST_BODY)
  return `${response.status} ${response.statusText}${words && `: ${words}`}`
}

/** Returns the part of an error response that users can understand: the message in its JSON. Empty for an HTML page. */
export function extractErrorMessage(body: string): string {
  if (body.startsWith('<')) return ''
  try {
    const { error } = JSON.parse(body) as { error?: unknown }
    if (typeof error === 'string') return error
  } catch {
    // plain text, or JSON that was cut off
  }
  return toReadableError(body)
}
