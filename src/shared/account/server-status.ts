/** How long a server may take to respond, in ms. */
const TIMEOUT = 10_000

/**
 * Returns the status that the server's cloud service reports. Returns an empty object if there is no such service at
 * this URL.
 */
export async function fetchServerStatus(
  server: string,
  timeoutMs = TIMEOUT,
): Promise<{ ok?: unknown; google?: unknown }> {
  try {
    const answer = await fetch(new URL('/health', server), { signal: AbortSignal.timeout(timeoutMs) })
    return answer.ok ? ((await answer.json()) ?? {}) : {}
  } catch {
    return {}
  }
}
