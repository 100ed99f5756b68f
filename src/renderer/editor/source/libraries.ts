/*
 * Connects one open file to the library calls of the store: which libraries it uses, how they are
 * named and how the file is itself published. The functions read the file's metadata when they are
 * called, so they follow moves and newly loaded main files without being created again. Lookups
 * through available and fileName also fill a shared set of known libraries, and onChange uses that
 * set to pick out the workspace events that matter. Several lookups turn a failed request into an
 * empty or null result, while others let the error through.
 */
import type { FileKeys } from '../../../../engine/index.ts'
import type { OrgFile } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import {
  type FileMeta,
  isLocalLibraryKey,
  libraryKeyOfFile,
  type StoreClient,
  StoreError,
} from '../../../shared/store/index.ts'
import type { SharedFileState } from '../../../shared/store/multiplayer.ts'
import { countsLibraryUsage } from '../../../shared/store/records.ts'
import { compareNames } from '../../../shared/text-rules.ts'
import { prepareSharedFileForTab } from '../../files/open-shared-file.ts'
import type { AvailableLibrary, LibraryAccess } from './document-source.ts'

interface OpenFileMeta {
  readonly fileKey: string
  readonly meta: FileMeta
  /** The file whose location counts as the location of the open file. For a branch, this is its main file. */
  readonly place: FileMeta
  /** The file that the open one has its layers and assets from. For a branch, this is its main file. */
  readonly origin: FileMeta
  onFileMeta(listener: (meta: FileMeta) => void): () => void
}

const FILE_EVENTS = new Set(['file.renamed', 'file.moved', 'file.trashed', 'file.restored', 'file.deleted'])

/**
 * A file in an organisation's space counts as a library whatever its version, while another file
 * needs a latest version above 0.
 */
const isLibraryFile = ({ space, library }: FileMeta) => !!space || (library?.latestVersion ?? 0) > 0

/**
 * Returns the keys by which the engine recognises a file. `origin` is the file that its layers and assets are from: for
 * a branch, its main file.
 */
export const fileKeysForEngine = (meta: FileMeta, origin: FileMeta = meta): FileKeys => ({
  key: libraryKeyOfFile(origin),
  address: libraryKeyOfFile(meta),
  others: [meta.fileKey, origin.fileKey],
  isLibrary: isLibraryFile(origin),
})

/** Creates the functions with which an open file uses libraries, and is published as one. */
export function createLibraryAccess(
  { libraries, workspace, blobs, analytics, orgLibraries, orgs, projects, multiplayer }: StoreClient,
  file: OpenFileMeta,
): LibraryAccess {
  // a branch can't be published in any folder, so its location doesn't matter
  const inDrafts = ({ space, folderId, branch }: FileMeta) =>
    !branch && (space ? !space.projectId : folderId === null)
  /** Keys of the libraries that were shown in this file. If one of them is renamed or moved, listeners are notified. */
  const known = new Set<string>()
  const access: LibraryAccess = {
    get libraryKey() {
      return libraryKeyOfFile(file.meta)
    },
    names: () => fileKeysForEngine(file.meta, file.origin),
    inDrafts: () => inDrafts(file.meta),
    enabled: () => file.meta.enabledLibraries,
    async setEnabled(library, on) {
      await libraries.setEnabled(file.fileKey, library, on)
    },
    async available() {
      // A failed folder list doesn't stop the search: the affected libraries are then shown under
      // Drafts. A failure of listAvailable does reject the call.
      const [records, folders] = await Promise.all([
        libraries.listAvailable(file.fileKey),
        workspace.listFolders().catch(() => []),
      ])
      for (const { libraryFileKey } of records) known.add(libraryFileKey)
      const found = await Promise.all(
        records.map(async (record): Promise<AvailableLibrary | null> => {
          const { libraryFileKey: fileKey, org } = record
          if (fileKey === access.libraryKey) return null
          // The record of an organisation's library already has the names, so the workspace isn't
          // asked for that file.
          if (org) return { fileKey, name: org.name, location: org.teamName ?? '', record, org }
          const meta = await workspace.getFile(fileKey).catch(() => null)
          if (!meta) return null
          const folder = folders.find(({ id }) => id === meta.folderId)
          return { fileKey, name: meta.name, location: folder?.name ?? t('Drafts'), record }
        }),
      )
      return found.filter((library) => library !== null).sort((a, b) => compareNames(a.name, b.name))
    },
    async fileName(library) {
      known.add(library)
      const file = await workspace.getFile(library).catch(() => null)
      if (file) return file.name
      // Libraries that the workspace can't give are looked up by their record, where a deleted one
      // has no name any more.
      const record = await libraries.getRecord(library).catch(() => null)
      return record?.status === 'deleted' ? null : (record?.org?.name ?? null)
    },
    async fileOf(library) {
      if (isLocalLibraryKey(library)) return (await workspace.getFile(library)).fileKey
      return prepareSharedFileForTab(library)
    },
    async org() {
      const { space } = file.place
      if (!space) return null
      const { orgId, projectId, key } = space
      // The three requests fail independently: without them, the name becomes a general phrase,
      // sharing is off and the scope is null.
      const [org, files, record] = await Promise.all([
        orgs.get(orgId).catch(() => null),
        projectId ? projects.files(projectId).catch(() => []) : [],
        libraries.getRecord(key).catch(() => null),
      ])
      // The right to share comes from the file's entry in its project, so outside a project there
      // is no entry and canShare is false.
      const own = (files as OrgFile[]).find((each) => each.key === key)
      return {
        orgId,
        orgName: (org as { name: string } | null)?.name ?? t('your organization'),
        canShare: own?.access.canShare === true,
        scope: (record?.status !== 'deleted' && record?.org?.scope) || null,
      }
    },
    onUpload: (listener) =>
      multiplayer.watchUploads((event) => {
        // Leaves out downloads, other files and totals of 0, so the listener can divide by the
        // total.
        const upload = 'upload' in event ? event.upload : null
        if (upload?.fileKey === file.fileKey && upload.direction !== 'download' && upload.bytesTotal > 0)
          listener(upload.bytesSent, upload.bytesTotal)
      }),
    record: (library) => libraries.getRecord(library),
    version: (library) => libraries.getVersion(library),
    payloads: (library, wants, options) => libraries.getPayloads(library, wants, options),
    diff: (library, have) => libraries.diff(library, have),
    async previewPublish(assets) {
      if (file.meta.branch) {
        const message = t('Libraries can only be published from the main file')
        throw new StoreError('forbidden', message, { code: 'branch_cannot_publish' })
      }
      return libraries.previewPublish(access.libraryKey, assets)
    },
    publish: (request) => libraries.publish({ ...request, libraryFileKey: access.libraryKey }),
    unpublish: () => libraries.unpublish(access.libraryKey),
    blobUrl: (sha1) => blobs.url(sha1),
    analytics: {
      reports: () => countsLibraryUsage(file.meta),
      record: (events) => analytics.record(events),
      views: { analytics, orgLibraries },
    },
    inStep: () =>
      new Promise((done) => {
        // The wait ends once the file isn't shared or is no longer connecting. A failed read of
        // the state ends it too.
        const look = ({ shared, connection }: SharedFileState) => {
          if (shared && connection === 'connecting') return
          off()
          done()
        }
        // The watch starts before the current state is read, so a change between the two isn't
        // missed. Both can end the wait; resolving a promise again has no effect.
        const off = multiplayer.watch(({ fileKey, state }) => fileKey === file.fileKey && look(state))
        multiplayer.fileState(file.fileKey).then(look, () => done())
      }),
    onChange(listener) {
      // The last values are remembered here, because the listener gets the whole metadata and
      // isn't told what has changed in it.
      let enabled = file.meta.enabledLibraries.join()
      let drafts = access.inDrafts()
      const named = () => JSON.stringify(access.names())
      let names = named()
      const offs = [
        libraries.watch(listener),
        workspace.watch((event) => {
          const file = 'file' in event ? event.file.fileKey : 'fileKey' in event && event.fileKey
          if (file && known.has(file) && FILE_EVENTS.has(event.type))
            listener({ type: 'file', libraryFileKey: file })
        }),
        file.onFileMeta((meta) => {
          // The old value on the left is read before the assignment on the right replaces it, so
          // one expression compares and remembers. Joined keys make a changed order count as a
          // change too.
          if (enabled !== (enabled = meta.enabledLibraries.join())) listener({ type: 'enabled' })
          if (names !== (names = named())) listener({ type: 'key' })
          if (drafts !== (drafts = inDrafts(meta))) listener({ type: 'moved' })
        }),
      ]
      return () => offs.forEach((off) => void off())
    },
  }
  return access
}
