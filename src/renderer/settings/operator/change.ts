import { accountCall } from '../../account/call.ts'
import { showToast } from '../../design/index.ts'

/** A change by an operator; undefined when it failed, which they have read by then. */
export async function change<Answer>(
  method: 'POST' | 'PATCH',
  path: string,
  body?: unknown,
): Promise<Answer | undefined> {
  try {
    return await accountCall<Answer>(method, path, body)
  } catch (reason) {
    showToast({ kind: 'error', message: (reason as Error).message })
    return undefined
  }
}
