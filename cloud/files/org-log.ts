import type { FileRow } from '../access/access.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { type Actor, addLogEvent } from '../orgs/activity-log.ts'
import type { Service } from '../service.ts'

type LoggedFile = Pick<FileRow, 'key' | 'name' | 'main_key' | 'org_id' | 'folder_id'>

/**
 * Adds an event about a file to the log of its organisation. Call this in the transaction of the event. Does nothing
 * for private files, which have no such log, and for branches.
 */
export async function logFileEvent(
  service: Service,
  t: Db,
  actor: Actor,
  { key, name, main_key: main, org_id: orgId, folder_id: folderId }: LoggedFile,
  eventType: string,
  details: Record<string, unknown> = {},
): Promise<void> {
  if (orgId === null || main !== null) return
  const org = await firstRow(
    t.all<{ id: string; name: string }>('SELECT id, name FROM orgs WHERE id = $1', [orgId]),
  )
  if (!org) return
  const folder = await firstRow(
    t.all<{ team_id: string }>('SELECT team_id FROM folders WHERE id = $1', [folderId]),
  )
  await addLogEvent(
    service,
    t,
    org,
    actor,
    eventType,
    { type: 'file', id: key, name, key },
    details,
    folder?.team_id,
  )
}

/** Returns a folder's name for the log, or null for drafts. */
export async function folderNameOf(t: Db, id: string | null): Promise<string | null> {
  const folder = await firstRow(t.all<{ name: string }>('SELECT name FROM folders WHERE id = $1', [id]))
  return folder?.name ?? null
}

/** The columns that determine who can open a file by its link. */
const LINK_COLUMNS = ['link_access', 'org_link_access', 'proto_link_access', 'proto_org_link_access'] as const

/**
 * Logs a change of who can open a file by its link. If only the link's password or expiry date has changed, nothing is
 * logged.
 */
export async function logLinkAccessChange(
  service: Service,
  t: Db,
  actor: Actor,
  before: FileRow,
  after: FileRow,
) {
  if (LINK_COLUMNS.every((door) => before[door] === after[door])) return
  const details = Object.fromEntries(LINK_COLUMNS.map((door) => [door, after[door]]))
  await logFileEvent(service, t, actor, after, 'fig_file_link_access_change', details)
}
