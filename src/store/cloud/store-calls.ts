import { t } from '../../shared/i18n/index.ts'
import { requireExportAccess } from '../../shared/store/export-access.ts'
import { type ItemSelection, StoreError, type StoreRepositories } from '../../shared/store/index.ts'
import { createOrgLibrariesRepository } from '../libraries/org/library-settings.ts'
import { createLibraryRouter } from '../libraries/router.ts'
import { createNotificationsApi } from '../notifications/service.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { collectItemsInTrash } from '../workspace/repository.ts'
import { withRoomVersions } from './calls/room-versions.ts'
import { createDraftsRepository, createMultiplayerRepository } from './calls/sharing-calls.ts'
import type { Cloud } from './cloud.ts'

/**
 * Adds the cloud features to the store's interface for pages. Some calls first make their change at the service, others
 * notify the service afterwards.
 */
export function withCloudCalls(
  repositories: StoreRepositories,
  cloud: Cloud,
  ws: WorkspaceModel,
  pageConnection?: object,
): StoreRepositories {
  const { drafts, copies, labels, thumbnails, orgs } = cloud
  const { files, workspace } = repositories
  const multiplayer = createMultiplayerRepository(cloud, pageConnection)
  /**
   * If a file seems to belong to another user, waits until it is known who is signed in. A store that has just started
   * doesn't know yet.
   */
  const waitForOwner = async (fileKey: string) => {
    const file = ws.files.get(fileKey)
    if (file && ws.belongsToOtherAccount(file)) await cloud.seat.waitUntilKnown()
  }
  /**
   * Makes sure that a file's document is on this device, downloading it if needed. Throws if the file belongs to
   * another account or the user has lost access.
   */
  const requireDocument = async (fileKey: string) => {
    await copies.whenComplete(fileKey)
    await waitForOwner(fileKey)
    requireOwn(fileKey)
    await drafts.ensureDownloaded(fileKey)
    requireOwn(fileKey)
  }
  const requireOwn = (fileKey: string) => {
    if (ws.files.has(fileKey)) ws.getAccessibleMeta(fileKey)
    // a file that is still linked with the service may open, because its page shows why it is closed
    if (ws.hasLostAccess(fileKey) && !cloud.links.record(fileKey))
      throw new StoreError('forbidden', t('You don’t have access to this file any more.'))
  }
  /** Makes sure that a branch's main file is on this device, because the branch is compared with it. */
  const requireMainDocument = async (branchFileKey: string) => {
    const main = ws.files.get(branchFileKey)?.branch?.mainFileKey
    if (main && ws.files.has(main)) await requireDocument(main)
  }
  /** Checks whether the user may copy or export a file, and makes sure that its document is on this device. */
  const requireCopyAllowed = async (fileKey: string) => {
    await requireDocument(fileKey)
    await requireExportAccess({ workspace, multiplayer }, fileKey)
  }
  /**
   * Prepares a file for being copied or exported, by downloading the latest changes of other users. If the service
   * can't be reached, returns when the local copy was last up to date.
   */
  const prepareCurrentCopy = async (fileKey: string) => {
    await requireDocument(fileKey)
    const aged = await cloud.visits.waitUntilUpToDate(fileKey)
    await requireExportAccess({ workspace, multiplayer }, fileKey)
    return aged
  }
  /**
   * Returns the keys of the selected files and of those in selected folders. Files of other accounts are left out,
   * since the service would refuse any request about them.
   */
  const filesOf = ({ files = [], folders = [] }: ItemSelection) =>
    [...ws.files.values()]
      .filter((file) => !ws.belongsToOtherAccount(file))
      .filter(
        ({ fileKey, folderId }) =>
          files.includes(fileKey) || ws.tree.path(folderId).some(({ id }) => folders.includes(id)),
      )
      .map(({ fileKey }) => fileKey)
  /** Returns the files that go to the trash only because their folder does, and are restored with it. */
  const filesTrashedWithFolder = ({ files = [], folders }: ItemSelection) =>
    filesOf({ folders }).filter((key) => !files.includes(key) && ws.getMeta(key).trashedAt === null)
  /**
   * Deletes files and folders for good, first at the service and then on this device. Files that the service refuses to
   * delete stay.
   */
  const deleteForGood = async ({ files, folders }: Required<ItemSelection>) => {
    const refused = await drafts.deleteAtService(files)
    const back = [...refused.keys()].filter(
      (fileKey) => refused.get(fileKey)!.isBack && ws.files.has(fileKey),
    )
    if (back.length > 0) await workspace.restore({ files: back })
    // the requests took a while, so keep files that were restored from the trash in the meantime
    const gone = files.filter(
      (fileKey) => !refused.has(fileKey) && ws.files.has(fileKey) && ws.isInTrash(ws.getMeta(fileKey)),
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
    ...repositories,
    ...(cloud.previews && {
      previews: {
        ...cloud.previews.repository,
        async exportHtml(fileKey, request, path) {
          await requireCopyAllowed(fileKey)
          return cloud.previews!.repository.exportHtml(fileKey, request, path)
        },
      },
    }),
    files: {
      ...versioned,
      async open(fileKey, options) {
        await requireDocument(fileKey)
        if (options?.mode === 'edit') await cloud.numbers.reserveIfNoneLeft(fileKey)
        const opened = await files.open(fileKey, options)
        cloud.opened(fileKey)
        // The page must know at once that the user can only view the file. Until the service responds, it would
        // otherwise accept changes that get lost.
        return cloud.links.state(fileKey).role === 'viewer' ? { ...opened, viewOnly: true } : opened
      },
      append(fileKey, batch) {
        const saved = files.append(fileKey, batch)
        cloud.renderers.trackRequestedChange(fileKey, pageConnection, saved)
        return saved
      },
      async close(fileKey, sessionID) {
        await files.close(fileKey, sessionID)
        cloud.used.disconnectUnusedFiles()
      },
      async importFigBytes(bytes, name, folderId, org) {
        return (await orgs.importFig(bytes, name, org)) ?? files.importFigBytes(bytes, name, folderId)
      },
      async needsPlainDocument(fileKey) {
        await requireDocument(fileKey)
        await cloud.visits.waitUntilUpToDate(fileKey)
        return files.needsPlainDocument(fileKey)
      },
      async missingImages(fileKey) {
        await requireDocument(fileKey)
        return files.missingImages(fileKey)
      },
      async setUiState(fileKey, patch) {
        await requireDocument(fileKey)
        return files.setUiState(fileKey, patch)
      },
      async exportLocalCopy(fileKey, path, options) {
        const aged = await prepareCurrentCopy(fileKey)
        return { ...(await files.exportLocalCopy(fileKey, path, options)), ...aged }
      },
      async exportFigBytes(fileKey) {
        const aged = await prepareCurrentCopy(fileKey)
        return { ...(await files.exportFigBytes(fileKey)), ...aged }
      },
      async duplicateVersion(fileKey, id) {
        await requireCopyAllowed(fileKey)
        return versioned.duplicateVersion(fileKey, id)
      },
      async saveThumbnail(fileKey, png, size) {
        await files.saveThumbnail(fileKey, png, size)
        thumbnails.planUpload(fileKey)
      },
    },
    workspace: {
      ...workspace,
      async getFile(fileKey) {
        // the tab may have opened before the file was downloaded, and would show it as deleted
        await copies.whenComplete(fileKey)
        await waitForOwner(fileKey)
        return workspace.getFile(fileKey)
      },
      async duplicateFile(fileKey, options) {
        const aged = await prepareCurrentCopy(fileKey)
        return { ...(await workspace.duplicateFile(fileKey, options)), ...aged }
      },
      async renameFile(fileKey, name) {
        // a viewer can't rename the file for all users, and a different name on this device alone would be confusing
        if (cloud.links.record(fileKey)?.role === 'viewer')
          throw new StoreError('forbidden', t('You can only view this file.'))
        const file = await workspace.renameFile(fileKey, name)
        // don't wait for the network: the name is sent again until it arrives
        void (file.cloud ? drafts.sendNewName(fileKey) : labels.send(fileKey))
        orgs.renamed(file)
        return file
      },
      async trash(items) {
        ws.requireLocalItems(items)
        const along = filesTrashedWithFolder(items)
        await drafts.setTrashedAtService(filesOf(items), true)
        const trashed = await workspace.trash(items)
        // The service may have reported these files as deleted already. Undo that, so that they are restored with their
        // folder.
        await ws.queue.run(async () => {
          for (const fileKey of along)
            if (ws.files.get(fileKey)?.trashedAt)
              await ws.patchFile(fileKey, { trashedAt: null }, { silent: true })
        })
        return trashed
      },
      async restore(items) {
        const along = filesTrashedWithFolder(items).map((fileKey) => ws.getMeta(fileKey))
        const keys = along.map(({ fileKey }) => fileKey)
        await drafts.setTrashedAtService([...(items.files ?? []), ...keys], false)
        const restored = await workspace.restore(items)
        // The service may have reported these files as restored before their folder was restored. They were then moved
        // out of the folder, so put them back.
        await ws.queue.run(async () => {
          for (const { fileKey, folderId } of along)
            if (ws.files.get(fileKey)?.folderId === null && ws.folders.has(folderId!))
              await ws.patchFile(fileKey, { folderId })
        })
        return restored
      },
      emptyTrash: () => deleteForGood(collectItemsInTrash(ws)),
      deleteForever: async (items) => deleteForGood(ws.collectItemsToDelete(items)),
    },
    branches: {
      ...repositories.branches,
      async create(mainFileKey, name) {
        await requireDocument(mainFileKey)
        await cloud.numbers.reserveIfNoneLeft(mainFileKey)
        return repositories.branches.create(mainFileKey, name)
      },
      async mainStatus(branchFileKey) {
        await requireMainDocument(branchFileKey)
        return repositories.branches.mainStatus(branchFileKey)
      },
      async preview(branchFileKey, ...how) {
        await requireMainDocument(branchFileKey)
        return repositories.branches.preview(branchFileKey, ...how)
      },
      async applyUpdate(branchFileKey, input) {
        await requireMainDocument(branchFileKey)
        return repositories.branches.applyUpdate(branchFileKey, input)
      },
      async undoMerge(branchFileKey, step) {
        await requireMainDocument(branchFileKey)
        return repositories.branches.undoMerge(branchFileKey, step)
      },
      async merge(branchFileKey, input) {
        await requireMainDocument(branchFileKey)
        const main = ws.files.get(branchFileKey)?.branch?.mainFileKey
        // the service would refuse the change, and this device's copy would then differ from the others
        if (main && cloud.links.record(main)?.role === 'viewer')
          throw new StoreError('forbidden', t("You can't edit the main file"))
        return repositories.branches.merge(branchFileKey, input)
      },
    },
    cloud: createDraftsRepository(cloud),
    analytics: cloud.analytics.repository,
    orgs: orgs.orgs,
    teams: orgs.teams,
    projects: orgs.projects,
    admin: orgs.admin,
    identity: orgs.identity,
    governance: orgs.governance,
    libraries: createLibraryRouter(cloud.place.localLibraries, cloud.libraries, ws),
    plugins: { ...repositories.plugins, ...orgs.plugins },
    orgLibraries: createOrgLibrariesRepository(cloud.libraries.cloud),
    notifications: createNotificationsApi(cloud.notifications),
    multiplayer: {
      ...multiplayer,
      async setSession(session) {
        // If an account was deleted, wait for the result. The caller repeats this call until the account's files have
        // become local files.
        if (session && 'isDeleted' in session && session.isDeleted) return multiplayer.setSession(session)
        // Don't wait for the network. The user's files are shown at once.
        void multiplayer.setSession(session)
        return repositories.multiplayer.setSession(session)
      },
    },
  }
}
