import { isStoreError } from '../../shared/store/index.ts'
import type { Taken } from '../analytics/queue.ts'
import type { CloudClient } from './client.ts'
import { isTransient } from './retry.ts'

/** How the service took what `send` sends: it won't ever take refused rows, and others go again. */
export async function takenBy(
  client: Pick<CloudClient, 'session'>,
  send: () => Promise<unknown>,
): Promise<Taken> {
  const { session } = client
  try {
    await send()
    return 'taken'
  } catch (error) {
    // whose session ended logs in again, and then they go
    if (!isStoreError(error) || isTransient(error) || client.session !== session) return 'later'
    return { refused: error.message }
  }
}
