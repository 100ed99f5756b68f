import { sendToInbox } from '../comments/inbox-messages.ts'
import type { Service } from '../service.ts'
import { findLibrary, type Library, toLibraryRecord } from './library-access.ts'

/**
 * Notifies users that a library has a new version, or a new status such as "trashed". This includes all users who can
 * use the library, and all users who have opened a file that uses it. Call this after the commit.
 */
export async function notifyLibraryChanged(
  service: Service,
  library: Library,
  change: 'version' | 'status' | 'deleted',
) {
  const people = await service.db.all<{ user_id: string }>(
    `SELECT p.user_id FROM org_people p WHERE p.org_id = $1 AND p.user_id IS NOT NULL
       AND (EXISTS (SELECT 1 FROM team_members m WHERE m.email = p.email AND m.team_id = $3)
         OR (p.role <> 'guest' AND ($2 = 'org' OR p.role = 'admin'
           OR EXISTS (SELECT 1 FROM teams t WHERE t.id = $3 AND t.org_access <> 'none'))))
     UNION SELECT o.user_id FROM enabled_libraries e JOIN opened o ON o.file_key = e.file_key
       WHERE e.library_key = $4`,
    [library.org_id, library.scope, library.team_id, library.key],
  )
  const { status, latestVersion: version } = toLibraryRecord(library)
  const said = change === 'version' ? { version } : { status: change === 'deleted' ? change : status }
  const message = { t: 'library', libraryKey: library.key, ...said }
  for (const { user_id: userId } of people) sendToInbox(service, { userId, message })
}

/** Notifies all users who have opened a file that a library was added to the file or removed from it. */
export async function notifyFileLibrariesChanged(
  service: Service,
  fileKey: string,
  changedLibraryKey: string,
) {
  const found = await findLibrary(service.db, changedLibraryKey)
  if (!found) return
  const people = await service.db.all<{ user_id: string }>('SELECT user_id FROM opened WHERE file_key = $1', [
    fileKey,
  ])
  const message = { t: 'library', libraryKey: changedLibraryKey, status: toLibraryRecord(found).status }
  for (const { user_id: userId } of people) sendToInbox(service, { userId, message })
}
