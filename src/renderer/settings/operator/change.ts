import { accountCall } from '../../account/call.ts'
import { attempt } from '../../reads.ts'

/** A change by an operator; undefined when it failed, which they have read by then. */
export async function change<Answer>(
  method: 'POST' | 'PATCH',
  path: string,
  body?: unknown,
): Promise<Answer | undefined> {
  return (await attempt(() => accountCall<Answer>(method, path, body)))?.value
}
