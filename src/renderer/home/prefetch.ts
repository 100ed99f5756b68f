/** Reads an organisation's page while the pointer rests on its card, so that the store has it when it opens. */

export type PrefetchTarget = { kind: 'team'; teamId: string } | { kind: 'project'; projectId: string }

interface OrgPages {
  teams?: { page?: (teamId: string) => Promise<unknown> }
  projects?: { page?: (projectId: string) => Promise<unknown> }
}

/** A pointer that only passes by costs nothing, in ms. */
const PREFETCH_DELAY_MS = 120

const keyOf = (target: PrefetchTarget) =>
  target.kind === 'team' ? `team:${target.teamId}` : `project:${target.projectId}`

export function createPrefetcher(org: OrgPages | undefined, delayMs = PREFETCH_DELAY_MS) {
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
    /** For a card. */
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
    /** How many pages were read. */
    get sent() {
      return sent
    },
  }
}
