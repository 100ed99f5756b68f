import type { FileRow } from '../access/access.ts'
import { revokeForbiddenSharing } from '../access/forbidden-links.ts'
import { orgAccessPolicyFor } from '../access/org-limits.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { logFileEvent } from '../files/org-log.ts'
import {
  type FolderContext,
  folderWithSubfolders,
  readTeamFolders,
  requireEditingAllowed,
  requireFolder,
  requireSeatForDesignFiles,
  requireValidParent,
  toProject,
  visibleSubfolders,
} from '../orgs/folders.ts'
import { type LoggedInActor, notifyOrgAndRecheckRights, requireOrg } from '../orgs/orgs.ts'
import {
  groupIdOf,
  inviteOrRequestApproval,
  readEffectiveFolderMembers,
  requirePrincipalEmail,
  setFolderMember,
} from '../orgs/team-members.ts'
import { type Role, requireTeam, type Team } from '../orgs/teams.ts'
import { findGroupAccess, removeGroupAccess, setGroupAccess } from '../orgs/user-groups.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import type { RouteGroup } from './checked-routes.ts'
import { markInviteesNotEmailed } from './emails.ts'
import { notifyAfterInvitation } from './guest-invitations.ts'

/** Registers the routes for folders of teams. Routes call these folders "projects". */
export const registerFolders: RouteGroup = (serve, service) => {
  const { db } = service

  const notifyFoldersChanged = (team: Team, parentId: string | null) =>
    notifyOrgAndRecheckRights(service, team.org_id, {
      what: 'projects',
      teamId: team.id,
      ...(parentId && { parentId }),
    })
  const readProject = async ({ caller }: LoggedInActor, id: string) => {
    const { folders, folder } = await requireFolder(db, caller, id, 'read')
    return { project: toProject(folders, folder) }
  }
  const members = ({ team, folders, folder }: FolderContext) =>
    readEffectiveFolderMembers(db, team, folders, folder)

  serve('GET /teams/:team/projects', async ({ caller, params, query }) => {
    const team = await requireTeam(db, caller, params.team, 'read')
    const folders = await readTeamFolders(db, team)
    const parent = query.parent ?? null
    if (parent !== null && (!folders.get(parent)?.role || folders.get(parent)?.gone)) throw notFound()
    return { projects: visibleSubfolders(folders, parent) }
  })

  serve('POST /teams/:team/projects', async (call) => {
    const { caller, params, body } = call
    const { name, parentId = null, access = 'inherited' } = body
    const id = randomCharacters(20)
    const team = await db.tx(async (t) => {
      const team = await requireTeam(t, caller, params.team, 'read')
      await requireEditingAllowed(t, team)
      requireValidParent(team, await readTeamFolders(t, team), parentId)
      await t.all(
        `INSERT INTO folders (id, team_id, parent_id, name, access, created_at) VALUES ($1, $2, $3, $4, $5, $6)`,
        [id, team.id, parentId, name.trim(), access, service.now()],
      )
      // The user who creates a limited folder must be a member of it, or they would have no access.
      if (access === 'limited') await setFolderMember(t, id, team.email, 'editor')
      return team
    })
    await notifyFoldersChanged(team, parentId)
    return readProject(call, id)
  })

  serve('GET /projects/:project', (call) => readProject(call, call.params.project))

  serve('PATCH /projects/:project', async (call) => {
    const place = await db.tx(async (t) => {
      const place = await requireFolder(t, call.caller, call.params.project, 'edit')
      const { folder, team } = place
      const access = call.body.access ?? folder.access
      await t.all('UPDATE folders SET name = $2, access = $3 WHERE id = $1', [
        folder.id,
        call.body.name?.trim() ?? folder.name,
        access,
      ])
      if (access === 'limited' && folder.access !== access)
        await setFolderMember(t, folder.id, team.email, 'editor')
      return place
    })
    await notifyFoldersChanged(place.team, place.folder.parent_id)
    return readProject(call, place.folder.id)
  })

  serve('POST /projects/:project/move', async (call) => {
    const { caller, params, body } = call
    const { from, to, parentId } = await db.tx(async (t) => {
      const from = await requireFolder(t, caller, params.project, 'edit')
      await requireSeatForDesignFiles(t, from)
      const to = await requireTeam(t, caller, body.teamId, 'read')
      if (to.org_id !== from.team.org_id)
        throw new Refusal('invalid', 'Folders stay in their organization', { field: 'teamId' })
      const parentId = body.parentId ?? null
      const moved = folderWithSubfolders(from.folders, from.folder.id)
      if (moved.some(({ id }) => id === parentId))
        throw new Refusal('invalid', 'A folder can’t be moved into itself', { field: 'parentId' })
      const height = Math.max(...moved.map(({ depth }) => depth)) - from.folder.depth + 1
      requireValidParent(
        to,
        to.id === from.team.id ? from.folders : await readTeamFolders(t, to),
        parentId,
        height,
      )
      // The other team's workspace may allow more links. Links that were blocked until now must not start to work
      // there.
      const old = { org_id: to.org_id, folder_id: from.folder.id }
      const rules = to.id === from.team.id ? null : (await orgAccessPolicyFor(t, old, ''))?.settings
      for (const { id } of moved) {
        if (rules) await revokeForbiddenSharing(t, rules, service.now(), 'folder_id = $1', [id])
        await t.all('UPDATE folders SET team_id = $2 WHERE id = $1', [id, to.id])
      }
      await t.all('UPDATE folders SET parent_id = $2 WHERE id = $1', [from.folder.id, parentId])
      return { from, to, parentId }
    })
    await notifyFoldersChanged(from.team, from.folder.parent_id)
    await notifyFoldersChanged(to, parentId)
    return readProject(call, params.project)
  })

  const setTrashed = async ({ team, folder }: FolderContext, at: number | null) => {
    await db.all('UPDATE folders SET trashed_at = $2 WHERE id = $1', [folder.id, at])
    await notifyFoldersChanged(team, folder.parent_id)
  }

  serve('POST /projects/:project/trash', async ({ caller, params }) => {
    const place = await requireFolder(db, caller, params.project, 'edit', true)
    if (place.folder.gone) throw new Refusal('already', 'This folder is in the trash')
    await requireSeatForDesignFiles(db, place)
    await setTrashed(place, service.now())
    return {}
  })

  serve('POST /projects/:project/restore', async (call) => {
    const place = await requireTrashedFolder(call)
    // A folder can't be restored while its parent is in the trash. It would appear at the top of the team, where people
    // could open it who had no access to the parent.
    if (place.folders.get(place.folder.parent_id ?? '')?.gone)
      throw new Refusal('invalid', 'Restore the folder around this one first')
    await setTrashed(place, null)
    return readProject(call, place.folder.id)
  })

  serve('DELETE /projects/:project', async (call) => {
    const place = await requireTrashedFolder(call)
    await requireSeatForDesignFiles(db, place)
    const { team, folders, folder } = place
    const deleted = await db.tx(async (t) => {
      const deleted: FileRow[] = []
      for (const { id } of folderWithSubfolders(folders, folder.id)) {
        const files = await t.all<FileRow>(
          'UPDATE files SET deleted_at = $2 WHERE folder_id = $1 AND deleted_at IS NULL RETURNING *',
          [id, service.now()],
        )
        for (const file of files) await logFileEvent(service, t, call, file, 'fig_file_permanent_delete')
        deleted.push(...files)
        await t.all('DELETE FROM folder_members WHERE folder_id = $1', [id])
        await t.all('DELETE FROM group_places WHERE place_id = $1', [id])
        await t.all('DELETE FROM folders WHERE id = $1', [id])
      }
      for (const { key } of deleted) await markRightsChanged(t, `file:${key}`)
      return deleted
    })
    for (const { key } of deleted) recheckRights(service, `file:${key}`)
    await notifyFoldersChanged(team, folder.parent_id)
    return {}
  })

  async function requireTrashedFolder({
    caller,
    params,
  }: LoggedInActor & { params: { project: string } }): Promise<FolderContext> {
    const place = await requireFolder(db, caller, params.project, 'edit', true)
    if (place.folder.trashed_at === null) throw new Refusal('invalid', 'This folder isn’t in the trash')
    return place
  }

  serve('GET /projects/:project/members', async ({ caller, params }) => ({
    members: await members(await requireFolder(db, caller, params.project, 'read')),
  }))

  serve('PUT /projects/:project/members', async (call) => {
    const { caller, params, body } = call
    if (body.email === undefined) return setGroupRole(call, body.groupId ?? '', body.role)
    const email = body.email.toLowerCase()
    const { place, org, entry, known } = await db.tx(async (t) => {
      const place = await requireFolder(t, caller, params.project, 'edit')
      const org = await requireOrg(t, caller, place.team.org_id)
      const { id, name } = place.folder
      const resource = { type: 'project' as const, id, name }
      const entry = await inviteOrRequestApproval(service, t, org, call, email, { role: body.role, resource })
      const known = await t.all('SELECT role FROM folder_members WHERE folder_id = $1 AND email = $2', [
        id,
        email,
      ])
      if (typeof entry === 'string') await setFolderMember(t, id, email, body.role)
      return { place, org, entry, known }
    })
    const { id, name } = place.folder
    const invited = { type: 'project' as const, id, name, role: body.role }
    const news = known.length === 0 ? invited : undefined
    const isTold = await notifyAfterInvitation(service, call, org, email, entry, news)
    await notifyFoldersChanged(place.team, place.folder.id)
    const there = markInviteesNotEmailed(await members(place), isTold ? [] : [email])
    return { members: there, ...(typeof entry === 'object' && { asked: true }) }
  })

  serve('PATCH /projects/:project/members/:principal', async (call) => {
    const groupId = groupIdOf(call.params.principal)
    if (groupId !== null) return setGroupRole(call, groupId, call.body.role, true)
    const { place, email } = await requireChangeableMember(call)
    await setFolderMember(db, place.folder.id, email, call.body.role)
    await notifyFoldersChanged(place.team, place.folder.id)
    return { members: await members(place) }
  })

  serve('DELETE /projects/:project/members/:principal', async (call) => {
    const groupId = groupIdOf(call.params.principal)
    if (groupId !== null) return setGroupRole(call, groupId, null, true)
    const { place, email } = await requireChangeableMember(call, true)
    await db.all('DELETE FROM folder_members WHERE folder_id = $1 AND email = $2', [place.folder.id, email])
    await notifyFoldersChanged(place.team, place.folder.id)
    return { members: email === place.team.email ? [] : await members(place) }
  })

  /** Sets what a user group may do in a folder. If `role` is null, the group loses its access. */
  async function setGroupRole(
    { caller, params }: LoggedInActor & { params: { project: string } },
    groupId: string,
    role: Role | null,
    isKnown = false,
  ) {
    const place = await requireFolder(db, caller, params.project, 'edit')
    const { team, folder } = place
    // Guests can't see which groups and people are in the organisation.
    if (team.org_role === 'guest') throw forbidden()
    if (isKnown && !(await findGroupAccess(db, folder.id, groupId))) throw notFound()
    await db.tx(async (t) => {
      if (role) await setGroupAccess(t, team.org_id, folder.id, groupId, { role })
      else await removeGroupAccess(t, folder.id, groupId)
    })
    await notifyFoldersChanged(team, folder.id)
    return { members: await members(place) }
  }

  /**
   * Returns a folder's member whom the caller may change or remove. This requires the right to edit the folder, except
   * that all members may remove themselves (`leaving`).
   */
  async function requireChangeableMember(
    { caller, params }: LoggedInActor & { params: { project: string; principal: string } },
    leaving = false,
  ) {
    const place = await requireFolder(db, caller, params.project, 'read')
    const email = await requirePrincipalEmail(db, place.team.org_id, params.principal)
    if (!(leaving && email === place.team.email)) await requireFolder(db, caller, params.project, 'edit')
    const own = await db.all('SELECT role FROM folder_members WHERE folder_id = $1 AND email = $2', [
      place.folder.id,
      email,
    ])
    if (own.length === 0) throw notFound()
    return { place, email }
  }
}
