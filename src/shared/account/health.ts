/** ms that a server has to say that it is one. */
const TIMEOUT = 10_000

/** What a cloud service says of itself; nothing where there is none. */
export async function healthOf(
  server: string,
  timeout = TIMEOUT,
): Promise<{ ok?: unknown; google?: unknown }> {
  try {
    const answer = await fetch(new URL('/health', server), { signal: AbortSignal.timeout(timeout) })
    return answer.ok ? ((await answer.json()) ?? {}) : {}
  } catch {
    return {}
  }
}
