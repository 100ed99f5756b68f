import { AiError, classifyProviderError, createCancelledError } from '../../../shared/ai/errors.ts'

export interface ServiceOptions {
  key: string
  fetch?: typeof fetch
  baseUrl?: string
}

/**
 * Removes the API key from a message. A service may repeat the key that it refuses, and it must not appear in messages
 * or logs.
 */
const withoutKey = (message: string, key: string) => (key ? message.replaceAll(key, '…') : message)

export const withoutTrailingSlash = (baseUrl: string) => baseUrl.replace(/\/+$/, '')

/** Sends a request. Network errors are converted to an `AiError`. */
export async function sendRequest(
  url: string,
  request: RequestInit & { signal: AbortSignal },
  { key, fetch: send = fetch }: ServiceOptions,
): Promise<Response> {
  try {
    return await send(url, request)
  } catch (error) {
    const { signal } = request
    if (signal.aborted) throw signal.reason instanceof AiError ? signal.reason : createCancelledError()
    const { message, cause } = error as Error
    throw classifyProviderError(
      withoutKey([message, (cause as Error)?.message].filter(Boolean).join(': '), key),
    )
  }
}

/** Returns the error message in a service's response, or a sentence with the status if there is none. */
export async function readErrorMessage(
  response: Response,
  serviceName: string,
  apiKey: string,
): Promise<string> {
  const body = (await response.json().catch(() => null)) as { error?: { message?: unknown } } | null
  const message = body?.error?.message
  return typeof message === 'string' && message
    ? withoutKey(message, apiKey)
    : `${serviceName} answered ${response.status}`
}

/** Parses the JSON in a successful response. Throws a network error if the response breaks off. */
export async function readJson<Body>(response: Response, signal: AbortSignal): Promise<Body> {
  try {
    return (await response.json()) as Body
  } catch (error) {
    if (signal.aborted) throw signal.reason instanceof AiError ? signal.reason : createCancelledError()
    throw classifyProviderError((error as Error).message)
  }
}
