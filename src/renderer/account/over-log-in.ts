/**
 * What a page in a browser keeps while it is left for the server's page to log in on. Only this tab has it, and only
 * until somebody takes it after the way back.
 */
const KEY = 'mirelo-over-log-in'

const givers = new Map<string, () => unknown>()

/** `give` is asked as the page is left; null for nothing. Answers what ends that. */
export function keepOverLogIn(name: string, give: () => unknown): () => void {
  givers.set(name, give)
  return () => {
    if (givers.get(name) === give) givers.delete(name)
  }
}

export function leaveForLogIn(): void {
  const kept = Object.fromEntries([...givers].map(([name, give]) => [name, give()]))
  sessionStorage.setItem(KEY, JSON.stringify(kept))
}

/** What was kept under a name, once. */
export function takeAfterLogIn<T>(name: string): T | null {
  try {
    const { [name]: found = null, ...rest } = JSON.parse(sessionStorage.getItem(KEY) ?? '{}')
    if (Object.keys(rest).length) sessionStorage.setItem(KEY, JSON.stringify(rest))
    else sessionStorage.removeItem(KEY)
    return found
  } catch {
    return null
  }
}
