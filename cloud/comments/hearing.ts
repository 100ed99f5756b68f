import type { RefusalCode } from '../../src/shared/cloud/errors.ts'
import type { NotificationItem } from '../../src/shared/notifications/records.ts'
import { accessOf } from '../access/access.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { forgetFile } from './notifications.ts'

/**
 * What somebody may hear of a file: all, its name alone from an invitation to play its prototype, or nothing until they
 * have what its link or its organisation asks for. "lost" is no longer theirs. Of a "gone" one nobody can tell any more
 * whose it was.
 */
export type Hearing = 'all' | 'name' | 'nothing' | 'lost' | 'gone'

const LOST: ReadonlySet<RefusalCode> = new Set(['not_found', 'link_expired', 'guest_expired'])

/** Where `ip` isn't known, they hear it where their organisation lets them: see `ANYWHERE`. */
export async function hearingOf(
  service: Service,
  { id, ip }: { id: string; ip?: string },
  key: string,
): Promise<Hearing> {
  try {
    const { locked, rights } = await accessOf(service, { id, guest: false, ip }, key)
    if (locked) return 'nothing'
    return rights.prototypeOnly ? 'name' : 'all'
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    if (LOST.has(error.code)) return 'lost'
    if (error.code === 'gone') return 'gone'
    // one that is closed to everybody for a while keeps its name
    return error.detail.gate ? 'nothing' : 'all'
  }
}

/**
 * People lose files by many ways: a team, an organisation, a link that was closed. Before their bell or a letter names
 * files, this forgets those that aren't theirs any more.
 */
export async function hearings(
  service: Service,
  person: { id: string; ip?: string },
  keys: Iterable<string | null | undefined>,
): Promise<Map<string, Hearing>> {
  const found = new Map<string, Hearing>()
  for (const key of new Set(keys)) {
    if (!key) continue
    const hearing = await hearingOf(service, person, key)
    if (hearing === 'lost') await forgetFile(service.db, person.id, key)
    found.set(key, hearing)
  }
  return found
}

/** An entry without what its reader may not hear of its file. */
export function asHeard(item: NotificationItem, hearing: Hearing = 'all'): NotificationItem {
  if (hearing === 'all' || (hearing === 'name' && item.kind === 'invite')) return item
  const { fileName: _, text: __, ...others } = item
  return others
}
