import { accountCall } from '../../account/call.ts'
import { attempt } from '../../reads.ts'

/**
 * Sends an operator's change to the cloud service. Returns undefined if it failed; the user has then seen the error.
 */
export async function change<Answer>(
  method: 'POST' | 'PATCH',
  path: string,
  body?: unknown,
): Promise<Answer | undefined> {
  return (await attempt(() => accountCall<Answer>(method, path, body)))?.value
}
