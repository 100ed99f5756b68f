/** Loads a team's or project's page in advance while the pointer rests on its card, so that it opens faster. */

export type PrefetchTarget = { kind: 'team'; teamId: string } | { kind: 'project'; projectId: string }

interface OrgPages {
  teams?: { page?: (teamId: string) => Promise<unknown> }
  projects?: { page?: (projectId: string) => Promise<unknown> }
}

/**
 * How long the pointer must rest on a card before its page is loaded, in ms. Just moving across a card loads nothing.
 */
const PREFETCH_DELAY_MS = 120

const keyOf = (target: PrefetchTarget) =>
  target.kind === 'team' ? `team:${target.teamId}` : `project:${target.projectId}`

export function createPagePrefetcher(org: OrgPages | undefined, delayMs = PREFETCH_DELAY_MS) {
  const waiting = new Map<string, ReturnType<typeof setTimeout>>()
  const reading = new Set<string>()
  let sent = 0

  const read = (key: string, target: PrefetchTarget) => {
    waiting.delete(key)
    const page =
      target.kind === 'team' ? org?.teams?.page?.(target.teamId) : org?.projects?.page?.(target.projectId)
    if (!page) return
    sent++
    reading.add(key)
    const done = () => void reading.delete(key)
    page.then(done, done)
  }
  const intent = (target: PrefetchTarget) => {
    const key = keyOf(target)
    if (!org || waiting.has(key) || reading.has(key)) return
    waiting.set(
      key,
      setTimeout(() => read(key, target), delayMs),
    )
  }
  const leave = (target: PrefetchTarget) => {
    clearTimeout(waiting.get(keyOf(target)))
    waiting.delete(keyOf(target))
  }
  return {
    intent,
    leave,
    /** Returns the event handlers for a card. */
    handlers: (target: PrefetchTarget) => ({
      onPointerEnter: () => intent(target),
      onPointerLeave: () => leave(target),
      onFocus: () => intent(target),
      onBlur: () => leave(target),
    }),
    dispose() {
      for (const timer of waiting.values()) clearTimeout(timer)
      waiting.clear()
    },
    /** Number of pages that have been requested. */
    get sent() {
      return sent
    },
  }
}
