export interface GatePolicy {
  id: string
  title: string
  text: string
}

/** What the service says stands in the way. */
export type AccessGate =
  | { kind: 'two_factor' }
  | { kind: 'ip'; ip?: string }
  | { kind: 'policy'; policies: GatePolicy[] }
  /** Their access as a guest ended. */
  | { kind: 'guest' }

/** A gate as it came from elsewhere; null for one that this build doesn't know. */
export function readGate(value: unknown): AccessGate | null {
  const gate = value as Partial<Record<'kind' | 'ip' | 'policies', unknown>> | null | undefined
  if (gate?.kind === 'two_factor' || gate?.kind === 'guest') return { kind: gate.kind }
  if (gate?.kind === 'ip') return { kind: 'ip', ...(typeof gate.ip === 'string' && { ip: gate.ip }) }
  if (gate?.kind === 'policy' && Array.isArray(gate.policies))
    return { kind: 'policy', policies: gate.policies as GatePolicy[] }
  return null
}
