import { statfs } from 'node:fs/promises'
import type { SIGNUP_MODES } from '../../src/shared/cloud/limits.ts'
import { type Db, one } from '../engines/db.ts'
import type { Service } from '../service.ts'
import { isPrivate } from '../settings.ts'

/** What those who run the service settled for all of it. */
interface ServerSettings {
  /** Null until somebody chose: whoever is at this computer may sign up then, others when they are invited. */
  signupMode: (typeof SIGNUP_MODES)[number] | null
  /** Addresses in lower case that count as invited. */
  allowlist: string[]
  /** Bytes that everything stored may take; null: most of the disk. */
  storageLimit: number | null
}

export async function serverSettings(db: Db): Promise<ServerSettings> {
  const row = await one(db.all<{ value: string }>("SELECT value FROM server_parts WHERE part = 'settings'"))
  return { signupMode: null, allowlist: [], storageLimit: null, ...(row && JSON.parse(row.value)) }
}

/** Run it in a transaction: two operators may change two things at once. */
export async function changeServer(
  t: Db,
  change: (now: ServerSettings) => Partial<ServerSettings>,
): Promise<ServerSettings> {
  const before = await serverSettings(t)
  const settings = { ...before, ...change(before) }
  await t.all(
    `INSERT INTO server_parts (part, value) VALUES ('settings', $1)
     ON CONFLICT (part) DO UPDATE SET value = excluded.value`,
    [JSON.stringify(settings)],
  )
  return settings
}

export const signupModeOf = (service: Service, { signupMode }: Pick<ServerSettings, 'signupMode'>) =>
  signupMode ?? (isPrivate(service.settings) ? 'open' : 'invite')

export const isInvited = async (db: Db, email: string): Promise<boolean> => {
  const invited = await db.all(
    `SELECT file_key FROM members WHERE email = $1 AND user_id IS NULL
     UNION ALL SELECT file_key FROM prototype_members WHERE email = $1 AND user_id IS NULL
     UNION ALL SELECT org_id FROM org_people WHERE email = $1 AND user_id IS NULL LIMIT 1`,
    [email],
  )
  return invited.length > 0
}

/** `near`: whoever asks sits at this computer. */
export async function maySignUp({ db }: Service, email: string, near: boolean): Promise<boolean> {
  const { signupMode, allowlist } = await serverSettings(db)
  if (signupMode === 'closed') return false
  if (signupMode === 'open' || (signupMode === null && near)) return true
  const address = email.toLowerCase()
  return allowlist.includes(address) || isInvited(db, address)
}

/** Of what is free for the service on its disk. */
const SHARE = 0.9
/** ms that a count serves. */
const COUNTED = 60_000

export interface Spending {
  used: number
  /** Null where there is none: a bucket grows. */
  limit: number | null
}

const counts = new WeakMap<Service, { at: number; spending: Promise<Spending> }>()

/** What everything stored takes, and may take. */
export function spendingOf(service: Service, anew = false): Promise<Spending> {
  const known = counts.get(service)
  const now = service.now()
  if (known && !anew && Math.abs(now - known.at) < COUNTED) return known.spending
  const spending = count(service)
  counts.set(service, { at: now, spending })
  spending.catch(() => counts.delete(service))
  return spending
}

async function count({ db, settings, faults }: Service): Promise<Spending> {
  const [{ used }] = await db.all<{ used: number }>(
    `SELECT CAST((SELECT COALESCE(SUM(size), 0) FROM objects) + (SELECT COALESCE(SUM(size), 0) FROM uploads) + (SELECT COALESCE(SUM(bytes), 0) FROM rooms)
       AS BIGINT) AS used`,
  )
  const storageLimit = faults.quota.server_storage_bytes ?? (await serverSettings(db)).storageLimit
  if (storageLimit !== null || settings.objects) return { used, limit: storageLimit }
  const { bavail, bsize } = await statfs(settings.data)
  return { used, limit: Math.floor(SHARE * (used + bavail * bsize)) }
}
