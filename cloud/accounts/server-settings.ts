import { statfs } from 'node:fs/promises'
import type { SIGNUP_MODES } from '../../src/shared/cloud/limits.ts'
import { type Db, firstRow } from '../engines/db.ts'
import type { Service } from '../service.ts'
import { isLocalOnly } from '../settings.ts'

/** Settings of the whole service, which its operators can change. */
interface ServerSettings {
  /**
   * Who may sign up. Null until an operator has chosen. Until then, people at the device on which the service runs may
   * sign up, and others need an invitation.
   */
  signupMode: (typeof SIGNUP_MODES)[number] | null
  /** Email addresses in lower case that are treated as invited */
  allowlist: string[]
  /** Maximum size of all stored data in bytes; null for the default, which is most of the disk */
  storageLimit: number | null
}

export async function readServerSettings(db: Db): Promise<ServerSettings> {
  const row = await firstRow(
    db.all<{ value: string }>("SELECT value FROM server_parts WHERE part = 'settings'"),
  )
  return { signupMode: null, allowlist: [], storageLimit: null, ...(row && JSON.parse(row.value)) }
}

/**
 * Changes the service's settings. Call this in a transaction, so that simultaneous changes by two operators are both
 * kept.
 */
export async function changeServerSettings(
  t: Db,
  change: (now: ServerSettings) => Partial<ServerSettings>,
): Promise<ServerSettings> {
  const before = await readServerSettings(t)
  const settings = { ...before, ...change(before) }
  await t.all(
    `INSERT INTO server_parts (part, value) VALUES ('settings', $1)
     ON CONFLICT (part) DO UPDATE SET value = excluded.value`,
    [JSON.stringify(settings)],
  )
  return settings
}

export const signupModeOf = (service: Service, { signupMode }: Pick<ServerSettings, 'signupMode'>) =>
  signupMode ?? (isLocalOnly(service.settings) ? 'open' : 'invite')

export const isInvited = async (db: Db, email: string): Promise<boolean> => {
  const invited = await db.all(
    `SELECT file_key FROM members WHERE email = $1 AND user_id IS NULL
     UNION ALL SELECT file_key FROM prototype_members WHERE email = $1 AND user_id IS NULL
     UNION ALL SELECT org_id FROM org_people WHERE email = $1 AND user_id IS NULL LIMIT 1`,
    [email],
  )
  return invited.length > 0
}

/**
 * Whether a user may sign up. `isLocalRequest` says whether the request comes from the device on which the service
 * runs.
 */
export async function maySignUp({ db }: Service, email: string, isLocalRequest: boolean): Promise<boolean> {
  const { signupMode, allowlist } = await readServerSettings(db)
  if (signupMode === 'closed') return false
  if (signupMode === 'open' || (signupMode === null && isLocalRequest)) return true
  const address = email.toLowerCase()
  return allowlist.includes(address) || isInvited(db, address)
}

/** Share of the available disk space that the service may use. */
const MAX_DISK_SHARE = 0.9
/** How long a calculated result is reused, in ms. */
const CACHE_MS = 60_000

export interface StorageUse {
  used: number
  /** Null if there is no limit, because the data is stored in a bucket and not on a disk */
  limit: number | null
}

const cachedStorageUse = new WeakMap<Service, { at: number; spending: Promise<StorageUse> }>()

/**
 * Returns how much storage all data takes, and the limit. `skipCache` calculates this again instead of using a recent
 * result.
 */
export function storageUseOf(service: Service, skipCache = false): Promise<StorageUse> {
  const known = cachedStorageUse.get(service)
  const now = service.now()
  if (known && !skipCache && Math.abs(now - known.at) < CACHE_MS) return known.spending
  const spending = calculateStorageUse(service)
  cachedStorageUse.set(service, { at: now, spending })
  spending.catch(() => cachedStorageUse.delete(service))
  return spending
}

async function calculateStorageUse({ db, settings, faults }: Service): Promise<StorageUse> {
  const [{ used }] = await db.all<{ used: number }>(
    `SELECT CAST((SELECT COALESCE(SUM(size), 0) FROM objects) + (SELECT COALESCE(SUM(size), 0) FROM uploads) + (SELECT COALESCE(SUM(bytes), 0) FROM rooms)
       AS BIGINT) AS used`,
  )
  const storageLimit = faults.quota.server_storage_bytes ?? (await readServerSettings(db)).storageLimit
  if (storageLimit !== null || settings.objects) return { used, limit: storageLimit }
  const { bavail, bsize } = await statfs(settings.data)
  return { used, limit: Math.floor(MAX_DISK_SHARE * (used + bavail * bsize)) }
}
