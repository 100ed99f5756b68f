/*
 * Builds the object through which callers work with teams' folders, their members and their files.
 * Reads mostly use the service's cache, and file lists are completed afterwards with local copies
 * and new files that still wait for upload. Changes go to the service first; then
 * `foldersChanged`, `membersChanged` or the file list helpers bring the cache in line and pages
 * are notified. Operations on several files share `requestForEachFile`, whose callback receives
 * the finished keys. `moveLocalFile` takes a file that exists only on this device into an
 * organisation, uploading its content if necessary.
 */
import type { OrgFile } from '../../shared/cloud/orgs/records.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  type OrgMember,
  type OrgProject,
  type ProjectsRepository,
  StoreError,
} from '../../shared/store/index.ts'
import { refusalCode } from '../cloud/refusals.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { folderListKey } from './cache.ts'
import { requireField } from './cached-requests.ts'
import {
  checkMemberRole,
  checkOrgName,
  inviteeOf,
  isText,
  matchingOption,
  notFoundError,
  toStringList,
} from './check-arguments.ts'
import { createOrgFile, isPendingUpload, withNewLocalFiles } from './new-files.ts'
import type { OrgService } from './service.ts'
import { reloadListsAfterRestore, requestForEachFile, updateFileLists } from './update-file-lists.ts'

const byName = (a: { name: string }, b: { name: string }) => a.name.localeCompare(b.name)

/** Creates the interface for teams' folders and the files in them. */
export function createProjectsRepository(service: OrgService): ProjectsRepository {
  const { cloud, host } = service
  const { client } = cloud
  const at = (id: unknown) => ({ params: { project: String(id) } })

  /** Updates the cache after a folder was created, changed, moved or deleted. `folder` is null if it was deleted. */
  async function foldersChanged(
    teamId: string,
    parentId: string | null,
    id: string,
    folder: OrgProject | null,
  ): Promise<void> {
    const { account } = await service.loadSession()
    // Lets later calls that have only the folder's id find its team and organisation, also for a
    // folder that was just created or moved.
    if (folder) account.rememberFolders([folder])
    // Removes the folder from each cached list that contains it, then inserts the new record where
    // it now belongs. This one path covers creating, renaming, moving and deleting. If the team's
    // organisation isn't known, the cache stays untouched, but the event is still emitted.
    service.markChanged(account, account.orgOfTeam(teamId), (cache) => {
      for (const [list, folders] of Object.entries(cache.projects))
        if (folders.some((each) => each.id === id))
          cache.projects[list] = folders.filter((each) => each.id !== id)
      // The loop above has already taken the folder out of the lists, so only its own entry is
      // left to delete.
      if (!folder) return void delete cache.project[id]
      // The record and the list entry are separate clones, so changing one, or the object returned
      // to the caller, doesn't affect the other.
      cache.project[id] = structuredClone(folder)
      // A list that isn't cached is skipped. Creating it here with just this folder would make it
      // look like the complete list.
      cache.projects[folderListKey(folder.teamId, folder.parentId)]?.push(structuredClone(folder))
      // The folder was appended at the end, so the order by name has to be restored, also after a
      // rename.
      cache.projects[folderListKey(folder.teamId, folder.parentId)]?.sort(byName)
    })
    service.emit({ type: 'projects.changed', teamId, parentId })
  }
  // Takes the team and parent from the service's record rather than from the request, so after a
  // move the event names the new place.
  const withRecord = async (answer: { project: OrgProject }): Promise<OrgProject> => {
    const project = requireField(answer.project)
    await foldersChanged(project.teamId, project.parentId, project.id, project)
    return project
  }
  // Adds files that wait for upload to a folder's list. This happens after the cached read, so
  // they never enter the cache. If the folder's organisation isn't known, only the service's files
  // are returned.
  async function withWaitingIn(projectId: string, files: readonly OrgFile[]): Promise<OrgFile[]> {
    const orgId = (await service.loadSession()).account.orgOfProject(projectId)
    const listed = await service.withLocalCopies(files)
    return orgId ? withNewLocalFiles(service, { orgId, projectId }, listed) : listed
  }
  // The team is needed only to update the cache, so a failed lookup gives null and doesn't stop
  // the folder from being moved or trashed.
  const teamBefore = (id: string) => service.teamOfProject(id).catch(() => null)

  // Inviting, changing and removing a member all end here. The answer contains the folder's
  // members after the change, so it replaces the cached list instead of being merged into it.
  async function membersChanged(id: string, answer: { members: OrgMember[] }): Promise<OrgMember[]> {
    const { account } = await service.loadSession()
    const members = requireField(answer.members)
    service.markChanged(account, account.orgOfProject(id), (cache) => {
      cache.projectMembers[id] = structuredClone(members)
    })
    const teamId = account.teamOfProject(id)
    // Without a known team no event can be addressed, but the caller still gets the members.
    if (teamId) service.emit({ type: 'projects.changed', teamId, parentId: id })
    return members
  }

  return {
    // A parent that isn't text is read as null, which selects the folders directly in the team.
    list: (teamId, parentId) =>
      service.read((reads) => reads.folders(String(teamId), isText(parentId) ? parentId : null)),
    get: (id) => service.read((reads) => reads.folder(String(id))),
    async page(id) {
      const page = await service.read((reads) => reads.folderPage(String(id)))
      return { ...page, files: await withWaitingIn(String(id), page.files) }
    },
    members: (id) => service.read((reads) => reads.folderMembers(String(id))),

    async create(teamId, input) {
      const { parentId } = input ?? {}
      const access = matchingOption(input?.access, 'inherited', 'limited')
      const body = {
        name: checkOrgName(input?.name, 'folder'),
        ...(isText(parentId) && { parentId }),
        ...(access && { access }),
      }
      return withRecord(
        await client.call('POST /teams/:team/projects', { params: { team: String(teamId) }, body }),
      )
    },
    async update(id, patch) {
      const access = matchingOption(patch?.access, 'inherited', 'limited')
      const body = {
        ...(patch?.name !== undefined && { name: checkOrgName(patch.name, 'folder') }),
        ...(access && { access }),
      }
      return withRecord(await client.call('PATCH /projects/:project', { ...at(id), body }))
    },
    async move(id, to) {
      // Has to run before the move. For a folder the account doesn't know, the lookup asks the
      // service, which would afterwards name the new team.
      const before = await teamBefore(String(id))
      const { project } = await client.call('POST /projects/:project/move', {
        ...at(id),
        body: { teamId: String(to?.teamId ?? ''), parentId: isText(to?.parentId) ? to.parentId : null },
      })
      // A move from team A to team B needs two events, and this call sends the one for A.
      // `withRecord` sends the one for B, which is enough for a move within one team. The old
      // parent isn't looked up, so the event for A has null there.
      if (before && before !== requireField(project).teamId)
        await foldersChanged(before, null, project.id, project)
      return withRecord({ project })
    },
    async trash(id) {
      const teamId = await teamBefore(String(id))
      await client.call('POST /projects/:project/trash', at(id))
      // If the team couldn't be found, the folder is still in the trash, but no cached list is
      // changed and no event is sent.
      if (teamId) await foldersChanged(teamId, null, String(id), null)
    },
    restore: async (id) => withRecord(await client.call('POST /projects/:project/restore', at(id))),
    async deleteForever(id) {
      await client.call('DELETE /projects/:project', at(id))
      // Uses only what the account remembers. `service.teamOfProject` could ask the service for a
      // folder that has just been deleted.
      const teamId = (await service.loadSession()).account.teamOfProject(String(id))
      if (teamId) await foldersChanged(teamId, null, String(id), null)
    },

    async invite(id, invitation) {
      const body = { ...inviteeOf(invitation ?? {}), role: checkMemberRole(invitation?.role) }
      return membersChanged(
        String(id),
        await client.call('PUT /projects/:project/members', { ...at(id), body }),
      )
    },
    async setMember(id, principal, role) {
      const answer = await client.call('PATCH /projects/:project/members/:principal', {
        params: { project: String(id), principal: String(principal) },
        body: { role: checkMemberRole(role) },
      })
      return membersChanged(String(id), answer)
    },
    async removeMember(id, principal) {
      const params = { project: String(id), principal: String(principal) }
      return membersChanged(
        String(id),
        await client.call('DELETE /projects/:project/members/:principal', { params }),
      )
    },

    async files(id) {
      const files = await service.read((reads, account) =>
        reads.files(account.orgOfProject(String(id)), String(id)),
      )
      return withWaitingIn(String(id), files)
    },
    async createFile(given, input) {
      const projectId = String(given)
      // The team has to be known before its organisation can be found. Both lookups try what the
      // account remembers first and turn to the service's data only for unknown ids.
      const teamId = await service.teamOfProject(projectId)
      const orgId = await service.findOrgOfTeam(teamId)
      return createOrgFile(service, input ?? {}, { orgId, teamId, projectId })
    },

    async moveFiles(keys, to) {
      // Without a target folder, `projectId` is null and the files go to the drafts; `teamId` and
      // `orgId` then stay null too.
      const projectId = isText(to?.projectId) ? to.projectId : null
      const teamId = projectId && (await service.teamOfProject(projectId))
      // The target is resolved once, before the first request, so an unknown folder fails the call
      // before any file is moved.
      const orgId = teamId && (await service.findOrgOfTeam(teamId))
      const move = async (key: string) => {
        await client.call('POST /files/:key/move', { params: { key }, body: { projectId } })
        const copy = cloud.localCopyOf(key)
        const space = copy && host.getMeta(copy)?.space
        // Only a local copy that already has a place in an organisation is updated. A move to the
        // drafts names no organisation, so the file keeps its own: a file of `o1` moved with
        // `projectId` null stays in `o1`.
        if (space) await host.setFileSpace(copy, { orgId: orgId ?? space.orgId, key, teamId, projectId })
      }
      await requestForEachFile(toStringList(keys), move, (done) =>
        updateFileLists(service, done, { to: projectId }),
      )
    },

    async moveLocalFile(fileKey, given, content) {
      const { snapshot, headSeq, duplicateOf } = content ?? {}
      // Checked before any lookup or request, because the upload below needs both values.
      if (!(snapshot instanceof Uint8Array) || !Number.isInteger(headSeq))
        throw invalidInputError('moving a file needs its snapshot and head seq')
      const meta = host.getMeta(String(fileKey))
      if (!meta) throw notFoundError(t('No such file'))
      // Files with a `space` already belong to an organisation and are moved by `moveFiles`.
      if (meta.space) throw invalidInputError(t('This file is in an organization already'))
      const projectId = String(given)
      const teamId = await service.teamOfProject(projectId)
      const orgId = await service.findOrgOfTeam(teamId)
      // Fetched before the upload, so that the cache change in `placed` goes to the account that
      // started the move, even if the user changes meanwhile.
      const { account } = await service.loadSession()
      // Records the new place on this device first, then drops the folder's cached list and
      // notifies pages, so that pages which reload find the local copy in its new folder.
      const placed = async (key: string) => {
        await host.setFileSpace(meta.fileKey, { orgId, key, teamId, projectId })
        service.markChanged(account, orgId, ({ files }) => delete files[projectId])
        service.emit({ type: 'files.changed', orgId, projectId })
      }
      const shared = await cloud.keyAfterUpload(meta.fileKey)
      // A file that already has a key from an earlier upload keeps it and is only registered with
      // the service. Otherwise it gets a new key and its content is uploaded too.
      const key = shared ?? cloud.newRoomKey(meta.fileKey)
      // During an upload, the `name` passed to the callback comes after these fields and so
      // replaces `meta.name`.
      const body = { name: meta.name, editorType: meta.editorType, orgId, projectId }
      try {
        if (shared !== null) await client.call('POST /files', { body: { key, ...body } })
        else
          await cloud.uploadFile(
            meta.fileKey,
            key,
            (key, name) =>
              client.call('POST /files', {
                body: { key, ...body, name, ...(duplicateOf && { duplicateOf: String(duplicateOf) }) },
              }),
            { snapshot, headSeq: headSeq! },
          )
      } catch (error) {
        // The service has already created the file and only its content is outstanding, so it is
        // placed as after a success. The caller still receives the error. After other errors
        // `placed` isn't called, so the file gets no place in the organisation.
        if (isPendingUpload(error)) await placed(key)
        throw error
      }
      await placed(key)
      // Asks the service directly, because `service.read` may answer with an outdated list that
      // lacks the moved file. The record found by key then gets this device's `fileKey`.
      const { files } = await client.call('GET /projects/:project/files', at(projectId))
      const moved: OrgFile | undefined = files?.find((file) => file.key === key)
      if (!moved) throw new StoreError('not-found', t("The moved file isn't in the folder"))
      return { ...moved, fileKey: meta.fileKey }
    },

    trashFiles: (keys) =>
      requestForEachFile(
        toStringList(keys),
        (key) => client.call('POST /files/:key/trash', { params: { key } }),
        (done) => updateFileLists(service, done),
      ),
    // The keys don't tell which folders the files return to, so the lists are loaded again instead
    // of being edited as in `trashFiles`.
    restoreFiles: (keys) =>
      requestForEachFile(
        toStringList(keys),
        (key) => client.call('POST /files/:key/restore', { params: { key } }),
        (done) => reloadListsAfterRestore(service, done),
      ),
    deleteFilesForever: (keys) =>
      requestForEachFile(
        toStringList(keys),
        async (key) => {
          try {
            await client.call('DELETE /files/:key', { params: { key } })
          } catch (error) {
            // another user has restored the file, so the cached lists must be loaded again
            if (refusalCode(error) === 'not_trashed') await reloadListsAfterRestore(service, [key])
            // Thrown again even after the reload, so that a refused deletion isn't counted as
            // done.
            throw error
          }
        },
        (done) => updateFileLists(service, done),
      ),
    async trashed(team) {
      // Like other trash lists, this one isn't cached, so it needs a signed-in user and a
      // reachable service. Lists that the answer lacks become empty.
      service.requireSession()
      const { projects = [], files = [] } = await client.call('GET /teams/:team/trash', {
        params: { team: String(team) },
      })
      return { projects, files: await service.withLocalCopies(files) }
    },
  }
}
