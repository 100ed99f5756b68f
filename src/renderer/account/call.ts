import type { AccountCalls } from '../../shared/account/calls.ts'
import { t } from '../../shared/i18n/index.ts'
import { accountBridge } from './api.ts'

/** Its message is the sentence the user reads. */
class AccountRequestError extends Error {
  override readonly name = 'AccountRequestError'
  constructor(
    /** 401 without an account, 0 offline. */
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

/** Asks the service in the name of whoever is signed in. */
export async function accountCall<Answer = unknown>(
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
