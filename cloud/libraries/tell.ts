/*
 * Finds the users whom a library's change concerns and puts one message in the inbox of each;
 * UNION removes users found both ways.
 */
import { tellInbox } from '../comments/tell.ts'
import type { Service } from '../service.ts'
import { type Library, recordOf } from './library.ts'

/** After the commit, to everybody who may use the library or does: a new version, or that it went. */
export async function tellLibrary(service: Service, library: Library, isNew = false) {
  const people = await service.db.all<{ user_id: string }>(
    `SELECT p.user_id FROM org_people p WHERE p.org_id = $1 AND p.user_id IS NOT NULL AND p.role <> 'guest'
       AND ($2 = 'org' OR p.role = 'admin'
         OR EXISTS (SELECT 1 FROM team_members m WHERE m.email = p.email AND m.team_id = $3)
         OR EXISTS (SELECT 1 FROM teams t WHERE t.id = $3 AND t.org_access <> 'none'))
     UNION SELECT o.user_id FROM enabled_libraries e JOIN opened o ON o.file_key = e.file_key
       WHERE e.library_key = $4`,
    [library.org_id, library.scope, library.team_id, library.key],
  )
  // recordOf reports a library in the trash as 'trashed', whatever its own status column says.
  const { status, latestVersion: version } = recordOf(library)
  // A new version is told by its number alone, any other change by its status.
  const message = { t: 'library', libraryKey: library.key, ...(isNew ? { version } : { status }) }
  for (const { user_id: userId } of people) tellInbox(service, { userId, message })
}
