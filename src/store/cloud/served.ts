import { t } from '../../shared/i18n/index.ts'
import { requireExport } from '../../shared/store/export-access.ts'
import { type ItemSelection, StoreError, type StoreRepositories } from '../../shared/store/index.ts'
import { orgLibrariesRepository } from '../libraries/org/repository.ts'
import { routedLibraries } from '../libraries/router.ts'
import { notificationsApi } from '../notifications/service.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { trashContents } from '../workspace/repository.ts'
import { draftsRepository, multiplayerRepository } from './calls/repository.ts'
import { withRoomVersions } from './calls/room-versions.ts'
import type { Cloud } from './cloud.ts'

/** The store's calls, with what the cloud has to hear of them or do first. */
export function servedWithCloud(
  api: StoreRepositories,
  cloud: Cloud,
  ws: WorkspaceModel,
  owner?: object,
): StoreRepositories {
  const { drafts, copies, labels, thumbnails, orgs } = cloud
  const { files, workspace } = api
  const multiplayer = multiplayerRepository(cloud, owner)
  /** A store that has just started hasn't heard yet who is here. */
  const seated = async (fileKey: string) => {
    const file = ws.files.get(fileKey)
    if (file && ws.isForeign(file)) await cloud.seat.told()
  }
  /** A file's document may still be on its way, or only in the cloud. Somebody else's of this computer stays closed. */
  const here = async (fileKey: string) => {
    await copies.settled(fileKey)
    await seated(fileKey)
    requireOwn(fileKey)
    await drafts.ensureLocal(fileKey)
    requireOwn(fileKey)
  }
  const requireOwn = (fileKey: string) => {
    if (ws.files.has(fileKey)) ws.ownMeta(fileKey)
    // with a link its page says why
    if (ws.isLost(fileKey) && !cloud.links.record(fileKey))
      throw new StoreError('forbidden', t('You don’t have access to this file any more.'))
  }
  /** A branch is compared with its main file, which may have left this computer since. */
  const withMain = async (branchFileKey: string) => {
    const main = ws.files.get(branchFileKey)?.branch?.mainFileKey
    if (main && ws.files.has(main)) await here(main)
  }
  /** Before a copy leaves the file. */
  const copying = async (fileKey: string) => {
    await here(fileKey)
    await requireExport({ workspace, multiplayer }, fileKey)
  }
  /** The same where the copy is of the file as it is now: others may have worked in it since this computer saw it. */
  const copyingNow = async (fileKey: string) => {
    await here(fileKey)
    const aged = await cloud.visits.catchUp(fileKey)
    await requireExport({ workspace, multiplayer }, fileKey)
    return aged
  }
  /** The service can't be told of others' files by this account. */
  const filesOf = ({ files = [], folders = [] }: ItemSelection) =>
    [...ws.files.values()]
      .filter((file) => !ws.isForeign(file))
      .filter(
        ({ fileKey, folderId }) =>
          files.includes(fileKey) || ws.tree.path(folderId).some(({ id }) => folders.includes(id)),
      )
      .map(({ fileKey }) => fileKey)
  /** What goes to the trash with its folder and comes back with it: not what was thrown away by itself. */
  const withFolders = ({ files = [], folders }: ItemSelection) =>
    filesOf({ folders }).filter((key) => !files.includes(key) && ws.getMeta(key).trashedAt === null)
  /** Their copies here go with them. */
  const deleting = async ({ files, folders }: Required<ItemSelection>) => {
    const refused = await drafts.deleteFirst(files)
    const back = [...refused.keys()].filter(
      (fileKey) => refused.get(fileKey)!.isBack && ws.files.has(fileKey),
    )
    if (back.length > 0) await workspace.restore({ files: back })
    // the network takes its time: what left the trash since stays, and so does what came into it
    const gone = files.filter(
      (fileKey) => !refused.has(fileKey) && ws.files.has(fileKey) && ws.isHidden(ws.getMeta(fileKey)),
    )
    const around = new Set(
      [...refused.keys()].flatMap((fileKey) =>
        ws.tree.path(ws.files.get(fileKey)?.folderId ?? null).map(({ id }) => id),
      ),
    )
    await workspace.deleteForever({
      files: gone,
      folders: folders.filter((id) => ws.folders.has(id) && ws.isFolderTrashed(id) && !around.has(id)),
    })
    for (const fileKey of gone) if (cloud.links.record(fileKey)) await cloud.links.unlink(fileKey)
    for (const { error } of refused.values()) throw error
  }

  const versioned = withRoomVersions(files, cloud.versions)
  return {
    ...api,
    ...(cloud.previews && {
      previews: {
        ...cloud.previews.repository,
        async exportHtml(fileKey, request, path) {
          await copying(fileKey)
          return cloud.previews!.repository.exportHtml(fileKey, request, path)
        },
      },
    }),
    files: {
      ...versioned,
      async open(fileKey, options) {
        await here(fileKey)
        if (options?.mode === 'edit') await cloud.numbers.awaited(fileKey)
        const opened = await files.open(fileKey, options)
        cloud.opened(fileKey)
        // said with the document: until the file's room answers, viewers would draw what nobody takes
        return cloud.links.state(fileKey).role === 'viewer' ? { ...opened, viewOnly: true } : opened
      },
      append(fileKey, batch) {
        const saved = files.append(fileKey, batch)
        cloud.renderers.changing(fileKey, owner, saved)
        return saved
      },
      async close(fileKey, sessionID) {
        await files.close(fileKey, sessionID)
        cloud.used.closed()
      },
      async importFigBytes(bytes, name, folderId, org) {
        return (await orgs.importFig(bytes, name, org)) ?? files.importFigBytes(bytes, name, folderId)
      },
      async needsPlainDocument(fileKey) {
        await here(fileKey)
        await cloud.visits.catchUp(fileKey)
        return files.needsPlainDocument(fileKey)
      },
      async missingImages(fileKey) {
        await here(fileKey)
        return files.missingImages(fileKey)
      },
      async setUiState(fileKey, patch) {
        await here(fileKey)
        return files.setUiState(fileKey, patch)
      },
      async exportLocalCopy(fileKey, path, options) {
        const aged = await copyingNow(fileKey)
        return { ...(await files.exportLocalCopy(fileKey, path, options)), ...aged }
      },
      async exportFigBytes(fileKey) {
        const aged = await copyingNow(fileKey)
        return { ...(await files.exportFigBytes(fileKey)), ...aged }
      },
      async duplicateVersion(fileKey, id) {
        await copying(fileKey)
        return versioned.duplicateVersion(fileKey, id)
      },
      async saveThumbnail(fileKey, png, size) {
        await files.saveThumbnail(fileKey, png, size)
        thumbnails.saved(fileKey)
      },
    },
    workspace: {
      ...workspace,
      async getFile(fileKey) {
        // a tab that opened before its copy was here would be taken for that of a deleted file
        await copies.settled(fileKey)
        await seated(fileKey)
        return workspace.getFile(fileKey)
      },
      async duplicateFile(fileKey, options) {
        const aged = await copyingNow(fileKey)
        return { ...(await workspace.duplicateFile(fileKey, options)), ...aged }
      },
      async renameFile(fileKey, name) {
        // it would have another name here than everywhere else
        if (cloud.links.record(fileKey)?.role === 'viewer')
          throw new StoreError('forbidden', t('You can only view this file.'))
        const file = await workspace.renameFile(fileKey, name)
        // nobody waits for the network: the name is sent until it arrives
        void (file.cloud ? drafts.renamed(fileKey) : labels.send(fileKey))
        orgs.renamed(file)
        return file
      },
      async trash(items) {
        ws.checkTrash(items)
        const along = withFolders(items)
        await drafts.trashFirst(filesOf(items), true)
        const trashed = await workspace.trash(items)
        // the service may have said first that they are there; they come back with their folder all the same
        await ws.queue.run(async () => {
          for (const fileKey of along)
            if (ws.files.get(fileKey)?.trashedAt)
              await ws.patchFile(fileKey, { trashedAt: null }, { silent: true })
        })
        return trashed
      },
      async restore(items) {
        const along = withFolders(items).map((fileKey) => ws.getMeta(fileKey))
        const keys = along.map(({ fileKey }) => fileKey)
        await drafts.trashFirst([...(items.files ?? []), ...keys], false)
        const restored = await workspace.restore(items)
        // the service may have said first that they are back, when their folder wasn't
        await ws.queue.run(async () => {
          for (const { fileKey, folderId } of along)
            if (ws.files.get(fileKey)?.folderId === null && ws.folders.has(folderId!))
              await ws.patchFile(fileKey, { folderId })
        })
        return restored
      },
      emptyTrash: () => deleting(trashContents(ws)),
      deleteForever: async (items) => deleting(ws.collectDeletion(items)),
    },
    branches: {
      ...api.branches,
      async create(mainFileKey, name) {
        await here(mainFileKey)
        await cloud.numbers.awaited(mainFileKey)
        return api.branches.create(mainFileKey, name)
      },
      async mainStatus(branchFileKey) {
        await withMain(branchFileKey)
        return api.branches.mainStatus(branchFileKey)
      },
      async preview(branchFileKey, ...how) {
        await withMain(branchFileKey)
        return api.branches.preview(branchFileKey, ...how)
      },
      async applyUpdate(branchFileKey, input) {
        await withMain(branchFileKey)
        return api.branches.applyUpdate(branchFileKey, input)
      },
      async undoMerge(branchFileKey, step) {
        await withMain(branchFileKey)
        return api.branches.undoMerge(branchFileKey, step)
      },
      async merge(branchFileKey, input) {
        await withMain(branchFileKey)
        const main = ws.files.get(branchFileKey)?.branch?.mainFileKey
        // the room would refuse the change, and this copy go astray
        if (main && cloud.links.record(main)?.role === 'viewer')
          throw new StoreError('forbidden', t("You can't edit the main file"))
        return api.branches.merge(branchFileKey, input)
      },
    },
    cloud: draftsRepository(cloud),
    analytics: cloud.analytics.repository,
    orgs: orgs.orgs,
    teams: orgs.teams,
    projects: orgs.projects,
    admin: orgs.admin,
    identity: orgs.identity,
    governance: orgs.governance,
    libraries: routedLibraries(cloud.place.localLibraries, cloud.libraries, ws),
    plugins: { ...api.plugins, ...orgs.plugins },
    orgLibraries: orgLibrariesRepository(cloud.libraries.cloud),
    notifications: notificationsApi(cloud.notifications),
    multiplayer: {
      ...multiplayer,
      async setSession(session) {
        // whoever said that an account is gone says it again until its files have become this computer's
        if (session && 'isDeleted' in session && session.isDeleted) return multiplayer.setSession(session)
        // whoever waits for a session needn't wait for the network, and finds the right person's files
        void multiplayer.setSession(session)
        return api.multiplayer.setSession(session)
      },
    },
  }
}
