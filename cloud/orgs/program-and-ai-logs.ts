import { randomUUID } from 'node:crypto'
import type { DeveloperLogEntry } from '../../src/shared/cloud/orgs/identity-records.ts'
import type { Caller } from '../accounts/sessions.ts'
import { type Db, placeholders } from '../engines/db.ts'
import type { Service } from '../service.ts'
import { readStatePart } from './org-state.ts'
import { type LoggedInActor, type Org, orgSettingsOf } from './orgs.ts'

/**
 * These logs show admins the requests of external programs to the organisation's files, and users' prompts to an AI.
 * They are only written if the organisation has turned them on.
 */

const DAY_MS = 24 * 60 * 60 * 1000
/** How long entries are kept in each table, in ms */
const RETENTION_MS = { dev_log: 30 * DAY_MS, prompts: 90 * DAY_MS } as const
/** Maximum number of entries to read. The admin console can't search in older ones. */
const MAX_READ_ENTRIES = 20_000

interface LoggedRequest {
  event: string
  fileKey: string
  at: number
}

/** Logs the requests of a program to files of the organisation. Requests to other files are ignored. */
export async function logApiRequests(
  service: Service,
  org: Pick<Org, 'id'>,
  { caller, ip }: Omit<LoggedInActor, 'client'>,
  requests: readonly LoggedRequest[],
  source: 'mcp_server' | 'rest_api',
  token: { name: string | null; type: string } = { name: null, type: 'session' },
): Promise<void> {
  const { db } = service
  if (requests.length === 0 || !(await readStatePart(db, org.id, 'governance')).governancePlus) return
  const names = await readFileNames(
    db,
    org.id,
    requests.map(({ fileKey }) => fileKey),
  )
  const { id, name, email } = caller.user
  const now = service.now()
  await db.tx(async (t) => {
    for (const { event, fileKey, at } of requests) {
      const fileName = names.get(fileKey)
      if (fileName === undefined) continue
      // The client's clock may be wrong. Replace times in the future or more than a day ago.
      const time = at > now || at < now - DAY_MS ? now : at
      const entry: DeveloperLogEntry = {
        uuid: randomUUID(),
        timestamp: new Date(time).toISOString(),
        action: { event_name: event, event_source: source },
        actor: {
          user_id: id,
          user_name: name || null,
          user_email: email,
          token_name: token.name,
          token_type: token.type,
        },
        resource: { id_or_key: fileKey, name: fileName, type: 'file', org_id: org.id },
        context: { ip_address: ip, city: '', country_region: '', country: '' },
      }
      await t.all('INSERT INTO dev_log (id, org_id, at, entry) VALUES ($1, $2, $3, $4)', [
        entry.uuid,
        org.id,
        time,
        JSON.stringify(entry),
      ])
    }
  })
}

async function readFileNames(
  db: Db,
  orgId: string,
  fileKeys: readonly string[],
): Promise<Map<string, string>> {
  const wanted = [...new Set(fileKeys)]
  const rows = await db.all<{ key: string; name: string }>(
    `SELECT key, name FROM files WHERE org_id = $1 AND key IN ${placeholders(wanted.length, 2)}`,
    [orgId, ...wanted],
  )
  return new Map(rows.map(({ key, name }) => [key, name]))
}

/** Returns the latest logged requests of programs, the newest first. */
export async function readApiRequestLog(db: Db, orgId: string): Promise<DeveloperLogEntry[]> {
  const rows = await db.all<{ entry: string }>(
    'SELECT entry FROM dev_log WHERE org_id = $1 ORDER BY at DESC, id LIMIT $2',
    [orgId, MAX_READ_ENTRIES],
  )
  return rows.map(({ entry }) => JSON.parse(entry))
}

/** Stores a user's prompt to an AI, if the organisation has turned on the setting `discovery`. */
export async function logAiPrompt(
  service: Service,
  org: Org,
  { user }: Caller,
  { fileKey, text, feature }: { fileKey: string; text: string; feature: string },
): Promise<void> {
  const { db } = service
  if (!orgSettingsOf(org).discovery || !(await readStatePart(db, org.id, 'governance')).governancePlus) return
  if (!(await readFileNames(db, org.id, [fileKey])).has(fileKey)) return
  await db.all(
    `INSERT INTO prompts (id, org_id, user_id, file_key, feature, text, at)
     VALUES ($1, $2, $3, $4, $5, $6, $7)`,
    [randomUUID(), org.id, user.id, fileKey, feature, text, service.now()],
  )
}

export async function deleteOldLogs({ db, now }: Pick<Service, 'db' | 'now'>): Promise<void> {
  for (const [table, ms] of Object.entries(RETENTION_MS))
    await db.all(`DELETE FROM ${table} WHERE at <= $1`, [now() - ms])
}
