import type { OrgFile } from '../../shared/cloud/orgs/records.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  type CreatedOrgFile,
  type FileMeta,
  type FileSpace,
  isStoreError,
  type NewOrgFile,
  type OrgFolderLocation,
  StoreError,
} from '../../shared/store/index.ts'
import { draftStateOf, type OrgDestination } from '../cloud/drafts/draft-state.ts'
import { refusalCode } from '../cloud/refusals.ts'
import { checkNewFileName, invalidInputError } from '../workspace/rules.ts'
import type { OrgService } from './service.ts'

/**
 * Whether an error only means that a new file's content isn't uploaded yet. The service has already created the file,
 * and the upload continues when the file is next opened.
 */
export const isPendingUpload = (error: unknown): boolean =>
  isStoreError(error) && (error.detail as { pendingUpload?: unknown } | undefined)?.pendingUpload === true

/** Checks where an imported file should go. Returns null for a local folder. */
export function parseImportFolder(value: unknown): OrgFolderLocation | null {
  if (value == null) return null
  const { orgId, projectId = null } = value as Record<string, unknown>
  const isPlace =
    typeof orgId === 'string' && orgId !== '' && (projectId === null || typeof projectId === 'string')
  if (!isPlace) throw invalidInputError('bad import place')
  return { orgId, projectId: projectId as string | null }
}

/**
 * Uploads a file that was just created on this device. If the service refuses the file, it is deleted here, unless the
 * user is already working on it.
 */
async function uploadOrDeleteNewFile<T>(
  { cloud, host }: OrgService,
  fileKey: string,
  roomKey: string,
  register: (key: string, name: string) => Promise<T>,
): Promise<T> {
  try {
    return await cloud.uploadFile(fileKey, roomKey, async (key, name) => {
      try {
        return await register(key, name)
      } catch (error) {
        // Try again, because maybe only the response was lost. With the same key, this never creates a second file.
        if (!isStoreError(error) || error.code !== 'offline') throw error
        return register(key, name)
      }
    })
  } catch (error) {
    if (!isPendingUpload(error))
      await host
        .deleteUnlessUsed(fileKey)
        .catch((reason) => host.log('warn', `org: removing the unregistered copy ${fileKey} failed`, reason))
    throw error
  }
}

/** Describes a new local file in the form of the service's file lists. */
export const createListEntry = (
  { fileKey, name, editorType, createdAt, updatedAt }: FileMeta,
  space: FileSpace,
  uid: string | null,
): OrgFile => ({
  ...space,
  fileKey,
  name,
  editorType,
  createdAt,
  updatedAt,
  ownerId: uid ?? '',
  ownerName: null,
  trashedAt: null,
  thumbnailUrl: null,
  access: {
    role: 'owner',
    canEdit: true,
    canComment: true,
    canExport: true,
    canDevMode: true,
    canShare: true,
    canManage: true,
    capped: null,
    prototypeOnly: false,
    via: [],
  },
})

/**
 * Creates a file in an organisation without waiting for the network. While the service can't be reached, the file is a
 * draft and moves to the organisation later. If the service refuses the file, it is deleted.
 */
export async function createOrgFile(
  service: OrgService,
  { name, editorType }: NewOrgFile,
  destination: OrgDestination,
): Promise<CreatedOrgFile> {
  const { cloud, host } = service
  const { uid } = service.requireSession().account
  const meta = await host.createOrgFile({
    name: checkNewFileName(name),
    into: destination,
    ...(editorType === 'buzz' && { editorType }),
  })
  const { fileKey } = meta
  try {
    await Promise.race([cloud.placeNewFile(fileKey), host.afterMaxWait()])
  } catch (error) {
    const goesOn =
      isStoreError(error) &&
      (error.code === 'offline' ||
        (error.code === 'unavailable' && refusalCode(error) !== 'capacity_reached'))
    if (!goesOn) {
      await host.deleteUnlessUsed(fileKey)
      throw error
    }
  }
  const now = host.getMeta(fileKey) ?? meta
  const key = String(now.space?.key ?? now.cloud?.key)
  if (!now.space)
    service.emit({ type: 'files.changed', orgId: destination.orgId, projectId: destination.projectId })
  return { fileKey, file: createListEntry(now, { ...destination, key }, uid) }
}

/** Adds new files that the service doesn't have yet to a list from the service. */
export function withNewLocalFiles(
  service: OrgService,
  folder: Pick<FileSpace, 'orgId' | 'projectId'>,
  files: OrgFile[],
): OrgFile[] {
  const { cloud, host } = service
  const listed = new Set(files.map(({ key }) => key))
  const waiting = host.newFilesFor(folder).flatMap((meta) => {
    const { key, into } = draftStateOf(meta)!
    return key && !listed.has(key) ? createListEntry(meta, { ...into!, key }, cloud.userId) : []
  })
  return [...waiting, ...files]
}

/** Imports a file directly into an organisation. `importLocal` creates the local copy, which is then uploaded. */
export async function importIntoOrg(
  service: OrgService,
  { orgId, projectId }: OrgFolderLocation,
  importLocal: (space: FileSpace) => Promise<FileMeta>,
): Promise<FileMeta> {
  if (service.cloud.userId === null)
    throw new StoreError('offline', t('Log in to import into an organization'))
  const teamId = projectId && (await service.teamOfProject(projectId))
  const key = service.cloud.newRoomKey('file')
  const meta = await importLocal({ orgId, key, teamId, projectId })
  const changed = () =>
    service.handleNotice({ t: 'org', what: 'files', orgId, ...(projectId !== null && { projectId }) })
  try {
    await uploadOrDeleteNewFile(service, meta.fileKey, key, (key, name) =>
      service.cloud.client.call('POST /files', {
        body: { key, name, orgId, ...(projectId !== null && { projectId }) },
      }),
    )
  } catch (error) {
    if (isPendingUpload(error)) await changed()
    throw error
  }
  await changed()
  return meta
}
