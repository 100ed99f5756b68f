import type { OrgFile } from '../../shared/cloud/orgs/records.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  type FileMeta,
  type FileSpace,
  isStoreError,
  type MadeOrgFile,
  type NewOrgFile,
  type OrgPlace,
  StoreError,
} from '../../shared/store/index.ts'
import { type OrgDestination, placeOf } from '../cloud/drafts/place.ts'
import { refusalCode } from '../cloud/refusals.ts'
import { invalid, newFileName } from '../workspace/rules.ts'
import type { OrgService } from './service.ts'

/** Its registration counts, and its content follows when it is next opened. */
export const isPendingUpload = (error: unknown): boolean =>
  isStoreError(error) && (error.detail as { pendingUpload?: unknown } | undefined)?.pendingUpload === true

/** The place that an import names; null for this computer's own folders. */
export function cleanOrgPlace(value: unknown): OrgPlace | null {
  if (value == null) return null
  const { orgId, projectId = null } = value as Record<string, unknown>
  const isPlace =
    typeof orgId === 'string' && orgId !== '' && (projectId === null || typeof projectId === 'string')
  if (!isPlace) throw invalid('bad import place')
  return { orgId, projectId: projectId as string | null }
}

/**
 * Brings a file that was just made here into the cloud. Without a registration nothing stays behind, unless somebody
 * works on it already: then it goes on as a file of this computer.
 */
async function bring<T>(
  { cloud, host }: OrgService,
  fileKey: string,
  key: string,
  register: (key: string, name: string) => Promise<T>,
): Promise<T> {
  try {
    return await cloud.share(fileKey, key, async (key, name) => {
      try {
        return await register(key, name)
      } catch (error) {
        // its answer may have got lost on the way: the same key registers nothing twice
        if (!isStoreError(error) || error.code !== 'offline') throw error
        return register(key, name)
      }
    })
  } catch (error) {
    if (!isPendingUpload(error))
      await host
        .deleteUntouched(fileKey)
        .catch((reason) => host.log('warn', `org: removing the unregistered copy ${fileKey} failed`, reason))
    throw error
  }
}

/** What is known here of a file that its person made, as lists have it. */
export const madeHere = (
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
 * A new file in an organisation. Nobody waits for the network: while the service can't be reached it is a draft of its person
 * that goes there by itself. What is refused at once leaves nothing behind.
 */
export async function createOrgFile(
  service: OrgService,
  { name, editorType }: NewOrgFile,
  into: OrgDestination,
): Promise<MadeOrgFile> {
  const { cloud, host } = service
  const { uid } = service.requireSession().account
  const meta = await host.createOrgFile({
    name: newFileName(name),
    into,
    ...(editorType === 'buzz' && { editorType }),
  })
  const { fileKey } = meta
  try {
    await Promise.race([cloud.createdInto(fileKey), host.patience()])
  } catch (error) {
    const goesOn =
      isStoreError(error) &&
      (error.code === 'offline' ||
        (error.code === 'unavailable' && refusalCode(error) !== 'capacity_reached'))
    if (!goesOn) {
      await host.deleteUntouched(fileKey)
      throw error
    }
  }
  const now = host.getMeta(fileKey) ?? meta
  const key = String(now.space?.key ?? now.cloud?.key)
  if (!now.space) service.emit({ type: 'files.changed', orgId: into.orgId, projectId: into.projectId })
  return { fileKey, file: madeHere(now, { ...into, key }, uid) }
}

/** A list of the service's, with what still waits to get there. */
export function withWaiting(
  service: OrgService,
  place: Pick<FileSpace, 'orgId' | 'projectId'>,
  files: OrgFile[],
): OrgFile[] {
  const { cloud, host } = service
  const listed = new Set(files.map(({ key }) => key))
  const waiting = host.waitingFor(place).flatMap((meta) => {
    const { key, into } = placeOf(meta)!
    return key && !listed.has(key) ? madeHere(meta, { ...into!, key }, cloud.userId) : []
  })
  return [...waiting, ...files]
}

/** Imports a file straight into an organisation. `importLocal` makes its copy on this computer. */
export async function importIntoOrg(
  service: OrgService,
  { orgId, projectId }: OrgPlace,
  importLocal: (space: FileSpace) => Promise<FileMeta>,
): Promise<FileMeta> {
  if (service.cloud.userId === null)
    throw new StoreError('offline', t('Log in to import into an organization'))
  const teamId = projectId && (await service.teamOfProject(projectId))
  const key = service.cloud.newRoomKey('file')
  const meta = await importLocal({ orgId, key, teamId, projectId })
  const changed = () =>
    service.notice({ t: 'org', what: 'files', orgId, ...(projectId !== null && { projectId }) })
  try {
    await bring(service, meta.fileKey, key, (key, name) =>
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
