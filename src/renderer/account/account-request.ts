import type { AccountCalls } from '../../shared/account/calls.ts'
import { t } from '../../shared/i18n/index.ts'
import { accountBridge } from './account-bridge.ts'

/** A failed request to the cloud service. Its message is written for the user. */
class AccountRequestError extends Error {
  override readonly name = 'AccountRequestError'
  constructor(
    /** HTTP status: 401 if the user isn't signed in, 0 if the service can't be reached. */
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

/**
 * Sends a request to the cloud service as the signed-in user. Returns the body of the response, or throws an
 * `AccountRequestError`.
 */
export async function requestAsUser<Answer = unknown>(
  method: Parameters<AccountCalls['request']>[0]['method'],
  path: string,
  body?: unknown,
): Promise<Answer> {
  const account = accountBridge()
  if (!account) throw new AccountRequestError(401, t('Log in first'))
  const answer = await account.request({ method, path, ...(body !== undefined && { body }) })
  if (answer.status >= 200 && answer.status < 300) return answer.body as Answer
  const said = (answer.body as { error?: unknown } | null)?.error
  const message = typeof said === 'string' && said ? said : t('Something went wrong. Try again.')
  throw new AccountRequestError(answer.status, message[0]?.toUpperCase() + message.slice(1))
}
