/*
 * Lists, searches, creates and moves the files of an organisation. Each listing first checks the
 * caller's place in the organisation, team or folder, and passes what that check returns to the
 * query. New files from folders and drafts go through one helper, which registers the file,
 * announces it and reads it back as the caller sees it. Moving checks the destination and writes
 * the log in one transaction, and announces the change only afterwards.
 */
import { COUNTS } from '../../src/shared/cloud/limits.ts'
import type { OrgFile } from '../../src/shared/cloud/orgs/records.ts'
import type { Body } from '../../src/shared/cloud/routes.ts'
import { normalizeForSearch } from '../../src/shared/store/browse.ts'
import { requireAccessBeyondLink } from '../access/access.ts'
import { folderNameOf, logFileEvent } from '../files/org-log.ts'
import { registerFile } from '../files/register.ts'
import {
  readFoldersOfTeams,
  readTeamFolders,
  requireFolder,
  toProject,
  visibleSubfolders,
} from '../orgs/folders.ts'
import {
  filesInFolder,
  findOrgFiles,
  listTrashOfTeams,
  listVisibleContent,
  moveFileTo,
  notifyFileMoved,
  requireWritableLocation,
} from '../orgs/org-files.ts'
import { type LoggedInActor, requireOrg } from '../orgs/orgs.ts'
import { readEffectiveFolderMembers } from '../orgs/team-members.ts'
import { findTeams, requireTeam, toOrgTeam } from '../orgs/teams.ts'
import { forbidden, notFound } from '../refusal.ts'
import type { RouteGroup } from './checked-routes.ts'

/** Registers the routes for an organisation's files, which are in folders of its teams or among a member's drafts. */
export const registerOrgFiles: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /projects/:project/page', async ({ caller, params }) => {
    const { team, folders, folder } = await requireFolder(db, caller, params.project, 'read')
    return {
      project: toProject(folders, folder),
      team: toOrgTeam(team, caller.user.id),
      folders: visibleSubfolders(folders, folder.id),
      files: await filesInFolder(service, caller, team, folder),
      members: await readEffectiveFolderMembers(db, team, folders, folder),
    }
  })

  serve('GET /projects/:project/files', async ({ caller, params }) => {
    const { team, folder } = await requireFolder(db, caller, params.project, 'read')
    return { files: await filesInFolder(service, caller, team, folder) }
  })

  serve('POST /projects/:project/files', async (call) => {
    const { caller, params, body } = call
    const { team, folder } = await requireFolder(db, caller, params.project, 'edit')
    // The organisation and folder come after the spread, so the folder checked above wins over
    // anything in the body.
    return { file: await addFile(call, { ...body, orgId: team.org_id, projectId: folder.id }) }
  })

  serve('GET /orgs/:org/files', async ({ caller, params, query }) => {
    const org = await requireOrg(db, caller, params.org)
    // '20.7' gives 20, and a number above `COUNTS.page` is cut to it. A missing value, text, '0.5'
    // or a negative number gives undefined, so no limit is passed on.
    const asked = Math.trunc(Number(query.limit))
    const limit = asked > 0 ? Math.min(asked, COUNTS.page) : undefined
    return { files: (await listVisibleContent(service, caller, org.id, { limit })).files }
  })

  serve('GET /orgs/:org/search', async ({ caller, params, query }) => {
    const org = await requireOrg(db, caller, params.org)
    const wanted = normalizeForSearch(query.text?.trim() ?? '')
    // An empty text would match every name, so answer with nothing before reading any content.
    if (!wanted) return { teams: [], projects: [], files: [] }
    const isWanted = (name: string) => normalizeForSearch(name).includes(wanted)
    const found = await listVisibleContent(service, caller, org.id, { isWanted })
    const { teams, projects, files } = found
    // The three lists are cut separately, so many matching files can't push out teams or folders.
    const most = COUNTS.page
    return { teams: teams.slice(0, most), projects: projects.slice(0, most), files: files.slice(0, most) }
  })

  serve('GET /teams/:team/trash', async ({ caller, params }) => {
    const team = await requireTeam(db, caller, params.team, 'read')
    // The condition is SQL text written here, and the team's id is passed separately as its $2.
    return listTrashOfTeams(
      service,
      caller,
      [{ team, folders: await readTeamFolders(db, team) }],
      'd.team_id = $2',
      team.id,
    )
  })

  serve('GET /orgs/:org/trash', async ({ caller, params }) => {
    const { id } = await requireOrg(db, caller, params.org)
    const teams = await findTeams(db, caller.user.id, 't.org_id = $2 AND t.deleted_at IS NULL', [id])
    const byTeam = await readFoldersOfTeams(db, teams)
    // A team without folders may be missing from the map. It gets an empty one, so that its trash
    // is still listed.
    const all = teams.map((team) => ({ team, folders: byTeam.get(team.id) ?? new Map() }))
    return listTrashOfTeams(service, caller, all, 'f.org_id = $2', id)
  })

  serve('GET /orgs/:org/drafts', async ({ caller, params, query }) => {
    const org = await requireOrg(db, caller, params.org, 'member')
    // A draft is a file without a folder that belongs to the caller. Only $2 is passed here, as
    // `findOrgFiles` fills in $1 itself. The query value merely chooses between two fixed words,
    // so no user text gets into the SQL.
    const where = `f.org_id = $2 AND f.folder_id IS NULL AND f.owner_id = $1 AND f.left_by IS NULL
      AND f.trashed_at IS ${query.trashed ? 'NOT NULL' : 'NULL'}`
    return { files: await findOrgFiles(service, caller, where, [org.id]) }
  })

  serve('POST /orgs/:org/drafts', async (call) => ({
    file: await addFile(call, { ...call.body, orgId: call.params.org }),
  }))

  async function addFile(by: LoggedInActor, file: Body<'POST /files'> & { orgId: string }): Promise<OrgFile> {
    // The order matters: the file must be registered before others are told of it and before it
    // can be read back.
    await registerFile(service, by, file)
    // A draft has no project, so the list holds null instead of a folder id.
    await notifyFileMoved(service, file.key, file.orgId, [file.projectId ?? null])
    const [added] = await findOrgFiles(service, by.caller, 'f.key = $2', [file.key])
    if (!added) throw notFound()
    return added
  }

  serve('POST /files/:key/move', async (call) => {
    const { file } = call.access
    const { key, org_id: orgId, folder_id: from } = file
    const to = call.body.projectId
    // A file outside any organisation has no folders to move between.
    if (!orgId) throw forbidden()
    // Being able to edit through the link isn't enough to take a file out of its team's folder.
    requireAccessBeyondLink(call.access)
    await db.tx(async (t) => {
      // The destination is checked in the same transaction as the move. If the caller may not
      // write there, this throws and neither the move nor the log entry remains.
      const place = await requireWritableLocation(t, call.caller, { orgId, projectId: to })
      await moveFileTo(t, key, place, service.now())
      const names = { from: await folderNameOf(t, from), to: await folderNameOf(t, to) }
      // The event carries the new folder, while `names` keeps both names, the old one being gone
      // from the file by now.
      await logFileEvent(service, t, call, { ...file, folder_id: to }, 'fig_file_move', names)
    })
    // Both places are told, because the file disappears from one list and appears in the other.
    // Null stands for the drafts.
    await notifyFileMoved(service, key, orgId, [from, to])
    return {}
  })
}
