import { t } from '../../shared/i18n/index.ts'
import { isStoreError, StoreError } from '../../shared/store/index.ts'

/** Waits in ms; as many as there are, so often is tried again. */
export type Delays = readonly number[]
export const READ_RETRY_DELAYS: Delays = [300, 1000, 3000]

export type Sleep = (ms: number) => Promise<void>
const sleepFor: Sleep = (ms) => new Promise((done) => setTimeout(done, ms))

const READS: ReadonlySet<string> = new Set(['GET', 'HEAD'])

/** Sends a request that only reads again when the network or the service failed for a moment; any other once. */
export async function fetchWithRetry(
  method: string,
  delays: Delays,
  /** `isTrial`: nothing is lost where it has to be given up. */
  send: (isTrial: boolean) => Promise<Response>,
  sleep = sleepFor,
): Promise<Response> {
  const waits = READS.has(method) ? delays : []
  for (const [nth, wait] of waits.entries()) {
    const answer = await send(nth === 0).catch((error) => {
      if (isAbort(error)) throw error
      return null
    })
    if (answer && !(await isRetryable(answer))) return answer
    await answer?.body?.cancel().catch(() => {})
    await sleep(wait)
  }
  return send(false)
}

/** The caller gave up, or gave it no more time. */
export const isAbort = (error: unknown): boolean =>
  ['AbortError', 'TimeoutError'].includes((error as Error | null)?.name ?? '')

async function isRetryable(answer: Response): Promise<boolean> {
  if (answer.ok || answer.status < 400) return false
  const text = await answer
    .clone()
    .text()
    .catch(() => '')
  if (isErrorPage(text)) return true
  if (answer.status < 500 && answer.status !== 429) return false
  const code = asObject(text)?.code
  return code === undefined || code === 'internal' || code === 'rate_limited'
}

/** What a proxy in front of the service answers in its stead: the service itself refuses in JSON. */
export const isErrorPage = (text: string): boolean => /^\s*<(!doctype|html)/i.test(text)

/** A JSON object, or null for any other text. */
export function asObject(text: string): Record<string, unknown> | null {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' && !Array.isArray(value) ? value : null
  } catch {
    return null
  }
}

/** The number that Cloudflare's error pages carry. */
export function cloudflareCode(page: string): number | null {
  const text = page.replace(/<[^>]*>/g, ' ')
  const match = /error code:?\s*(\d{4})/i.exec(text) ?? /error\s+(1\d{3})/i.exec(text)
  return match && Number(match[1])
}

const CLOUDFLARE_RATE_LIMIT = 1015

export function busyError(status: number, page: string | null, serverCode?: string): StoreError {
  const cloudflare = page === null ? null : cloudflareCode(page)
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

/** Whether a failure passes by itself. */
export function isTransient(error: unknown): boolean {
  if (!isStoreError(error)) return false
  if (error.code === 'offline') return true
  return error.code === 'unavailable' && TRANSIENT.has((error.detail as { code?: unknown } | undefined)?.code)
}

/** Repeats a step that changes things, where doing it twice does no harm. `onRetry` gets the number of the next try. */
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
      if (wait === undefined || !isTransient(error)) throw error
      onRetry?.(attempt + 1, error)
      await sleep(wait)
    }
  }
}

/** Fails when the signal comes, and does nothing else. */
export const aborted = (signal: AbortSignal): Promise<never> =>
  new Promise((_, fail) => {
    signal.addEventListener('abort', () => fail(signal.reason), { once: true })
  })
