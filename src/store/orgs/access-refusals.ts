import type { AccessBlocked } from '../../shared/store/index.ts'

/** A request or a connection to a shared file that an organisation's access rules refused. */
export interface Refusal {
  code: string
  orgId: string | null
  gate?: unknown
  fileKey?: string | null
}

/**
 * Time in ms in which the same refusal is reported only once. A file that keeps trying to connect would otherwise flood
 * pages with events.
 */
const REPEAT_INTERVAL_MS = 5000
const MAX_REMEMBERED = 256
/**
 * Refusals that the user can't resolve by meeting a rule. They are reported without loading the organisation's rules
 * first.
 */
const UNRESOLVABLE_REFUSALS = new Set(['network_restricted', 'key_unavailable'])

interface GateParts {
  now(): number
  /** Loads the organisation's rules again. */
  refresh(orgId: string): Promise<unknown>
  tell(event: AccessBlocked): void
}

/**
 * Notifies pages when access was refused. The organisation's rules are loaded first, so that pages show the current
 * ones.
 */
export function createAccessBlockReporter({ now, refresh, tell }: GateParts) {
  const said = new Map<string, number>()
  const keyOf = ({ orgId, code, fileKey }: Refusal) => `${orgId ?? ''}|${code}|${fileKey ?? ''}`
  return {
    async refused(refusal: Refusal): Promise<void> {
      const { orgId, code, gate, fileKey } = refusal
      const key = keyOf(refusal)
      const at = now()
      const last = said.get(key)
      if (last !== undefined && at - last < REPEAT_INTERVAL_MS) return
      said.set(key, at)
      if (said.size > MAX_REMEMBERED)
        for (const [old, time] of said) if (at - time >= REPEAT_INTERVAL_MS) said.delete(old)
      if (orgId !== null && !UNRESOLVABLE_REFUSALS.has(code)) await refresh(orgId).catch(() => {})
      tell({
        type: 'access.blocked',
        orgId,
        code,
        ...(typeof gate === 'object' && gate !== null && { gate: gate as Record<string, unknown> }),
        ...(fileKey && { fileKey }),
      })
    },
    /**
     * Called when the user has met a rule, for example by agreeing to a policy. Further refusals are then reported at
     * once.
     */
    met(orgId: string | null): void {
      for (const key of [...said.keys()])
        if (orgId === null || key.startsWith(`${orgId}|`) || key.startsWith('|')) said.delete(key)
    },
  }
}
