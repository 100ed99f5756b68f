import { accessRuleFromError } from '../load-and-run.ts'

/**
 * Runs a request that an organisation's access rules may refuse. If the user can meet the rule, shows a dialog for this
 * and then repeats the request. Returns null if the user cancels. Throws all other errors.
 */
export async function retryAfterSatisfyingRule<T>(attempt: () => Promise<T>): Promise<T | null> {
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      const gate = accessRuleFromError(error)
      const { orgId } = (error as { detail?: { gate?: { orgId?: string } } }).detail?.gate ?? {}
      if (!orgId || (gate?.kind !== 'two_factor' && gate?.kind !== 'policy')) throw error
      const { showAccessRuleDialog } = await import('./access-rule-dialogs.tsx')
      if (!(await showAccessRuleDialog(gate, orgId))) return null
    }
  }
}
