import type { AccessBlocked } from '../../shared/store/index.ts'

/** An organisation's rules refused a call or a room. */
export interface Refusal {
  code: string
  orgId: string | null
  gate?: unknown
  fileKey?: string | null
}

/** ms in which the same refusal is told once: a room that keeps refusing would flood the pages. */
const GAP = 5000
const MOST_KEPT = 256
/** These concern no rule that the person could have met meanwhile. */
const AT_ONCE = new Set(['network_restricted', 'key_unavailable'])

interface GateParts {
  now(): number
  /** Reads again what the organisation asks for. */
  refresh(orgId: string): Promise<unknown>
  tell(event: AccessBlocked): void
}

/** Tells pages of refusals, each once in a while, when what they read then is up to date. */
export function gateEvents({ now, refresh, tell }: GateParts) {
  const said = new Map<string, number>()
  const keyOf = ({ orgId, code, fileKey }: Refusal) => `${orgId ?? ''}|${code}|${fileKey ?? ''}`
  return {
    async refused(refusal: Refusal): Promise<void> {
      const { orgId, code, gate, fileKey } = refusal
      const key = keyOf(refusal)
      const at = now()
      const last = said.get(key)
      if (last !== undefined && at - last < GAP) return
      said.set(key, at)
      if (said.size > MOST_KEPT) for (const [old, time] of said) if (at - time >= GAP) said.delete(old)
      if (orgId !== null && !AT_ONCE.has(code)) await refresh(orgId).catch(() => {})
      tell({
        type: 'access.blocked',
        orgId,
        code,
        ...(typeof gate === 'object' && gate !== null && { gate: gate as Record<string, unknown> }),
        ...(fileKey && { fileKey }),
      })
    },
    /** The person met a rule: the next refusal is about another one. */
    met(orgId: string | null): void {
      for (const key of [...said.keys()])
        if (orgId === null || key.startsWith(`${orgId}|`) || key.startsWith('|')) said.delete(key)
    },
  }
}
