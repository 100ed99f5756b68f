export interface PolicyText {
  id: string
  title: string
  text: string
}

/** A rule that users must meet before they can see an organisation's content. */
export type AccessRule =
  | { kind: 'two_factor' }
  | { kind: 'ip'; ip?: string }
  | { kind: 'policy'; policies: PolicyText[] }
  /** The user was a guest, and their access has expired. */
  | { kind: 'guest' }

/**
 * Parses the access rule in a response of the service. Returns null for a kind of rule that this version doesn't know.
 */
export function parseAccessRule(value: unknown): AccessRule | null {
  const gate = value as Partial<Record<'kind' | 'ip' | 'policies', unknown>> | null | undefined
  if (gate?.kind === 'two_factor' || gate?.kind === 'guest') return { kind: gate.kind }
  if (gate?.kind === 'ip') return { kind: 'ip', ...(typeof gate.ip === 'string' && { ip: gate.ip }) }
  if (gate?.kind === 'policy' && Array.isArray(gate.policies))
    return { kind: 'policy', policies: gate.policies as PolicyText[] }
  return null
}
