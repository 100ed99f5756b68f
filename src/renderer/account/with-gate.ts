import { gateOf } from '../reads.ts'

/**
 * Tries something that an organisation's rules may refuse, and shows the way past them as often as it takes. Null when
 * the person gives up; what nobody can do anything about is thrown on.
 */
export async function withGate<T>(attempt: () => Promise<T>): Promise<T | null> {
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      const gate = gateOf(error)
      const { orgId } = (error as { detail?: { gate?: { orgId?: string } } }).detail?.gate ?? {}
      if (!orgId || (gate?.kind !== 'two_factor' && gate?.kind !== 'policy')) throw error
      const { showWay } = await import('./way-past.tsx')
      if (!(await showWay(gate, orgId))) return null
    }
  }
}
