import { AiError, cancelled, classify } from '../../../shared/ai/errors.ts'

export interface ServiceOptions {
  key: string
  fetch?: typeof fetch
  baseUrl?: string
}

/** A service may repeat the key that it refuses: it must not get into messages or logs. */
const withoutKey = (message: string, key: string) => (key ? message.replaceAll(key, '…') : message)

export const trimmed = (baseUrl: string) => baseUrl.replace(/\/+$/, '')

/** One request; what fails on the way is an `AiError`. */
export async function ask(
  address: string,
  request: RequestInit & { signal: AbortSignal },
  { key, fetch: send = fetch }: ServiceOptions,
): Promise<Response> {
  try {
    return await send(address, request)
  } catch (error) {
    const { signal } = request
    if (signal.aborted) throw signal.reason instanceof AiError ? signal.reason : cancelled()
    const { message, cause } = error as Error
    throw classify(withoutKey([message, (cause as Error)?.message].filter(Boolean).join(': '), key))
  }
}

/** What a service says of a failure, else its status. */
export async function failureMessage(response: Response, service: string, key: string): Promise<string> {
  const body = (await response.json().catch(() => null)) as { error?: { message?: unknown } } | null
  const message = body?.error?.message
  return typeof message === 'string' && message
    ? withoutKey(message, key)
    : `${service} answered ${response.status}`
}

/** The body of a good answer; one that breaks off counts as the network's failure. */
export async function bodyOf<Body>(response: Response, signal: AbortSignal): Promise<Body> {
  try {
    return (await response.json()) as Body
  } catch (error) {
    if (signal.aborted) throw signal.reason instanceof AiError ? signal.reason : cancelled()
    throw classify((error as Error).message)
  }
}
