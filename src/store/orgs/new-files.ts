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

/** A new file in an organisation, with its copy on this computer. */
export async function createOrgFile(
  service: OrgService,
  { name, editorType }: NewOrgFile,
  place: Omit<FileSpace, 'key'>,
  register: (file: { key: string; name: string; editorType?: 'design' | 'buzz' }) => Promise<{
    file: OrgFile
  }>,
): Promise<MadeOrgFile> {
  service.requireSession()
  const key = service.cloud.newRoomKey('file')
  const { fileKey } = await service.host.createOrgFile({
    name: newFileName(name),
    space: { ...place, key },
    ...(editorType === 'buzz' && { editorType }),
  })
  const { file } = await bring(service, fileKey, key, (key, name) =>
    register({ key, name, ...(editorType && { editorType }) }),
  )
  return { fileKey, file: { ...file, fileKey } }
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
