import { type ClientRequest, type IncomingMessage, request as plain } from 'node:http'
import { request as secured } from 'node:https'
import { Readable } from 'node:stream'
import { readableError } from '../../../shared/ai/errors.ts'
import { readCapped } from '../../read-capped.ts'

export interface Question {
  method?: 'GET' | 'POST'
  headers?: Record<string, string>
  body?: string
  signal?: AbortSignal
}
export type Ask = (address: string, question?: Question) => Promise<Response>

const HERE = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/
const isProxied = () =>
  Object.keys(process.env).some((name) => /^https?_proxy$/i.test(name) && process.env[name])

/**
 * Asks a model server. `fetch` would give up after five minutes without a word, in which a local model may still be
 * reading, and lead through a company's proxy to this very computer; so it only goes where a proxy is the way.
 */
export const askServer: Ask = (address, question = {}) => {
  const url = new URL(address)
  return isProxied() && !HERE.test(url.hostname) ? fetch(url, question) : askDirectly(url, question)
}

const askDirectly = (url: URL, { method = 'GET', headers, body, signal }: Question) =>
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
        // whatever listens there may say what no response can hold; thrown in this event, nobody would hear of it
        answer.destroy()
        fail(new Error(String(status)))
      }
    })
    asking.on('error', (error: NodeJS.ErrnoException) =>
      // several addresses may have failed, and then there is only a code
      fail(error.message ? error : new Error(error.code ?? 'no connection')),
    )
    asking.end(body)
  })

export const keyHeader = (apiKey?: string | null): Record<string, string> =>
  apiKey ? { Authorization: `Bearer ${apiKey}` } : {}

/** A server may repeat the key that it refuses: it must not get into messages or logs. */
export const withoutKey = (text: string, apiKey?: string | null): string =>
  apiKey ? text.replaceAll(apiKey, '…') : text

const MOST_BODY = 300
const MOST_READ = 2 ** 20

/** Why a server refused. `read`: what of its answer to keep. */
export async function failureOf(
  response: Response,
  apiKey?: string,
  read = (body: string) => body,
): Promise<string> {
  const bytes = await readCapped(response, MOST_READ, () => new Error('too large')).catch(() => null)
  const body = withoutKey(bytes ? new TextDecoder().decode(bytes).trim() : '', apiKey)
  const words = read(body).slice(0, MOST_BODY)
  return `${response.status} ${response.statusText}${words && `: ${words}`}`
}

/** What people can read of a refusal: the sentence in its JSON, and nothing of a page. */
export function wordsOfRefusal(body: string): string {
  if (body.startsWith('<')) return ''
  try {
    const { error } = JSON.parse(body) as { error?: unknown }
    if (typeof error === 'string') return error
  } catch {
    // words, or cut off
  }
  return readableError(body)
}
