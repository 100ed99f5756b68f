import { requestAsUser } from '../../account/account-request.ts'
import { runOrShowError } from '../../load-and-run.ts'

/**
 * Sends an operator's change to the cloud service. Returns undefined if it failed; the user has then seen the error.
 */
export async function sendChangeOrShowError<Answer>(
  method: 'POST' | 'PATCH',
  path: string,
  body?: unknown,
): Promise<Answer | undefined> {
  return (await runOrShowError(() => requestAsUser<Answer>(method, path, body)))?.value
}
