import type { RefusalCode } from '../../src/shared/cloud/errors.ts'
import type { NotificationItem } from '../../src/shared/notifications/notification-types.ts'
import { accessOf } from '../access/access.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { deleteNotificationsOfFile } from './notifications.ts'

/**
 * What a user may learn about a file from notifications: "all", only its "name" in an invitation to its prototype, or
 * "nothing" until the user meets the conditions of its link or organisation. "lost" means that the user no longer has
 * access, and "gone" that the file was deleted, so that access can't be checked any more.
 */
export type NotificationVisibility = 'all' | 'name' | 'nothing' | 'lost' | 'gone'

const LOST_ACCESS_CODES: ReadonlySet<RefusalCode> = new Set(['not_found', 'link_expired', 'guest_expired'])

/**
 * Determines what a user may learn about a file from notifications. Without `ip`, it isn't checked whether the user is
 * in a network that the organisation has approved. `OUTSIDE_ALLOWED_NETWORKS` counts as outside all of them.
 */
export async function notificationVisibilityOf(
  service: Service,
  { id, ip }: { id: string; ip?: string },
  fileKey: string,
): Promise<NotificationVisibility> {
  try {
    const { locked, rights } = await accessOf(service, { id, guest: false, ip }, fileKey)
    if (locked) return 'nothing'
    return rights.prototypeOnly ? 'name' : 'all'
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    if (LOST_ACCESS_CODES.has(error.code)) return 'lost'
    if (error.code === 'gone') return 'gone'
    // A file that is temporarily closed for everybody may still be named.
    return error.detail.gate ? 'nothing' : 'all'
  }
}

/**
 * Determines what a user may learn about several files, and deletes the notifications about files to which the user has
 * lost access. Access can end in many ways, so this is checked whenever the application or an email names files.
 */
export async function pruneAndGetVisibility(
  service: Service,
  user: { id: string; ip?: string },
  fileKeys: Iterable<string | null | undefined>,
): Promise<Map<string, NotificationVisibility>> {
  const found = new Map<string, NotificationVisibility>()
  for (const key of new Set(fileKeys)) {
    if (!key) continue
    const hearing = await notificationVisibilityOf(service, user, key)
    if (hearing === 'lost') await deleteNotificationsOfFile(service.db, user.id, key)
    found.set(key, hearing)
  }
  return found
}

/** Removes the details from a notification that its reader may not learn about the file. */
export function hideFileDetails(
  item: NotificationItem,
  visibility: NotificationVisibility = 'all',
): NotificationItem {
  if (visibility === 'all' || (visibility === 'name' && item.kind === 'invite')) return item
  const { fileName: _, text: __, ...others } = item
  return others
}
