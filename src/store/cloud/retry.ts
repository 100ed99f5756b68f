import { t } from '../../shared/i18n/index.ts'
import { isStoreError, StoreError } from '../../shared/store/index.ts'

/** Waiting times between attempts, in ms. A failed request is repeated as often as there are entries. */
export type Delays = readonly number[]
export const READ_RETRY_DELAYS: Delays = [300, 1000, 3000]

export type Sleep = (ms: number) => Promise<void>
const sleepFor: Sleep = (ms) => new Promise((done) => setTimeout(done, ms))

const READS: ReadonlySet<string> = new Set(['GET', 'HEAD'])

/**
 * Sends a request. If it only reads (GET or HEAD), it is repeated after network errors and temporary failures of the
 * service. Other requests are sent once.
 */
export async function fetchWithRetry(
  method: string,
  delays: Delays,
  /** `isTrial` is true for a first attempt that will be repeated if it fails, so that it can be given up early. */
  send: (isTrial: boolean) => Promise<Response>,
  sleep = sleepFor,
): Promise<Response> {
  const waits = READS.has(method) ? delays : []
  for (const [nth, wait] of waits.entries()) {
    const answer = await send(nth === 0).catch((error) => {
      if (isAbortError(error)) throw error
      return null
    })
    if (answer && !(await isRetryable(answer))) return answer
    await answer?.body?.cancel().catch(() => {})
    await sleep(wait)
  }
  return send(false)
}

/** Whether a request failed because the caller aborted it or its time limit passed. */
export const isAbortError = (error: unknown): boolean =>
  ['AbortError', 'TimeoutError'].includes((error as Error | null)?.name ?? '')

async function isRetryable(response: Response): Promise<boolean> {
  if (response.ok || response.status < 400) return false
  const text = await response
    .clone()
    .text()
    .catch(() => '')
  if (isErrorPage(text)) return true
  if (response.status < 500 && response.status !== 429) return false
  const code = parseJsonObject(text)?.code
  return code === undefined || code === 'internal' || code === 'rate_limited'
}

/**
 * Whether a response is an error page of a proxy between this device and the service. The service itself always
 * responds with JSON.
 */
export const isErrorPage = (text: string): boolean => /^\s*<(!doctype|html)/i.test(text)

/** Parses a JSON object. Returns null for any other text. */
export function parseJsonObject(text: string): Record<string, unknown> | null {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' && !Array.isArray(value) ? value : null
  } catch {
    return null
  }
}

/** Returns the error code that a proxy's error page contains, or null. */
export function proxyErrorCode(pageHtml: string): number | null {
  const text = pageHtml.replace(/<[^>]*>/g, ' ')
  const match = /error code:?\s*(\d{4})/i.exec(text) ?? /error\s+(1\d{3})/i.exec(text)
  return match && Number(match[1])
}

const CLOUDFLARE_RATE_LIMIT = 1015

export function createServerBusyError(
  status: number,
  errorPage: string | null,
  serverCode?: string,
): StoreError {
  const cloudflare = errorPage === null ? null : proxyErrorCode(errorPage)
  const isLimited = status === 429 || cloudflare === CLOUDFLARE_RATE_LIMIT
  const message = isLimited
    ? t('Too many requests were sent. Try again in a moment.')
    : t('The server is busy. Try again in a moment.')
  return new StoreError('unavailable', message, {
    code: isLimited ? 'rate_limited' : 'server_busy',
    status,
    ...(cloudflare !== null && { cloudflare }),
    ...(serverCode !== undefined && { serverCode }),
  })
}

const TRANSIENT: ReadonlySet<unknown> = new Set(['server_busy', 'rate_limited'])

/** Whether an error is temporary, so that the same request may succeed later. */
export function isTemporaryError(error: unknown): boolean {
  if (!isStoreError(error)) return false
  if (error.code === 'offline') return true
  return error.code === 'unavailable' && TRANSIENT.has((error.detail as { code?: unknown } | undefined)?.code)
}

/**
 * Runs a step, and repeats it after temporary failures. The step may change data, but running it twice must do no harm.
 * `onRetry` is called with the number of the next attempt.
 */
export async function withRetry<T>(
  delays: Delays,
  step: () => Promise<T>,
  onRetry?: (attempt: number, error: unknown) => void,
  sleep = sleepFor,
): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await step()
    } catch (error) {
      const wait = delays[attempt - 1]
      if (wait === undefined || !isTemporaryError(error)) throw error
      onRetry?.(attempt + 1, error)
      await sleep(wait)
    }
  }
}

/** Returns a promise that rejects when `signal` is aborted, and otherwise never settles. */
export const rejectOnAbort = (signal: AbortSignal): Promise<never> =>
  new Promise((_, fail) => {
    signal.addEventListener('abort', () => fail(signal.reason), { once: true })
  })
