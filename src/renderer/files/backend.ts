/**
 * The backend of the file browser and the new-tab page. It combines in one object everything that they use of the
 * store, the main process and the cloud service.
 */
import { canExportFile } from '../../shared/store/export-access.ts'
import type { OrgFolderLocation, StoreClient } from '../../shared/store/index.ts'
import { detectStoreMode, getStoreClient, thumbnailUrl } from '../../store/page/index.ts'
import { getBridge } from './desktop.ts'
import { openSharedFile } from './open-shared-file.ts'

/**
 * Returns a file's current document as an encoded message, with all changes from the journal applied, and the number of
 * the last change.
 */
async function readCurrentDocument(store: StoreClient, fileKey: string) {
  const opened = await store.files.open(fileKey, { mode: 'view' })
  try {
    // these modules are large, so they are loaded only when needed
    const [{ NodeTable }, { decodeMessage, encodeMessage }] = await Promise.all([
      import('../../shared/document/index.ts'),
      import('../../shared/schema/index.ts'),
    ])
    const table = NodeTable.fromMessage(decodeMessage(opened.snapshot))
    for (const { message } of opened.journal) table.apply(decodeMessage(message))
    return { snapshot: encodeMessage(table.toMessage()), headSeq: opened.headSeq }
  } finally {
    await store.files.close(fileKey, opened.sessionID).catch(() => {})
  }
}

function createFileSettingsServices({ files, multiplayer, libraries }: StoreClient) {
  return {
    details: files.details,
    report: multiplayer.fileReport,
    activity: multiplayer.fileActivity,
    signedIn: async () => (await multiplayer.status()).signedIn,
    shareState: multiplayer.fileState,
    info: multiplayer.fileInfo,
    members: multiplayer.members,
    requests: multiplayer.requests,
    invite: multiplayer.invite,
    removeMember: multiplayer.removeMember,
    answerRequest: multiplayer.answerRequest,
    setLinkAccess: multiplayer.setLinkAccess,
    setViewersCanCopy: multiplayer.setViewersCanCopy,
    libraries: { listAvailable: libraries.listAvailable, setEnabled: libraries.setEnabled },
  }
}

function createFilesBackend(store: StoreClient) {
  const { workspace, files, multiplayer, orgs, teams, projects, admin, plugins } = store
  return {
    workspace,
    /**
     * Calls the listener when the connection to the store is restored. Events that happened in the meantime were
     * missed, so data must be read again.
     */
    onReconnect: (listener: () => void) => store.connected.on(listener),
    source: detectStoreMode() === 'desktop' ? ('store' as const) : ('dev' as const),
    thumbnailUrl,
    async importFigBytes(file: File, folderId: string | null, org: OrgFolderLocation | null = null) {
      const bytes = new Uint8Array(await file.arrayBuffer())
      const meta = await files.importFigBytes(bytes, file.name, folderId, org)
      // list the new file in Recents, because the user may have started the import there
      if (org === null) await workspace.recordViewed(meta.fileKey).catch(() => {})
      return { name: meta.name, missing: await files.missingImages(meta.fileKey).catch(() => 0) }
    },
    org: {
      orgs,
      teams,
      projects,
      admin,
      openShared: (key: string) => multiplayer.openShared(key),
      snapshotOf: (fileKey: string) => readCurrentDocument(store, fileKey),
      orgLibraries: store.orgLibraries,
      analytics: store.analytics,
      fonts: getBridge(),
      identity: store.identity,
      governance: store.governance,
      plugins,
    },
    branches: store.branches,
    /**
     * Sets or removes a mark on a file. When the user opens a marked file, the editor offers to convert it to a Social
     * file.
     */
    convertOnOpen: (fileKey: string, on: boolean) => files.setUiState(fileKey, { socialConvertOpen: on }),
    watchSession: multiplayer.watchSession,
    // if the file's permissions can't be read, don't allow copying or exporting it
    exportAccess: (fileKey: string) => canExportFile(store, fileKey).catch(() => false),
    notifications: store.notifications,
    uploads: multiplayer,
    cloud: store.cloud,
    shared: {
      list: multiplayer.listRemote,
      open: openSharedFile,
      thumbnail: async (fileKey: string) => {
        try {
          return thumbnailUrl(await workspace.getFile(fileKey))
        } catch {
          return null
        }
      },
    },
    fileSettings: createFileSettingsServices(store),
  }
}

export type FilesBackend = ReturnType<typeof createFilesBackend>

let made: FilesBackend | null = null

/** Returns the backend. It is created once and shared by the whole page. */
export async function getFilesBackend(): Promise<FilesBackend> {
  made ??= createFilesBackend(getStoreClient())
  return made
}
