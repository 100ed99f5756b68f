import type { RefusalCode } from '../../src/shared/cloud/errors.ts'
import type { NotificationItem } from '../../src/shared/notifications/notification-types.ts'
import { accessOf } from '../access/access.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { deleteNotificationsOfFile } from './notifications.ts'

/**
 * What notifications may tell a user about a file:
 * - `all`: everything
 * - `name`: only the file's name, in an invitation to its prototype
 * - `nothing`: nothing until the user meets a condition, such as entering the link's password
 * - `lost`: nothing, because the user has lost access
 * - `gone`: nothing, because the file was deleted and access can't be checked any more
 */
export type NotificationVisibility = 'all' | 'name' | 'nothing' | 'lost' | 'gone'

const LOST_ACCESS_CODES: ReadonlySet<RefusalCode> = new Set(['not_found', 'link_expired', 'guest_expired'])

/**
 * Determines what notifications may tell a user about a file. Some organisations allow access only from certain
 * networks. This is checked only if `ip` is set. With `OUTSIDE_ALLOWED_NETWORKS`, the user counts as outside these
 * networks.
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
    // The file is temporarily closed to all users, for example because its folder is in the trash. Its notifications
    // are still shown, unless the user must first meet a condition (`gate`).
    return error.detail.gate ? 'nothing' : 'all'
  }
}

/**
 * Determines what notifications may tell a user about several files. Deletes the notifications about files to which the
 * user has lost access. Access can end in many ways, so this is checked each time the application or an email names
 * files.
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

/** Removes details about the file from a notification if the user who reads it may not learn them. */
export function hideFileDetails(
  item: NotificationItem,
  visibility: NotificationVisibility = 'all',
): NotificationItem {
  if (visibility === 'all' || (visibility === 'name' && item.kind === 'invite')) return item
  const { fileName: _, text: __, ...others } = item
  return others
}
