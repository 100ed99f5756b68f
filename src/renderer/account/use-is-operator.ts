import { useEffect, useState } from 'react'
import type { Answer } from '../../shared/cloud/routes.ts'
import { requestAsUser } from './account-request.ts'
import { useAccount } from './use-account.ts'

/**
 * Whether the signed-in user operates the cloud service. False until the service has answered. With `enabled` set to
 * false, the service isn't asked.
 */
export function useIsOperator(enabled = true): boolean {
  const userId = useAccount().state?.user?.id
  const [known, setKnown] = useState<{ userId: string; operator: boolean } | null>(null)
  useEffect(() => {
    if (!userId || !enabled) return
    let isWanted = true
    const keep = (operator: boolean) => isWanted && setKnown({ userId, operator })
    requestAsUser<Answer<'GET /me/usage'>>('GET', '/me/usage').then(
      (answer) => keep(answer.operator === true),
      () => keep(false),
    )
    return () => {
      isWanted = false
    }
  }, [userId, enabled])
  return userId !== undefined && known?.userId === userId && known.operator
}
