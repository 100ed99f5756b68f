import { isStoreError } from '../../shared/store/index.ts'
import type { SendResult } from '../analytics/queue.ts'
import type { CloudClient } from './client.ts'
import { isTemporaryError } from './retry.ts'

/**
 * Sends usage data to the service with `send`. Returns whether the service has accepted it, refused it for good, or
 * should get it again later.
 */
export async function sendUsageData(
  client: Pick<CloudClient, 'session'>,
  send: () => Promise<unknown>,
): Promise<SendResult> {
  const { session } = client
  try {
    await send()
    return 'taken'
  } catch (error) {
    // if the session has ended, the data is sent after the next login
    if (!isStoreError(error) || isTemporaryError(error) || client.session !== session) return 'later'
    return { refused: error.message }
  }
}
