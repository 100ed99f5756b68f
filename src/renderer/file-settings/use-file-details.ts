import { useCallback, useEffect, useState } from 'react'
import type { FileReport } from '../../shared/cloud/records.ts'
import type { Answer } from '../../shared/cloud/routes.ts'
import type { FileDetails, FileMeta, FolderRecord } from '../../shared/store/index.ts'
import { requestAsUser } from '../account/account-request.ts'
import type { FilesBackend } from '../files/backend.ts'

export type ServiceReport =
  | { state: 'loading' }
  | { state: 'ok'; report: FileReport }
  | { state: 'none'; reason: 'signed-out' | 'local' | 'failed' }
export type Quota = NonNullable<FileReport['quota']>

/** The details of the file that are loaded so far. Each part is loaded separately. */
export interface KnownDetails {
  file: FileMeta
  folders: readonly FolderRecord[]
  teamName: string
  /** Storage and activity on this device. Undefined while they are being read, null if that has failed. */
  details?: FileDetails | null
  remote: ServiceReport
  quota: Quota | null
  branches: number | null
}

async function loadServiceReport({ fileSettings }: FilesBackend, fileKey: string): Promise<ServiceReport> {
  if (!(await fileSettings.signedIn().catch(() => false))) return { state: 'none', reason: 'signed-out' }
  try {
    const report = await fileSettings.report(fileKey)
    return report ? { state: 'ok', report } : { state: 'none', reason: 'local' }
  } catch {
    return { state: 'none', reason: 'failed' }
  }
}

async function loadQuota(remote: ServiceReport): Promise<Quota | null> {
  if (remote.state === 'ok' && remote.report.quota) return remote.report.quota
  // another person's file counts towards that person's quota, so don't show the user's own
  if (remote.state === 'ok' && remote.report.role !== 'owner') return null
  if (remote.state === 'none' && remote.reason === 'signed-out') return null
  const account = await requestAsUser<Answer<'GET /me/usage'>>('GET', '/me/usage').catch(() => null)
  if (!account) return null
  const { usage, limits } = account
  return {
    storageBytes: usage.storageBytes,
    storageLimit: limits.storage_bytes,
    files: usage.sharedFiles,
    filesLimit: limits.shared_files,
    previews: usage.previews,
    previewsLimit: limits.previews,
  }
}

/**
 * Loads everything that is known about a file, from this device and from the service. Each part is shown as soon as it
 * is loaded.
 */
export function useFileDetails(backend: FilesBackend, initialFile: FileMeta) {
  const [known, setKnown] = useState<KnownDetails>({
    file: initialFile,
    folders: [],
    teamName: '',
    remote: { state: 'loading' },
    quota: null,
    branches: null,
  })
  const [turn, setTurn] = useState(0)
  const reload = useCallback(() => setTurn((last) => last + 1), [])
  const { fileKey } = initialFile
  useEffect(() => {
    let isWanted = true
    const put = (more: Partial<KnownDetails>) => isWanted && setKnown((last) => ({ ...last, ...more }))
    const skip = () => {}
    const { workspace, fileSettings, branches } = backend
    // keep fields that only the list of files has, such as the star and the time of the last view
    workspace.getFile(fileKey).then((file) => put({ file: { ...initialFile, ...file } }), skip)
    workspace.listFolders().then((folders) => put({ folders }), skip)
    workspace.getWorkspace().then(({ teamName }) => put({ teamName }), skip)
    fileSettings.details(fileKey).then(
      (details) => put({ details }),
      () => put({ details: null }),
    )
    void loadServiceReport(backend, fileKey).then(async (remote) => {
      put({ remote })
      put({ quota: await loadQuota(remote) })
    })
    if (!initialFile.branch)
      branches.list(fileKey, 'active').then((list) => put({ branches: list.length }), skip)
    return () => {
      isWanted = false
    }
  }, [backend, fileKey, turn])
  return { known, reload }
}
