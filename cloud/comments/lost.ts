import { accessOf } from '../access/access.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { forgetFile } from './notifications.ts'

/**
 * People lose files by many ways: a team, an organisation, a link that was closed. Before their bell or a letter names
 * files, this forgets those that aren't theirs any more, and answers which.
 */
export async function forgetLost(
  service: Service,
  userId: string,
  keys: Iterable<string | null | undefined>,
): Promise<Set<string>> {
  const lost = new Set<string>()
  for (const key of new Set(keys)) {
    if (!key) continue
    try {
      await accessOf(service, { id: userId, guest: false }, key)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      // one that is closed for a while, or waits for something that its reader can do, stays
      if (error.code !== 'not_found') continue
      await forgetFile(service.db, userId, key)
      lost.add(key)
    }
  }
  return lost
}
